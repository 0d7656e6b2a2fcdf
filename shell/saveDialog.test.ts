import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { saveAs } from '../platform/dialogs'
import { askWhereToSave } from './saveDialog'
import { temporaryFolder } from './testing/temporary'

vi.mock('../platform/dialogs', () => ({ saveAs: vi.fn() }))

test('a dialog starts where the last file went, as long as that folder is there', async () => {
  const chosen = await temporaryFolder()
  const startOf = async (answer: string | null) => {
    vi.mocked(saveAs).mockResolvedValueOnce(answer)
    await askWhereToSave({ suggestedName: 'Trip.mp4' })
    return dirname(vi.mocked(saveAs).mock.lastCall?.[0].suggestedPath ?? '')
  }
  const downloads = await startOf(join(chosen, 'Trip.mp4'))
  expect(await startOf(null)).toBe(chosen)
  expect(await startOf(null)).toBe(chosen) // a cancelled dialog changes nothing
  await rm(chosen, { recursive: true })
  expect(await startOf(null)).toBe(downloads)
})
