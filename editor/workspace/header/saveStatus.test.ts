/*
 * Checks the texts about saving and uploading, the rule for when saving is allowed, and the choice
 * of cloud status. All times are counted back from one fixed `now`, so the results don't depend on
 * the clock.
 */
import { expect, test } from 'vitest'
import type { MediaTransfer } from '../../services/project/sessionState'
import { canSave, cloudStatusOf, menuHeadline, saveAge, statusLine, type SaveFacts } from './saveStatus'

const now = Date.parse('2026-01-01T12:00:00Z')
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString()
const transfer = (status: MediaTransfer['status'], percent = 0, id = 'pending-1'): MediaTransfer => ({
  id,
  status,
  percent,
  error: null,
  name: 'a.mp4',
})

test.each([
  [44 / 60, 'just now'],
  [1.5, '2 min ago'],
  [59.4, '59 min ago'],
  [59.6, '1h ago'],
])('saved %d minutes ago', (minutes, text) => expect(saveAge(ago(minutes), now)).toBe(text))

// A row may leave out `line` or `headline`; that check is then skipped. The second row averages 30
// and 61 to 45.5, shown as 46%.
test.each([
  { transfers: [transfer('uploading', 30)], line: 'Uploading a.mp4… 30%', headline: 'Saved just now' },
  { transfers: [transfer('uploading', 30), transfer('uploading', 61)], line: 'Uploading 2 files… 46%' },
  { transfers: [transfer('failed')], line: '1 file didn’t upload', headline: 'Saved just now' },
  { transfers: [transfer('done')], line: 'Saved just now' },
  { saveState: 'error' as const, transfers: [transfer('failed')], headline: 'Some files didn’t upload' },
  { saveState: 'error' as const, transfers: [], line: "Couldn't save", headline: "Couldn't save" },
])('$line / $headline', ({ saveState = 'saved' as const, transfers, line, headline }) => {
  const facts: SaveFacts = { saveState, savedAt: ago(0), transfers, now }
  if (line) expect(statusLine(facts)).toBe(line)
  if (headline) expect(menuHeadline(facts)).toBe(headline)
})

test('saving waits for uploads that the project points at, not for those of this device', () => {
  const saveState = 'saved'
  // Only the id differs from the next case: the prefix `local:` is what lets saving go ahead.
  expect(canSave({ saveState, transfers: [transfer('uploading', 0, 'local:x')] })).toBe(true)
  expect(canSave({ saveState, transfers: [transfer('uploading')] })).toBe(false)
  expect(canSave({ saveState: 'saving' })).toBe(false)
  expect(canSave({})).toBe(false)
})

// The third row has an upload under way and still reads "elsewhere", because syncing counts only
// where footage can stay on the device.
test.each([
  { keepsLocalMedia: true, files: 2, syncing: 1, status: 'syncing' },
  { keepsLocalMedia: true, files: 2, syncing: 0, status: 'local' },
  { keepsLocalMedia: false, files: 2, syncing: 1, status: 'elsewhere' },
  { keepsLocalMedia: true, files: 0, syncing: 0, status: 'cloud' },
])('$files device files, $syncing on their way: $status', ({ files, status, ...facts }) => {
  const deviceFiles = Array.from({ length: files }, (_, i) => ({ orgFileId: `local:${i}`, missing: false }))
  expect(cloudStatusOf({ ...facts, deviceFiles, cloudSync: true })).toBe(status)
})
