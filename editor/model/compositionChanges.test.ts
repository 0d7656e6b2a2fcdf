/*
 * Checks that a saved copy plus the recorded changes equals the project as it would be saved now.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { CompositionChanges, withChanges, type CompositionChange, joined } from './compositionChanges'
import { RandomEdits } from './testing/randomEdits'
import { compWith, linkedPair } from './testing/sampleComp'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined) // repaired overlaps
})

const sample = () =>
  compWith([
    ...linkedPair('1', 0, 3000),
    ...linkedPair('2', 3000, 2000, 1000),
    { id: 'V1', startMs: 1000, durationMs: 2500 },
    { id: 'T1', startMs: 0, durationMs: 3000 },
  ])

test.each([1, 2, 3, 4, 5, 6])('a copy and the changes since make the project, seed %i', async seed => {
  const comp = sample()
  const edits = new RandomEdits(comp, seed)
  const copy = comp.snapshotForSave().composition
  const changes = new CompositionChanges(comp.composition, () => {})
  const written: CompositionChange[] = []
  for (let i = 0; i < 80; i++) {
    // An undo comes at steps 8, 17, 26 and so on, and is recorded together with the edit after it.
    const name = i % 9 === 8 ? 'undo' : edits.next()
    if (name === 'undo') comp.undo()
    await nextTick()
    // Taken at every third step, so that one change covers several edits. The JSON round trip cuts
    // it loose from the live clips, which later steps go on editing.
    if (i % 3 === 0) written.push(JSON.parse(JSON.stringify(changes.take())))
    if (i % 3 === 0)
      expect(withChanges(copy, written), `${i} ${name}`).toEqual(comp.snapshotForSave().composition)
  }
  // Both sides end with step 78, the last one taken, so step 79 matters to neither.
  expect(withChanges(copy, [written.reduce(joined)])).toEqual(withChanges(copy, written))
  changes.stop()
})

test('an edit of one clip is written as that clip alone', async () => {
  const comp = sample()
  const changes = new CompositionChanges(comp.composition, () => {})
  comp.updateClip('V1', { label: 'New' })
  await nextTick()
  expect(changes.take()).toEqual({ clips: [expect.objectContaining({ id: 'V1', label: 'New' })] })
  expect(changes.take()).toEqual({ clips: [] })
  changes.stop()
})
