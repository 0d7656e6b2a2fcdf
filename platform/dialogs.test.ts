/*
 * Runs the dialogs against a fake zenity whose output and exit code each test chooses, then looks
 * at the results and at the arguments the program was given. The fake and the changed environment
 * last for one test: afterEach removes both.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { confirm, pickFiles, saveAs } from './dialogs'
import { fakeProgram } from './testing/startTestRuntime'

let dialog: ReturnType<typeof fakeProgram> | undefined
afterEach(() => {
  dialog?.remove()
  dialog = undefined
  vi.unstubAllEnvs()
})

const types = [
  { label: 'Media', extensions: ['mp4', 'm4a'] },
  { label: 'All files', extensions: [] },
]

test('several files are picked, in the folder and of the types asked for', async () => {
  dialog = fakeProgram('zenity', '/a/b c.mp4\n/a/d|e.mp4\n')
  // The space and the bar in the names show that only line ends separate paths. The title shows
  // that text starting with dashes stays a title and does not become an option.
  expect(await pickFiles({ title: '--save', folder: '/a', types })).toEqual(['/a/b c.mp4', '/a/d|e.mp4'])
  const args = await dialog.calls()
  expect(args).toEqual(expect.arrayContaining(['--title=--save', '--filename=/a/', '--multiple']))
  expect(args).toContain('--file-filter=Media | *.[mM][pP]4 *.[mM]4[aA]')
  expect(args).toContain('--file-filter=All files | *')
})

test.each([
  ['3.44.0', true],
  ['4.0.1', false],
])('zenity %s is told to ask before it replaces a file: %s', async (version, isTold) => {
  // The fake prints the version for every call, so the same text also comes back as the chosen
  // path, which this test ignores.
  dialog = fakeProgram('zenity', version)
  await saveAs({ suggestedPath: 'film.mp4', types })
  const args = await dialog.calls()
  expect(args).toEqual(expect.arrayContaining(['--save', '--filename=film.mp4']))
  expect(args.includes('--confirm-overwrite')).toBe(isTold)
})

test('cancelling picks nothing; a dialog that cannot be shown is a failure', async () => {
  // Exit code 1 is how zenity reports a cancelled dialog.
  dialog = fakeProgram('zenity', '', 1)
  expect(await pickFiles({ title: 'Add media' })).toEqual([])
  expect(await saveAs({ suggestedPath: 'film.mp4' })).toBeNull()
  dialog.remove()
  dialog = undefined
  vi.stubEnv('DISPLAY', '')
  vi.stubEnv('WAYLAND_DISPLAY', '')
  // The exit code alone would read as cancelled; the complaint on the error output makes it a
  // failure.
  await expect(saveAs({ suggestedPath: 'film.mp4' })).rejects.toThrow(/could not be shown/)
})

test('a Save dialog can be answered from outside, by a folder or a file', async () => {
  vi.stubEnv('TOVU_SAVE_PATH', tmpdir())
  expect(await saveAs({ suggestedPath: '/home/me/film.mp4' })).toBe(join(tmpdir(), 'film.mp4'))
  // This path need not exist: whatever is not an existing folder counts as the file itself.
  vi.stubEnv('TOVU_SAVE_PATH', '/out/other.mp4')
  expect(await saveAs({ suggestedPath: 'film.mp4' })).toBe('/out/other.mp4')
})

test('a question is answered by its buttons, and goes when it is settled otherwise', async () => {
  const choice = { title: 'Busy', text: 'Close it?', yes: 'Close', no: 'Wait' }
  dialog = fakeProgram('zenity', '')
  // Exit code 0 means yes, whatever was printed.
  expect(await confirm(choice)).toBe(true)
  expect(await dialog.calls()).toEqual(expect.arrayContaining(['--question', '--ok-label=Close']))
  // An aborted signal ends the dialog like a cancel, so the answer is no.
  expect(await confirm({ ...choice, over: AbortSignal.abort() })).toBe(false)
  dialog.remove()
  dialog = fakeProgram('zenity', '', 1)
  expect(await confirm(choice)).toBe(false)
})
