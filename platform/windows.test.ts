/*
 * Drives the window handling of a real headless browser from two sides: through the runtime's own
 * calls, and through Playwright attached to the same pages. One runtime serves the whole run, and
 * its first window stays open while tests open others beside it. Most tests wait for the context's
 * next page while they call `openWindow`, which pairs the Playwright page with the window that
 * belongs to it. Handlers and the notes of opened addresses outlast a test, so later tests must
 * allow for what earlier ones left.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import {
  comesTrue,
  fakeProgram,
  loaded,
  startTestRuntime,
  type TestRuntime,
} from './testing/startTestRuntime'
import type { AppWindow } from './types'

let app: TestRuntime
let window: AppWindow
let opener: ReturnType<typeof fakeProgram>
beforeAll(async () => {
  // Comes before the runtime starts, so that addresses handed to `xdg-open` end up in its notes
  // rather than in a real browser.
  opener = fakeProgram('xdg-open')
  app = await startTestRuntime({
    flags: ['--screen-info={1920x1080 label=left}{1280x1024 label=right}'],
    // The media host has to be allowed here: otherwise the policy would refuse the request of
    // `standStill` at once, and the page would not stay busy.
    pagePolicy: () => "default-src 'self'; connect-src 'self' http://media.localhost",
    // The id is read as a number of seconds: `/14` is held for 14000 ms and then answered as
    // unknown, a 404. The page's synchronous request blocks it for that long.
    media: seconds => wait(1000 * Number(seconds), 'unknown'),
  })
  window = app.runtime.windows[0] as AppWindow
})
afterAll(async () => {
  await app.stop()
  opener.remove()
})
afterEach(async () => {
  // `slice` keeps the first window and also copies the list, which shrinks as windows close;
  // looping over the list itself could skip some.
  for (const other of app.runtime.windows.slice(1)) await other.close()
})

/** Keeps a page busy without burning a core, which other tests need. */
const standStill = (seconds: number) => `{
  const request = new XMLHttpRequest()
  request.open('GET', 'http://media.localhost/${seconds}', false)
  try { request.send() } catch {}
}`

/**
 * A function, because `app` is set only once `beforeAll` has run.
 */
const context = () => app.browser.contexts()[0] as NonNullable<ReturnType<typeof app.browser.contexts>[0]>

test('displays are listed with their places', async () => {
  // The second display starts at x 1920, the width of the first. Fields not named here, such as
  // `id`, are not compared.
  expect(await app.runtime.displays()).toMatchObject([
    { label: 'left', primary: true, scaleFactor: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 } },
    { label: 'right', primary: false, bounds: { x: 1920, y: 0, width: 1280, height: 1024 } },
  ])
})

test('a further window opens where it should, with a host of its own', async () => {
  const bounds = { x: 100, y: 80, width: 900, height: 700 }
  // Listening starts before the window is asked for, since the page may appear before `openWindow`
  // settles.
  const [page, other] = await Promise.all([
    context().waitForEvent('page'),
    app.runtime.openWindow({ path: '?second', bounds, state: 'maximized' }),
  ])
  await loaded(page)
  expect(page.url()).toBe('http://app.localhost/?second')
  expect(await page.evaluate('hostWasThere')).toBe(true)
  expect(await other.state()).toBe('maximized')
  expect(await other.normalBounds()).toEqual(bounds)

  // Answers with the caller's place in the list, which shows that each page's call arrives under
  // its own window: 1 for the further one, 0 for the first.
  app.runtime.handle('who', from => app.runtime.windows.indexOf(from))
  expect(await page.evaluate('__tovuHost.call("who", [])')).toBe(1)
  expect(await app.page.evaluate('__tovuHost.call("who", [])')).toBe(0)

  const moved = vi.fn()
  const stop = app.runtime.on('boundsChanged', moved)
  // The bounds change while the window is maximised, and it is then minimised. Focusing must bring
  // it back as normal at x 300, not maximised and not at the old x of 100.
  await other.setBounds({ ...bounds, x: 300 })
  await other.setState('minimized')
  await vi.waitFor(() => expect(moved).toHaveBeenCalledWith(other))
  stop()
  expect(await other.capturePage({ x: 0, y: 0, width: 9, height: 9 })).toBeNull()
  await other.focus()
  expect(await other.state()).toBe('normal')
  expect(await other.normalBounds()).toEqual({ ...bounds, x: 300 })
})

