/*
 * Tests the bridge from both ends, with scripts run in a real page and handlers registered in the
 * runtime. One runtime and one page serve all tests, so handlers stay registered and page
 * variables last until a reload; the tests that reload come last. `echo` returns its arguments and
 * doubles as a fence: since calls keep their order, its answer shows that what was sent earlier
 * has had its turn.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { comesTrue, loaded, startTestRuntime, type TestRuntime } from './testing/startTestRuntime'
import type { AppWindow, IncomingBytes } from './types'

let app: TestRuntime
let window: AppWindow
beforeAll(async () => {
  app = await startTestRuntime()
  window = app.runtime.windows[0] as AppWindow
  app.runtime.handle('echo', (_window, ...args: unknown[]) => args)
})
afterAll(() => app.stop())

test('the host is there before the first script of the page', async () => {
  expect(await app.page.evaluate('hostWasThere')).toBe(true)
})

// Has to stay ahead of the other tests that send, or the long message would no longer be the
// first.
test('the first message may be a long one', async () => {
  expect(
    await app.page.evaluate(`__tovuHost.call('echo', ['x'.repeat(2e6)]).then(([text]) => text.length)`),
  ).toBe(2e6)
})

// The long text mixes characters of four and two bytes in UTF-8, 4.2 million bytes in all, so a
// cut inside a character would show. In the 3 MB case the values wrap at 256: index 37 gives 259,
// stored as 3.
test.each([
  ['plain values', `[1, 'ä😀', null, { a: [true, { b: undefined }] }]`],
  ['a long text', `['😀ä'.repeat(700_000)]`],
  ['byte arrays inside records', `[{ name: 'x', data: new Uint8Array([1, 0, 255]) }, [new Uint8Array(0)]]`],
  ['3 MB of bytes', `[new Uint8Array(3_000_000).map((_, i) => i * 7)]`],
])('%s: sent and received alike', async (_name, args) => {
  // Compares inside the page, as text. Byte arrays are written with their type name, so one that
  // arrives as a plain array counts as different. JSON leaves out undefined properties, so `{ b:
  // undefined }` and `{}` count as alike.
  const same = await app.page.evaluate(`(async () => {
    const sent = ${args}
    const received = await __tovuHost.call('echo', sent)
    const shown = value => JSON.stringify(value, (_, part) => ArrayBuffer.isView(part) ? [part.constructor.name, part.join()] : part)
    return shown(received) === shown(sent)
  })()`)
  expect(same).toBe(true)
})

test('failures cross as their texts, and what cannot be sent fails at the call', async () => {
  app.runtime.handle('fail', () => {
    throw new Error('The disk is full')
  })
  // The async wrapper turns an error thrown by the call itself into a rejection, so both kinds end
  // in the same `catch`.
  const failure = (call: string) => app.page.evaluate(`(async () => ${call})().catch(error => error.message)`)
  expect(await failure('__tovuHost.call("fail", [])')).toBe('The disk is full')
  expect(await failure('__tovuHost.call("nothing", [new Uint8Array(9)])')).toBe('Unknown call: nothing')
  expect(await failure('__tovuHost.call("echo", [() => 1])')).toBe('A function cannot be sent')
})

test('messages keep their order although long ones take another road', async () => {
  const lengths: number[] = []
  app.runtime.handle('note', (_window, text: string) => void lengths.push(text.length))
  const sent = [3e6, ...Array<number>(2000).fill(1000), 2e6, 2] // so many short ones take longer than a long one
  // All 2003 calls start without waiting for an answer, so the order the handler notes is the one
  // the bridge kept.
  const sendAll = `${JSON.stringify(sent)}.map(n => __tovuHost.call('note', ['x'.repeat(n)]))`
  await app.page.evaluate(`Promise.all(${sendAll})`)
  expect(lengths).toEqual(sent)

  await app.page.evaluate(
    `window.heard = []; window.stop = __tovuHost.on('news', text => heard.push(text.length))`,
  )
  for (const length of [3e6, 1]) app.runtime.push(window, 'news', 'x'.repeat(length))
  await comesTrue(app.page, 'heard.length === 2')
  expect(await app.page.evaluate('heard')).toEqual([3e6, 1])

  // Stopping a second time must do no harm. The push that follows must go unheard, which leaves
  // the count at 2.
  await app.page.evaluate('stop(), stop()')
  app.runtime.push(window, 'news', '')
  await app.page.evaluate('__tovuHost.call("echo", [])') // comes after the push
  expect(await app.page.evaluate('heard.length')).toBe(2)
})

test('bytes can be streamed to a handler, which may stop reading', async () => {
  app.runtime.handleStreamed('count', async (_window, { data }: { data: IncomingBytes }, enough: number) => {
    let read = 0
    for await (const chunk of data) {
      read += chunk.length
      // With `enough` at 1, the first chunk that holds bytes ends the loop, yet `data.size`
      // already tells the full 20000000. With 1e9 the limit is never reached and all bytes are
      // counted.
      if (read >= enough) throw new Error(`Enough of ${data.size}`)
    }
    return read
  })
  const send = (enough: number) =>
    app.page.evaluate(`__tovuHost.call('count', [{ data: new Blob([new Uint8Array(2e7)]) }, ${enough}])
      .catch(error => error.message)`)
  expect(await send(1e9)).toBe(20_000_000)
  expect(await send(1)).toBe('Enough of 20000000')
})

test('the shell learns the paths of real files only', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'files-'))
  const paths = [join(folder, 'ä b.txt'), join(folder, 'c.txt')]
  for (const path of paths) await writeFile(path, 'x')
  await app.page.evaluate(
    `document.body.append(Object.assign(document.createElement('input'), { type: 'file', multiple: true }))`,
  )
  await app.page.setInputFiles('input', paths)
  // The last file is made by the page and merely named like a path. It has to come back as an
  // empty text in its own place, so that results still line up with the files.
  const park = `__tovuHost.park([...document.querySelector('input').files, new File(['x'], '/etc/passwd')])`
  const key = await app.page.evaluate<string>(park)
  expect(await app.runtime.pathsOf(window, key)).toEqual([...paths, ''])
  expect(await app.runtime.pathsOf(window, key)).toEqual([]) // given once
  await rm(folder, { recursive: true })
})

test('frames and panels reach neither the host nor the shell', async () => {
  const called = vi.fn()
  app.runtime.handle('secret', called)
  // The frame shows the application's own page, the panel a blank one. Both send a handmade
  // message wherever the binding exists. The closing `echo` gives a message let through by mistake
  // the time to reach the handler.
  const found = await app.page.evaluate(`(async () => {
    const frame = document.createElement('iframe')
    frame.src = '/index.html'
    await new Promise(loaded => { frame.onload = loaded; document.body.append(frame) })
    const panel = open('about:blank', '', 'popup,width=400,height=300')
    const message = JSON.stringify({ id: 'x', method: 'secret', args: [], parts: 0 })
    for (const view of [frame.contentWindow, panel]) view.__tovuSend?.(message)
    const hosts = [frame.contentWindow, panel].map(view => typeof view.__tovuHost)
    panel.close()
    await __tovuHost.call('echo', [])
    return hosts
  })()`)
  expect(found).toEqual(['undefined', 'undefined'])
  expect(called).not.toHaveBeenCalled()
})

test('what a page was sending when it is loaded anew still arrives, once', async () => {
  const lengths: number[] = []
  app.runtime.handle('save', (_window, text: string) => void lengths.push(text.length))
  // Waiting for `load` begins before the script that reloads, or the event could be missed. The
  // reload follows the three calls without awaiting them.
  await Promise.all([
    app.page.waitForEvent('load'),
    app.page.evaluate(
      `for (const n of [3e6, 1, 2e6]) void __tovuHost.call('save', ['x'.repeat(n)]); location.reload()`,
    ),
  ])
  await app.page.evaluate('__tovuHost.call("echo", [])')
  // The exact list proves order and number at once: a message sent twice would make it longer.
  expect(lengths).toEqual([3e6, 1, 2e6])
})

test('a page loaded anew gets the values of today, and answers meant for the old one are dropped', async () => {
  // Replaced by the resolver of the pending answer once the handler runs, so the test decides when
  // `slow` is answered.
  let finish = () => {}
  app.runtime.handle('slow', () => new Promise<void>(resolve => (finish = resolve)))
  await app.page.evaluate('void __tovuHost.call("slow", [])')
  app.runtime.setStartValue('signature', '1920x1080@1')
  await app.page.evaluate('location.reload()')
  await comesTrue(app.page, '__tovuHost.startValues.signature === "1920x1080@1"')
  await loaded(app.page)
  // Answers the old page's call only now that the new page is loaded. The `echo` after it must
  // still get its own answer.
  finish()
  expect(await app.page.evaluate('__tovuHost.call("echo", [1])')).toEqual([1])
})
