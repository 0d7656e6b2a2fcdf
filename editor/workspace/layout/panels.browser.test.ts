/*
 * Drives the editor's panels in a real browser page of fixed size: gutters, floating panels,
 * windows of their own, and what a reopened editor finds. Before each test a shell with empty
 * in-memory storage is installed and the panels are mounted; the tests then act by mouse and key
 * and compare measured boxes. Some tests close the editor and open it again over the same storage,
 * which shows what was saved. The cleanup closes the panels while the shell is still installed,
 * since closing saves the layout through it.
 */
import 'vuetify/styles'
import '../../../page/styles/tokens.css'
import { createApp, h, nextTick } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { createInterface } from '../../../page/vuetify'
import { centreOf, dragBy } from '../../preview/handles/testing/mouse'
import { installEditorShell } from '../../services/editorShell'
import EditorPanels from './EditorPanels.vue'
import { loadWorkspaceLayout } from './workspaceLayout'

const windowOpen = window.open
let close: () => void
const onPanelKeydown = vi.fn()

beforeEach(async () => {
  await page.viewport(1280, 720)
  // Nothing is saved when a test begins, but the entries outlive close() and openPanels() within
  // it.
  const entries: Record<string, string> = {}
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: { detachPanels: true },
    // A constant signature means one storage key, and a resized page is not taken for a change of
    // monitors.
    displaySignature: () => 'desk',
    storage: { get: key => entries[key] ?? null, set: (key, value) => void (entries[key] = value) },
  })
  await openPanels()
})
afterEach(() => {
  close()
  window.open = windowOpen
  installEditorShell(null)
})

async function openPanels() {
  const host = document.createElement('div')
  host.style.cssText = 'position:fixed;inset:0;display:flex;flex-direction:column'
  document.body.append(host)
  const content = (name: string) => () =>
    h('div', { style: 'overflow:auto', 'data-testid': name }, [h('div', { style: 'height:3000px' }, name)])
  const app = createApp({
    render: () =>
      h(
        EditorPanels,
        { onPanelKeydown },
        Object.fromEntries(
          ['library', 'preview', 'inspector', 'timeline'].map(name => [name, content(name)]),
        ),
      ),
  })
  app.use(createInterface()).mount(host)
  // Replaced at each opening, so the cleanup closes the editor that was opened last.
  close = () => {
    app.unmount()
    host.remove()
  }
  await nextTick()
}

function find(testid: string, view: Window = window): HTMLElement {
  const element = view.document.querySelector<HTMLElement>(`[data-testid="${testid}"]`)
  if (!element) throw new Error(`no ${testid}`)
  return element
}
const boxOf = (panel: string) => {
  const { x, y, width, height } = find(`ave-panel-${panel}`).getBoundingClientRect()
  return [x, y, width, height].map(Math.round)
}
const key = (name: string, more?: KeyboardEventInit) =>
  new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true, ...more })

test('gutters size the panels, by mouse and by key, and the sizes are kept', async () => {
  expect(boxOf('library')).toEqual([8, 8, 300, 352])
  // The width is measured to the pointer, which takes the gutter at its centre, 4 px past the
  // column's edge: 300 + 4 + 60 = 364. The row goes the same way: 352 + 4 - 60 = 296.
  await dragBy(centreOf(find('ave-gutter-left')), 60, 0)
  await dragBy(centreOf(find('ave-gutter-right')), 900, 0)
  await dragBy(centreOf(find('ave-gutter-row')), 0, -60)
  expect(boxOf('library').slice(2)).toEqual([364, 296])
  expect(boxOf('inspector')[2]).toBe(220)

  find('ave-gutter-left').dispatchEvent(key('ArrowLeft'))
  find('ave-gutter-row').dispatchEvent(key('ArrowDown'))
  await nextTick()
  expect(boxOf('library').slice(2)).toEqual([348, 312])

  // Polled before close(), which saves as well, so that the delayed save is tested by itself.
  await expect.poll(() => loadWorkspaceLayout()?.leftW).toBe(348)
  close()
  await openPanels()
  await expect.poll(() => boxOf('library').slice(2)).toEqual([348, 312])
})