test('a picture shows the part of the page that was asked for', async () => {
  const picture = await window.capturePage({ x: 5, y: 5, width: 40, height: 30 })
  expect(picture).toMatchObject({ width: 40, height: 30 })
  // Bytes 1 to 3 of a PNG file spell its name; byte 0 is not ASCII. A null picture becomes an
  // empty text and fails here too.
  expect(
    Buffer.from(picture?.png ?? [])
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG')
})

test('a panel stays with its page: open while it is open, gone with it', async () => {
  const [page, other] = await Promise.all([context().waitForEvent('page'), app.runtime.openWindow()])
  await loaded(page)
  const [panel] = await Promise.all([
    context().waitForEvent('page'),
    page.evaluate(`window.panel = open('about:blank', '', 'popup,width=400,height=300')
      panel.document.body.append(document.querySelector('a'))`),
  ])
  expect(await panel.evaluate('document.querySelector("a").id')).toBe('away')
  expect(app.runtime.windows).toHaveLength(2)
  // Awaited only after `close()`, but listened for before it, as the panel may vanish while the
  // window is still closing.
  const gone = panel.waitForEvent('close')
  await other.close()
  await gone
})

test.each([
  ['a popup', `open('https://foreign.invalid/popup')`, 'https://foreign.invalid/popup'],
  ['a link', `document.querySelector('#away').click()`, 'https://foreign.invalid/link'],
  ['a navigation', `location.assign('https://foreign.invalid/?a=1&b')`, 'https://foreign.invalid/?a=1&b'],
])('%s to a foreign address goes to the browser of the user', async (_name, leave, address) => {
  // `void` drops the result, because `open` returns a window object that is of no use outside the
  // page.
  await app.page.evaluate(`void ${leave}`)
  await vi.waitFor(async () => expect(await opener.calls()).toContain(address))
  await vi.waitFor(() => expect(context().pages()).toHaveLength(1))
  expect(await app.page.evaluate('location.href')).toBe('http://app.localhost/')
})

test('a page opens no other addresses, and no application windows', async () => {
  // The notes already hold addresses from earlier tests, so the list is compared with itself
  // rather than with an empty one.
  const before = await opener.calls()
  await app.page.evaluate(
    `window.popups = ['/', 'file:///etc/passwd', 'data:text/html,x'].map(url => open(url))`,
  )
  await comesTrue(app.page, 'popups.every(popup => popup === null || popup.closed)')
  expect(app.runtime.windows).toHaveLength(1)
  expect(await opener.calls()).toEqual(before)
})

test('a window asks before it closes, and a reload is no closing', async () => {
  const [page, other] = await Promise.all([context().waitForEvent('page'), app.runtime.openWindow()])
  await loaded(page)
  const asked = vi.fn()
  const stop = app.runtime.on('closeRequested', asked)
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])
  await loaded(page)
  await page.reload() // as the browser's own menu does it
  await loaded(page)
  expect(asked).not.toHaveBeenCalled()

  // With `runBeforeUnload` the page is asked first, as with a close button, and the call does not
  // wait for it to go. The page must therefore still answer below.
  await page.close({ runBeforeUnload: true })
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(other))
  expect(await page.evaluate('hostWasThere')).toBe(true)
  stop()

  // Lengths are kept in order of arrival. The text of ten million characters is sent first, so a
  // short one overtaking it would give `[10, 1e7]`.
  const saved: number[] = []
  app.runtime.handle('save', (_window, text: string) => void saved.push(text.length))
  await page.evaluate(`addEventListener('pagehide', () => {
    for (const length of [1e7, 10]) void __tovuHost.call('save', ['x'.repeat(length)])
  })`)
  await other.close()
  expect(app.runtime.windows).not.toContain(other)
  expect(saved).toEqual([1e7, 10]) // once, in order, although the page is gone
})

test('a page that is closed finishes its work, however impatient somebody is', async () => {
  const [page, other] = await Promise.all([context().waitForEvent('page'), app.runtime.openWindow()])
  await loaded(page)
  const saved = vi.fn()
  app.runtime.handle('save', (_window, text: string) => saved(text))
  await page.evaluate(`addEventListener('pagehide', event => {
    const work = new Promise(done => setTimeout(done, 100))
    event.waitUntil(work.then(() => {
      ${standStill(9)} // as on a busy computer
      return __tovuHost.call('save', ['late'])
    }))
  })`)
  // Two closings at once must both wait for the page's work, about 9 seconds, and must not run it
  // twice. Nothing polls afterwards: the save has to be in by the time both settle.
  await Promise.all([other.close(), other.close()])
  expect(saved.mock.calls).toEqual([['late']])
})

test('a page that hangs is let go, so that its window can be closed, and misses nothing', async () => {
  const [page, other] = await Promise.all([context().waitForEvent('page'), app.runtime.openWindow()])
  await loaded(page)
  let asked = 0
  app.runtime.handle('ask', () => ++asked)
  const hanging = vi.fn<(window: unknown, over: AbortSignal) => void>()
  const stop = app.runtime.on('hangs', hanging)
  // The timeout lets `evaluate` return before the page blocks. Its 14 seconds exceed the roughly
  // ten after which a page counts as hanging.
  await page.evaluate(`window.heard = []
    __tovuHost.on('news', value => heard.push(value))
    setTimeout(() => {
      ${standStill(14)}
      __tovuHost.call('ask', []).then(answer => heard.push(answer))
    })`)
  // Gives the page time to start blocking, so that `early` is sent to a page that can't take it
  // yet.
  await new Promise(done => setTimeout(done, 500))
  app.runtime.push(other, 'news', 'early')
  await vi.waitFor(() => expect(other).toHaveProperty('isLetGo', true))
  app.runtime.push(other, 'news', 'late')
  const heard = () => page.evaluate('heard')
  await vi.waitFor(async () => expect(await heard()).toHaveLength(3))
  // Order is left open, but together with the length of 3 this rules out lost and doubled
  // messages. The 1 is the answer to `ask`, counted up once from 0.
  expect(await heard()).toEqual(expect.arrayContaining(['early', 'late', 1]))
  expect([asked, other.closed]).toEqual([1, false])
  stop()
  // One report for the whole hang, and its signal is aborted because the page answers again.
  expect(hanging.mock.calls).toEqual([[other, expect.objectContaining({ aborted: true })]])
})

test('a crashed page is loaded again', async () => {
  const [page, other] = await Promise.all([context().waitForEvent('page'), app.runtime.openWindow()])
  await loaded(page)
  const crashed = vi.fn()
  const stop = app.runtime.on('crashed', crashed)
  // Not awaited, and its failure is ignored: the page crashes instead of finishing the navigation.
  void page.goto('chrome://crash').catch(() => {})
  await vi.waitFor(() => expect(crashed).toHaveBeenCalledWith(other))
  stop()
  const host = { x: 0, y: 0, width: 1, height: 1 }
  // A picture that is not null shows that the window has a page to show again. It is asked of the
  // runtime, as Playwright's page object has seen the crash.
  await vi.waitFor(async () => expect(await other.capturePage(host)).not.toBeNull())
})
