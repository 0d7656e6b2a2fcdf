/*
 * Runs project files, links and comparison briefs through EditorWindows on a fake runtime and
 * checks what each window hears. A file enters by open or openFrom and is pushed only after a page
 * has reported with 'tovu:open-project-ready'. The tests make that call themselves, in place of a
 * page, and its moment decides which window gets the file. The hook renews folder, runtime and
 * ProjectOpens, so nothing carries over.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { CompareWindows } from './compareWindows'
import { DeepLinks } from './deepLinks'
import { EditorWindows } from './editorWindows'
import { ProjectOpens } from './projectOpens'
import { FakeRuntime, type FakeWindow } from './testing/fakeWindows'
import { storeIn, temporaryFolder } from './testing/temporary'

let folder: string
let runtime: FakeRuntime
let windows: EditorWindows
let opens: ProjectOpens
beforeEach(async () => {
  folder = await temporaryFolder()
  for (const name of ['Trip.TMVX', 'b.tvpx', 'notes.txt']) await writeFile(join(folder, name), name)
  runtime = new FakeRuntime()
  windows = new EditorWindows(runtime.asRuntime(), await storeIn(folder))
  opens = new ProjectOpens(windows)
  opens.started = true
  // Without this, a closed window would stay a target for files and go on holding its project's
  // name.
  runtime.on('closed', window => opens.forget(window))
})

async function readyWindow() {
  const window = (await windows.create()) as FakeWindow
  await opens.answers['tovu:open-project-ready'](window)
  return window
}
const received = (window: FakeWindow) =>
  window.heard
    .filter(([channel]) => channel === 'tovu:open-project-file')
    .map(([, file]) => (file as { name: string }).name)

test('files of a second launch, named from its own folder, go to the window used last', async () => {
  const [first, second] = [await readyWindow(), await readyWindow()]
  await windows.bringForward(first)
  // Two of these survive: 'app' is skipped as the program itself, notes.txt and --flag lack a
  // project ending, and gone.tmvx does not exist.
  await opens.openFrom(['app', 'Trip.TMVX', 'notes.txt', './b.tvpx', 'gone.tmvx', '--flag'], folder)
  expect(received(first)).toEqual(['Trip.TMVX', 'b.tvpx'])
  expect(second.heard).toEqual([])
})

// The first link would resolve to b.tvpx in the folder, as its two '..' cancel 'x' and
// 'tovumallo:'. The last comes with a real path as a separate word, so a link has to stop the
// whole launch, not just its own argument.
test.each([
  ['passes for a path', () => ['tovumallo://x/../../b.tvpx']],
  ['is spelt oddly', () => ['TovuMallo:../b.tvpx']],
  ['falls into words', () => ['tovumallo://x', join(folder, 'b.tvpx')]],
])('a link that %s opens no file', async (_how, words) => {
  const window = await readyWindow()
  await opens.openFrom(['app', ...words()], folder)
  expect(received(window)).toEqual([])
})

test('a file waits for a page that is still loading, and makes a window when there is none', async () => {
  opens.started = false
  await opens.open(join(folder, 'b.tvpx'))
  expect(runtime.windows).toEqual([])
  expect(received(await readyWindow())).toEqual(['b.tvpx'])
  opens.started = true
  await runtime.windows[0]?.close()
  await opens.open(join(folder, 'b.tvpx'))
  expect(runtime.windows).toHaveLength(1)
})

test('a project that is open comes forward instead of opening twice', async () => {
  const [first, second] = [await readyWindow(), await readyWindow()]
  // Names are compared trimmed, in lower case and without the ending, so ' trip ' and Trip.TMVX
  // both become 'trip'.
  await opens.answers['tovu:set-open-project'](first, ' trip ')
  await opens.open(join(folder, 'Trip.TMVX'))
  expect(first.heard).toEqual([['tovu:project-already-open'], ['focus']])
  expect(second.heard).toEqual([])

  const claim = opens.answers['tovu:claim-project']
  expect(await claim(second, 'TRIP')).toBe(false)
  // A window does not conflict with itself, an empty name matches no project, and no window shows
  // 'b'. A claim records nothing; 'tovu:set-open-project' does that.
  expect([await claim(first, 'trip'), await claim(second, ''), await claim(second, 'b')]).toEqual([
    true,
    true,
    true,
  ])
  await first.close()
  expect(await claim(second, 'trip')).toBe(true)
})

test('a project sent to a new window reaches that window only, and files wait for it', async () => {
  const old = await readyWindow()
  const file = { name: '../My film.tmvx', data: new Uint8Array([1, 2]) }
  await opens.answers['tovu:open-in-new-window'](old, file)
  await opens.open(join(folder, 'b.tvpx'))
  // Even a second report from the old page delivers nothing while the new window is awaited. Once
  // that one reports, the queue goes out in order, the copy first.
  await opens.answers['tovu:open-project-ready'](old)
  expect(received(old)).toEqual([])
  const made = runtime.windows[1] as FakeWindow
  await opens.answers['tovu:open-project-ready'](made)
  expect(received(made)).toEqual(['.._My_film.tmvx', 'b.tvpx'])

  await opens.answers['tovu:open-in-new-window'](old, file)
  const crashing = runtime.windows[2] as FakeWindow
  // The window itself is not closed, so forget goes on awaiting it and the copy still goes there.
  opens.forget(crashing) // its page is loaded again
  await opens.answers['tovu:open-project-ready'](crashing)
  expect(received(crashing)).toEqual(['.._My_film.tmvx'])
  await crashing.close()

  await opens.answers['tovu:open-in-new-window'](old, file)
  // Closed before its page reported, this window is no longer awaited, but its copy stays queued.
  // The next open sends both files to made, whose count goes from 2 to 4.
  await runtime.windows[2]?.close()
  await opens.open(join(folder, 'b.tvpx'))
  expect(received(made)).toHaveLength(4)
})

test('links wait until a page listens for them', async () => {
  const links = new DeepLinks(windows)
  // This page has reported for project files only; links need a report of their own.
  const window = await readyWindow()
  await links.openFrom(['app', 'https://x.test', 'tovumallo://a?b'])
  expect(window.heard).toEqual([])
  await links.answers['tovu:deep-link-ready'](window)
  expect(window.heard).toEqual([['tovu:deep-link', 'tovumallo://a?b'], ['focus']])
})

test('each side of a comparison gets a window that learns its brief once', async () => {
  const compare = new CompareWindows(windows)
  const host = await readyWindow()
  const brief = { fileId: 'f1', side: 'local', composition: { clips: [] } }
  expect(await compare.answers['tovu:open-compare'](host, { fileId: 'f1', side: 'left' })).toBe(false)
  expect(await compare.answers['tovu:open-compare'](host, brief)).toBe(true)
  // Index 1 is the first window after the host, so the refused call before made none.
  const side = runtime.windows[1] as FakeWindow
  const take = compare.answers['tovu:take-compare']
  expect([await take(side), await take(side), await take(host)]).toEqual([brief, null, null])

  await compare.answers['tovu:compare-resolved'](side, { fileId: 'f1' })
  expect([host.heard, side.heard]).toEqual([[['tovu:compare-resolved', { fileId: 'f1' }]], []])
})
