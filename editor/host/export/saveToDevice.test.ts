/*
 * Checks the file names that are suggested for a save, and which way a video takes to the device
 * for each kind of address. A made-up shell and a stubbed `fetch` stand in for the real ones. The
 * installed shell outlives a test, so the hook removes it each time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { installEditorShell, type EditorShell } from '../../services/editorShell'
import { deviceFileName, saveVideoToDevice } from './saveToDevice'

afterEach(() => installEditorShell(null))

// 66 signs of 3 bytes make 198 bytes and 50 of 4 bytes make 200, so bytes set the limit there,
// while the plain letters stop at 120 characters.
test.each([
  ['My: trip/Day 3', 'mp4', 'My- trip-Day 3.mp4'],
  ['Holiday.MP4', 'mp4', 'Holiday.MP4'],
  ['  ', 'webm', 'video.webm'],
  ['', 'MOV', 'video.mov'],
  ['x'.repeat(200), 'mp4', `${'x'.repeat(120)}.mp4`],
  ['海'.repeat(96), 'mp4', `${'海'.repeat(66)}.mp4`], // 255 bytes are the most that a disk takes
  ['🎬'.repeat(96), 'mp4', `${'🎬'.repeat(50)}.mp4`],
])('“%s” as %s is saved as %s', (name, extension, fileName) => {
  expect(deviceFileName(name, extension)).toBe(fileName)
})

const shellWith = (callbacks: Partial<EditorShell>): EditorShell => ({
  platform: 'desktop',
  connection: { apiBase: 'http://cloud.test/api', getAuthHeaders: () => ({ token: 'a' }) },
  capabilities: { saveFile: true },
  ...callbacks,
})

test('files of this device are copied by the shell, others are handed to it', async () => {
  const downloadToDevice = vi.fn().mockResolvedValue({ outcome: 'cancelled' })
  const saveFile = vi.fn().mockResolvedValue('/home/me/Trip.mp4')
  installEditorShell(shellWith({ downloadToDevice, saveFile }))
  expect(await saveVideoToDevice('tovu-local://abc', 'Trip')).toEqual({ status: 'cancelled' })
  expect(downloadToDevice).toHaveBeenCalledWith({
    url: 'tovu-local://abc',
    headers: {},
    suggestedName: 'Trip.mp4',
  })

  await saveVideoToDevice('http://cloud.test/film', 'Trip')
  await saveVideoToDevice('http://elsewhere.test/film', 'Trip')
  // The token goes along only to the host of the shell's own connection. The slice skips the first
  // call, which was checked above.
  expect(downloadToDevice.mock.calls.slice(1).map(([{ headers }]) => headers)).toEqual([{ token: 'a' }, {}])

  // A blob address belongs to the page, so the page reads it and hands the bytes to `saveFile`.
  vi.stubGlobal('fetch', async () => new Response('video'))
  expect(await saveVideoToDevice('blob:x', 'Trip')).toEqual({
    status: 'saved',
    path: '/home/me/Trip.mp4',
  })
  expect(saveFile).toHaveBeenCalledWith(
    expect.objectContaining({ suggestedName: 'Trip.mp4', extension: 'mp4' }),
  )
  // An error answer has a body too, which must not be saved as the video.
  vi.stubGlobal('fetch', async () => new Response('gone', { status: 410 }))
  expect(await saveVideoToDevice('blob:x', 'Trip')).toEqual({ status: 'failed' })
  vi.unstubAllGlobals()
  expect(await saveVideoToDevice(null, 'Trip')).toEqual({ status: 'failed' })
})
