/*
 * Drives the windows through a fake runtime: a test changes a fake window, emits the event a real
 * one would cause, and looks at the store or at the next window. The handlers work asynchronously
 * and nobody returns their promise, so the tests wait with `vi.waitFor` for their effect. Each
 * test gets a new runtime and an empty store.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { displaySignature } from './displays'
import { boundsKey, EditorWindows } from './editorWindows'
import type { KeyValueStore } from './keyValueStore'
import { display, FakeRuntime, type FakeWindow } from './testing/fakeWindows'
import { storeIn, temporaryFolder } from './testing/temporary'
import { isOnSomeDisplay } from './windowBounds'

const left = display({ x: 0, y: 0, width: 1920, height: 1080 })
const right = display({ x: 1920, y: 0, width: 2560, height: 1440 }, 1.5)

let runtime: FakeRuntime
let store: KeyValueStore
let windows: EditorWindows
beforeEach(async () => {
  runtime = new FakeRuntime()
  store = await storeIn(await temporaryFolder())
  windows = new EditorWindows(runtime.asRuntime(), store)
})
const create = async () => (await windows.create()) as FakeWindow

test('displays are named by place, size and scale, in order', () => {
  expect(displaySignature([right, left])).toBe('0,0,1920x1080@1|1920,0,2560x1440@1.5')
})

test('a window must show more than a corner to count as visible', () => {
  // More than 120 pixels must show each way: at x 1799 it is 1920 − 1799 = 121, at 1800 only 120.
  // Downwards, 1080 − 959 = 121 passes and 1080 − 960 = 120 does not.
  const at = (x: number, y: number) => isOnSomeDisplay({ x, y, width: 1200, height: 800 }, [left])
  expect([at(1799, 0), at(1800, 0), at(0, 959), at(0, 960)]).toEqual([true, false, true, false])
})

test('a window opens where the last one stood, if that display is still there', async () => {
  runtime.screens = [left, right]
  const first = await create()
  // Nothing is remembered yet, so the default size is centred across: (1920 − 1560) / 2 = 180.
  expect(first.bounds).toEqual({ x: 180, y: 46, width: 1560, height: 980 })
  first.bounds = { x: 2400, y: 50, width: 1200, height: 800 }
  first.current = 'maximized'
  runtime.emit('boundsChanged', first)
  await vi.waitFor(() => expect(store.get(boundsKey)).toContain('2560x1440@1.5'))

  const second = await create()
  // A maximized window takes the remembered bounds exactly, without moving aside for the first.
  expect([second.bounds, second.current]).toEqual([first.bounds, 'maximized'])
  await first.close()
  await second.close()
  runtime.screens = [left]
  // The remembered place was on the display that is gone, so the default comes back.
  expect((await create()).bounds.x).toBe(180)
  // Text that can't be parsed counts as nothing remembered, and must not keep a window from
  // opening.
  store.set(boundsKey, '{"1920x1080@1": {"x": "left"}, broken')
  expect((await create()).bounds.width).toBe(1560)
})

test('further windows leave an edge of those before them in sight, and have their title bar on the screen', async () => {
  runtime.screens = [left]
  const first = await create()
  first.bounds = { x: 300, y: 100, width: 1280, height: 880 }
  runtime.emit('boundsChanged', first)
  // The next windows read the store, so the bounds have to be there first.
  await vi.waitFor(() => expect(store.get(boundsKey)).toContain('1280'))
  const places = [await create(), await create()].map(({ bounds }) => [bounds.x, bounds.y, bounds.width])
  // The first moves 36 pixels both ways from 300, 100. The next is not put another 36 further, at
  // 372, 172, but starts over near the top left corner.
  expect(places).toEqual([
    [336, 136, 1280],
    [4, 36, 1280],
  ])
})

test('a first window leaves room for its frame on a small screen', async () => {
  runtime.screens = [display({ x: 0, y: 0, width: 1280, height: 760 })]
  // That leaves 4 pixels on either side, 36 above and 760 − 36 − 680 = 44 below.
  expect((await create()).bounds).toEqual({ x: 4, y: 36, width: 1272, height: 680 })
})

test('a window that became too small for the editor grows back', async () => {
  const window = await create()
  window.bounds = { x: 10, y: 10, width: 500, height: 900 }
  runtime.emit('boundsChanged', window)
  // Only the width was too small; place and height stay.
  await vi.waitFor(() => expect(window.bounds).toEqual({ x: 10, y: 10, width: 1100, height: 900 }))
})

test('a page may hold its window back for 15 seconds, and a second request closes it at once', async () => {
  // Set before any close is requested, or the 15 seconds would run on the real clock.
  vi.useFakeTimers()
  try {
    const [answering, silent, urgent] = [await create(), await create(), await create()]
    // Nobody has asked this window to close yet, so the call does nothing; all three are still
    // there below.
    await windows.answers['tovu:close-now'](answering)
    for (const window of [answering, silent, urgent]) runtime.emit('closeRequested', window)
    expect(answering.heard).toEqual([['tovu:close-requested']])
    expect(runtime.windows).toHaveLength(3)
    await windows.answers['tovu:close-now'](answering)
    runtime.emit('closeRequested', urgent)
    expect(runtime.windows).toEqual([silent])
    // One millisecond short of the limit, then exactly on it.
    vi.advanceTimersByTime(14_999)
    expect(silent.closed).toBe(false)
    vi.advanceTimersByTime(1)
    expect(silent.closed).toBe(true)
  } finally {
    vi.useRealTimers()
  }
})
