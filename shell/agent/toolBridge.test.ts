/*
 * Checks which window ToolBridge asks and the ways a call can end: by an answer, by its window
 * closing or loading anew, or by the time limit. Each test gets a new bridge over two fake windows
 * that record what is pushed to them, and plays the editor's part with publish and reply. Ids
 * start again at call-1 in each bridge, so the tests can name them outright.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { FakeRuntime } from '../testing/fakeWindows'
import { ToolBridge } from './toolBridge'

// Restores the clock even when the test that faked it fails, so later tests keep real timers.
afterEach(() => void vi.useRealTimers())

async function bridgeWithWindows() {
  const runtime = new FakeRuntime()
  const [first, second] = [await runtime.openWindow(), await runtime.openWindow()]
  const bridge = new ToolBridge((window, channel, ...payload) =>
    runtime.push(window as typeof first, channel, payload[0]),
  )
  const publish = (window: typeof first, tools: unknown = [{ name: 'look' }]) =>
    bridge.answers['tovu:agent-ready'](window, { tools, instructions: 'Hi' })
  const reply = (window: typeof first, id: string, summary: string) =>
    bridge.answers['tovu:agent-result'](window, { id, result: { ok: true, summary } })
  return { bridge, first, second, publish, reply }
}

test('calls go to the window that published last, and answers find their call from any window', async () => {
  const { bridge, first, second, publish, reply } = await bridgeWithWindows()
  expect(await bridge.callAgentTool('look', {})).toMatchObject({ ok: false, error: 'no-window' })
  // A catalogue that is no list counts as an empty one: the window is known, yet the bridge is not
  // ready.
  await publish(first, 'nonsense')
  expect(bridge.agentReady).toBe(false)

  await publish(first)
  const early = bridge.callAgentTool('look', { at: 1 })
  await publish(second)
  const late = bridge.callAgentTool('look', {})
  expect(first.heard).toEqual([['tovu:agent-call', { id: 'call-1', name: 'look', args: { at: 1 } }]])
  expect(second.heard).toEqual([['tovu:agent-call', { id: 'call-2', name: 'look', args: {} }]])
  // Answered in the opposite order of the calls, so only the id can bring each answer to its call.
  await reply(second, 'call-2', 'two')
  await reply(first, 'call-1', 'one')
  expect(await Promise.all([early, late])).toMatchObject([{ summary: 'one' }, { summary: 'two' }])

  // forget is not called here; the bridge has to pass over a closed window by itself.
  await second.close()
  expect(bridge.agentReady).toBe(true) // the first one still shows the project
  void bridge.callAgentTool('look', {})
  expect(first.heard).toHaveLength(2)
  await first.close()
  expect(bridge.agentReady).toBe(false)
  // The last catalogue outlives its windows, so a late listener still hears it at once.
  const heard = vi.fn()
  bridge.onAgentCatalogue(heard)
  expect(heard).toHaveBeenCalledWith([{ name: 'look' }], 'Hi')
})

test('a window that closes ends the calls it was asked, and no others', async () => {
  const { bridge, first, second, publish, reply } = await bridgeWithWindows()
  await publish(first)
  const kept = bridge.callAgentTool('look', {})
  await publish(second)
  const lost = bridge.callAgentTool('export_video', {})
  await second.close()
  bridge.forget(second)
  expect(await lost).toMatchObject({ ok: false, error: 'window-closed' })
  await reply(first, 'call-1', 'one')
  expect(await kept).toMatchObject({ summary: 'one' })
})

test('a page that is loaded anew ends the calls that it was asked before', async () => {
  const { bridge, first, second, publish, reply } = await bridgeWithWindows()
  await publish(second)
  const kept = bridge.callAgentTool('look', {})
  await publish(first)
  const lost = bridge.callAgentTool('export_video', {})
  // Publishing again from the same window ends call-2. call-1 was asked of the other window and
  // stays open.
  await publish(first)
  expect(await lost).toMatchObject({ ok: false, error: 'window-closed' })
  const next = bridge.callAgentTool('look', {})
  await reply(first, 'call-3', 'three')
  await reply(second, 'call-1', 'one')
  expect(await Promise.all([next, kept])).toMatchObject([{ summary: 'three' }, { summary: 'one' }])
})

test('a call that nobody answers ends after 30 minutes', async () => {
  // Must come before the call, whose timeout is set on whichever clock is in place then.
  vi.useFakeTimers()
  const { bridge, first, publish, reply } = await bridgeWithWindows()
  await publish(first)
  const call = bridge.callAgentTool('look', {})
  await vi.advanceTimersByTimeAsync(30 * 60 * 1000)
  // The timeout has already dropped this id, so the answer finds nothing and changes nothing.
  await reply(first, 'call-1', 'too late')
  expect(await call).toMatchObject({ ok: false, error: 'timeout' })
})
