/*
 * Tests where a save dialog starts and what becomes of the name it answers. The dialog itself is
 * mocked: tests queue its answers and read the suggested path from its last call. The last folder
 * is remembered in the module, so it carries over from one call to the next.
 */
import { rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { saveAs } from '../platform/dialogs'
import { askWhereToSave } from './saveDialog'
import { temporaryFolder } from './testing/temporary'

vi.mock('../platform/dialogs', () => ({ saveAs: vi.fn() }))

test('a name typed by hand is made one that the disk takes, and replaces no file that nobody was asked about', async () => {
  const folder = await temporaryFolder()
  const pathFor = async (...typed: string[]) => {
    // Each dialog takes one queued answer, so two names stand for being asked twice.
    for (const name of typed) vi.mocked(saveAs).mockResolvedValueOnce(join(folder, name))
    return basename((await askWhereToSave({ suggestedName: 'Trip.mp4' })) ?? '')
  }
  expect(await pathFor('Sea.MP4')).toBe('Sea.MP4')
  expect(await pathFor('Sea, vol. 2')).toBe('Sea, vol. 2.mp4')
  // Digits alone after the last dot are no ending, so '.2026' stays and '.mp4' is added.
  expect(await pathFor('Sea 27.12.2026')).toBe('Sea 27.12.2026.mp4')
  expect(await pathFor(`${'海'.repeat(90)}.mov`)).toBe(`${'海'.repeat(66)}.mov`)
  await writeFile(join(folder, 'Sea.mp4'), '')
  // 'Sea' becomes 'Sea.mp4', which exists and was not what the dialog asked about, so a second
  // dialog suggests that name.
  expect(await pathFor('Sea', 'Lake')).toBe('Lake.mp4')
  expect(vi.mocked(saveAs).mock.lastCall?.[0].suggestedPath).toBe(join(folder, 'Sea.mp4'))
})

test('a dialog starts where the last file went, as long as that folder is there', async () => {
  const chosen = await temporaryFolder()
  const startOf = async (answer: string | null) => {
    vi.mocked(saveAs).mockResolvedValueOnce(answer)
    await askWhereToSave({ suggestedName: 'Trip.mp4' })
    return dirname(vi.mocked(saveAs).mock.lastCall?.[0].suggestedPath ?? '')
  }
  // Answers where the dialog started, not the folder chosen in it; that one shows from the next
  // call on.
  const downloads = await startOf(join(chosen, 'Trip.mp4'))
  expect(await startOf(null)).toBe(chosen)
  expect(await startOf(null)).toBe(chosen) // a cancelled dialog changes nothing
  await rm(chosen, { recursive: true })
  expect(await startOf(null)).toBe(downloads)
})
