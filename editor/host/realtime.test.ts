/*
 * Tests the realtime channel against a fake EventSource, a fake fetch and fake timers. Each test
 * subscribes, lets pending promises run, and then plays the server by calling the stream's
 * handlers by hand. What the module posts is collected in one shared list as "action channel", so
 * the order of subscriptions can be compared. The module keeps its state between tests, which is
 * why every test ends with a disconnect.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installEditorShell } from '../services/editorShell'
import { realtimeApiOrigin, useRealtimeChannel } from './realtime'

class FakeStream {
  static all: FakeStream[] = []
  onopen = () => {}
  onerror = () => {}
  onmessage = (_event: { data: string }) => {}
  close = vi.fn()
  constructor(readonly url: string) {
    FakeStream.all.push(this)
  }
}
/**
 * The stream made last; earlier ones stay in the list, so its length tells how often the module
 * has connected.
 */
const latest = () => FakeStream.all.at(-1) as FakeStream
const sent: string[] = []
/**
 * Advancing by zero fires no later timer but lets promise chains finish, such as fetching the
 * headers before a stream is opened.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
/**
 * An empty token leaves the Authorization header empty, which the module takes as signed out.
 */
const connect = (apiBase: string, token = 'secret') =>
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase, getAuthHeaders: () => ({ Authorization: token && `Bearer ${token}` }) },
  })

beforeEach(() => {
  vi.useFakeTimers()
  FakeStream.all = []
  sent.length = 0
  vi.stubGlobal('EventSource', FakeStream)
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    // The action is the last part of the address: a post to ".../__transmit/subscribe" for channel
    // a is noted as "subscribe a".
    sent.push(`${url.split('/').at(-1)} ${JSON.parse(body).channel}`)
    return new Response()
  })
  connect('http://localhost:3333/api/v1')
})
afterEach(() => {
  // Channels, the failure count and the retry timer belong to the module and would carry over into
  // the next test. This comes before the real timers return, because the pending retry is a fake
  // one.
  useRealtimeChannel().disconnect()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  installEditorShell(null)
})

test('channels share a stream, and each listener hears its own', async () => {
  const { subscribe } = useRealtimeChannel()
  const [first, second] = [vi.fn(), vi.fn()]
  const stopFirst = subscribe('a', first)
  await settle()
  latest().onopen()
  const stopSecond = subscribe('a', second)
  await settle()
  expect(FakeStream.all).toHaveLength(1)
  // Only the first message is for channel a; the second has no listener, and the third fails to
  // parse without disturbing anything.
  for (const data of ['{"channel":"a","payload":1}', '{"channel":"b","payload":2}', 'no JSON']) {
    latest().onmessage({ data })
  }
  expect(first.mock.calls).toEqual([[1]])
  expect(second.mock.calls).toEqual([[1]])
  stopFirst()
  stopSecond()
  // Stopping twice must not unsubscribe twice.
  stopSecond()
  await settle()
  // The second listener subscribes again because the stream is already open, but only the
  // departure of the last listener unsubscribes.
  expect(sent).toEqual(['subscribe a', 'subscribe a', 'unsubscribe a'])
})

test('a broken stream is opened anew, ever more slowly, and subscribes again', async () => {
  const { subscribe, onReconnect } = useRealtimeChannel()
  const back = vi.fn()
  onReconnect(back)
  subscribe('a', () => {})
  await settle()
  latest().onopen()
  await settle()
  // The pause doubles from 2000 ms with each failure; the fifth would be 32000 and is capped at
  // 30000.
  for (const pauseMs of [2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    const count = FakeStream.all.length
    latest().onerror()
    await vi.advanceTimersByTimeAsync(pauseMs - 1)
    expect(FakeStream.all).toHaveLength(count)
    await vi.advanceTimersByTimeAsync(1)
    expect(FakeStream.all).toHaveLength(count + 1)
  }
  // New streams have been made, but none has opened yet, and only an opening counts as being back.
  expect(back).not.toHaveBeenCalled()
  latest().onopen()
  expect(back).toHaveBeenCalledOnce()
  await settle()
  // One from the first opening and one from the last; the streams in between never opened, so they
  // sent nothing.
  expect(sent).toEqual(['subscribe a', 'subscribe a'])
  // Each stream carries a fresh uid in its address, so no two addresses are alike.
  expect(new Set(FakeStream.all.map(({ url }) => url)).size).toBe(FakeStream.all.length)
})

test('without a token nothing is opened; once there is one again, the channels are heard', async () => {
  connect('http://localhost:3333/api/v1', '')
  useRealtimeChannel().subscribe('a', () => {})
  await settle()
  expect(FakeStream.all).toEqual([])
  connect('http://localhost:3333/api/v1')
  // The missing token counted as a first failure, so the retry comes after the first pause,
  // without a new subscribe call.
  await vi.advanceTimersByTimeAsync(2000)
  expect(FakeStream.all).toHaveLength(1)
})

test('a subscription that got lost is made up for by a new stream', async () => {
  useRealtimeChannel().subscribe('a', () => {})
  await settle()
  // A 401 leaves the stream deaf on the channel, so it is dropped; a 403 would have let it stay.
  vi.stubGlobal('fetch', async () => new Response(null, { status: 401 }))
  latest().onopen()
  await settle()
  expect(latest().close).toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(FakeStream.all).toHaveLength(2)
})

// The version suffix is cut off with or without a trailing slash; any other path stays part of the
// origin.
test.each([
  ['https://cloud.test/api/v2/', 'https://cloud.test'],
  ['https://cloud.test/base', 'https://cloud.test/base'],
])('the origin of %s', (apiBase, origin) => {
  connect(apiBase)
  expect(realtimeApiOrigin()).toBe(origin)
})