test('without a window of its own a panel floats, and docks where it is dropped', async () => {
  // With no window to be had, detachPanel() answers false and the panel floats. Its default x of
  // 1140 is pulled back to 1280 - 340 = 940.
  window.open = () => null
  find('ave-float-inspector').click()
  await expect.poll(() => boxOf('inspector')).toEqual([940, 96, 340, 520]) // all of it in sight
  expect(boxOf('preview')[2]).toBe(1264 - 308)

  await dragBy({ x: 1000, y: 110 }, -200, 60)
  expect(boxOf('inspector')).toEqual([740, 156, 340, 520])
  await dragBy({ x: 800, y: 170 }, -2000, -900)
  expect(boxOf('inspector').slice(0, 2)).toEqual([0, 48])
  // 340 - 300 = 40 is raised to the least width of 260, while the height grows to 520 + 40 = 560.
  // Shift with the arrow then moves x from 0 to 16.
  await dragBy(centreOf(find('ave-resize-inspector')), -300, 40)
  find('ave-resize-inspector').dispatchEvent(key('ArrowRight', { shiftKey: true }))
  await nextTick()
  expect(boxOf('inspector')).toEqual([16, 48, 260, 560])

  const from = centreOf(find('ave-panel-inspector').querySelector('.ave-chrome span') as Element)
  await dragBy(from, 1200 - from.x, 200 - from.y) // onto the mark at its place
  await expect.poll(() => boxOf('inspector')).toEqual([952, 8, 320, 352])
})

test('a panel lives on in its own window and comes back as it was', async () => {
  let view: Window | null = null
  window.open = (...request) => (view = windowOpen.apply(window, request))
  find('library').scrollTop = 700
  await dragBy(centreOf(find('ave-float-library')), 0, 0)
  await expect.poll(() => view && find('library', view).scrollTop).toBe(700)
  // The compiler doesn't follow the assignment inside the callback and takes view for null, hence
  // the cast.
  const own = view as unknown as Window
  expect(own.document.title).toBe('Library — Video editor')
  expect(boxOf('preview')[0]).toBe(8)
  expect(own.innerWidth).toBe(380) // 300 would be too narrow for a window

  const panel = find('ave-panel-library', own)
  expect(own.getComputedStyle(panel).display).toBe('flex') // the styles came along
  const late = document.createElement('style')
  late.textContent = '.ave-panel { border-top: 7px solid red }'
  document.head.append(late)
  await expect.poll(() => own.getComputedStyle(panel).borderTopWidth).toBe('7px')
  late.remove()

  panel.dispatchEvent(key(' '))
  expect(onPanelKeydown).toHaveBeenCalledOnce()

  // The size is read from the open window when the layout is saved, so this has to come before
  // own.close().
  await expect.poll(() => loadWorkspaceLayout()?.panels.library?.win?.w).toBeGreaterThanOrEqual(380)
  own.close()
  await expect.poll(() => boxOf('library')).toEqual([8, 8, 300, 352])
  expect(find('library').scrollTop).toBe(700)
})

test('the editor that follows at once begins in one window', async () => {
  await dragBy(centreOf(find('ave-float-library')), 0, 0)
  await expect.poll(() => loadWorkspaceLayout()?.panels.library?.pipped).toBe(true)
  close()
  // The shell can detach panels, so a stored pipped of true would open a window here. The new
  // editor first saves what the closed one left behind, where it is false.
  window.open = vi.fn(() => null)
  await openPanels()
  expect(boxOf('library')[0]).toBe(8)
  expect(loadWorkspaceLayout()?.panels.library?.pipped).toBe(false)
  expect(window.open).not.toHaveBeenCalled()
})
