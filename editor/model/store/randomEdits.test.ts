/*
 * Runs long series of random edits on a sample project and checks rules that must hold whatever
 * the edits were: no overlaps, no broken numbers, no gaps under the magnet, full undo and redo,
 * and linked clips in step. Each seed is a test of its own, and the step and edit name in most
 * messages tell which edit broke a rule. Edits that are exempt from a rule are left out by name
 * through the filter given to next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { CompositionStore } from '../store'
import type { EditorClip } from '../types'
import { MAY_LOSE_STEP, NOT_UNDONE, overlaps, RandomEdits } from '../testing/randomEdits'
import { compWith, linkedPair } from '../testing/sampleComp'

// The last ones have found faults.
const SEEDS = [...Array.from({ length: 12 }, (_, i) => i + 1), 69, 262, 1684]

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined) // repaired overlaps
})

function sample(snapMode: boolean): CompositionStore {
  return compWith(
    [
      ...linkedPair('1', 0, 3000),
      ...linkedPair('2', 3000, 2000, 1000),
      ...linkedPair('3', 5000, 4000, 500),
      { id: 'V1', startMs: 1000, durationMs: 2500 },
      { id: 'B1', startMs: 500, durationMs: 6000 },
      { id: 'T1', startMs: 0, durationMs: 3000 },
    ],
    { snapMode },
  )
}

/**
 * Answers the paths of numbers that are NaN or infinite, such as ".clips.0.startMs", so that a
 * failure shows where the bad value sits. It follows nested objects and lists and relies on there
 * being no cycles.
 */
function badNumbers(value: unknown, path = ''): string[] {
  if (typeof value === 'number') return Number.isFinite(value) ? [] : [path]
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, part]) => badNumbers(part, `${path}.${key}`))
}

test.each(SEEDS)('any edits leave a sound project, seed %i', seed => {
  // Even seeds run with the magnet on and odd ones with it off, so both modes are covered.
  const comp = sample(seed % 2 === 0)
  const edits = new RandomEdits(comp, seed)
  for (let i = 0; i < 120; i++) {
    const name = edits.next()
    const { composition } = comp
    expect(overlaps(comp), `${i} ${name}`).toEqual([])
    expect(badNumbers(composition), name).toEqual([])
    expect(new Set(composition.clips.map(({ id }) => id)).size, name).toBe(composition.clips.length)
    const lost = composition.clips.filter(clip => !comp.trackKindOf(clip.trackId))
    expect(lost, name).toEqual([])
  }
})

test.each(SEEDS)('with the magnet on no edit leaves a gap on the main layer, seed %i', seed => {
  const comp = sample(true)
  // Takes the table of edits itself instead of drawing from it, so every edit runs once in each of
  // the three rounds, after whatever state the ones before it left.
  const { edits } = new RandomEdits(comp, seed)
  for (let round = 0; round < 3; round++) {
    for (const [name, edit] of Object.entries(edits)) {
      edit()
      // An edit may have switched the magnet off, and gaps are allowed then.
      if (comp.snapModeOn()) expect(comp.mainGapCount(), `${round} ${name}`).toBe(0)
    }
  }
})

test.each(SEEDS)('undo goes back to the start and redo to the end, seed %i', seed => {
  const comp = sample(seed % 2 === 0)
  const before = comp.snapshotForSave()
  const edits = new RandomEdits(comp, seed)
  for (let i = 0; i < 90; i++) edits.next(name => !NOT_UNDONE.has(name))
  const after = comp.snapshotForSave()
  // Goes back as far as the history reaches, so the steps of all 90 edits have to fit in it for
  // the start to be found again.
  while (comp.canUndo) comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
  while (comp.canRedo) comp.redo()
  expect(comp.snapshotForSave()).toEqual(after)
})

/** Linked clips of one film that show different moments of it at the same time. */
function outOfStep({ composition: { clips } }: CompositionStore): string[] {
  // The time at which the film's first moment would lie on the timeline. A clip at 5000 with inMs
  // 500 gives 4500; with 200 cut off its head it is at 5200 with inMs 700 and still gives 4500.
  const filmStartMs = (clip: EditorClip) => clip.startMs - clip.inMs
  // Each pair is met in both orders, and as the difference is signed it is reported once. Up to 2
  // ms is let pass as rounding. The check for a linkGroupId keeps unlinked clips from matching
  // each other by undefined.
  return clips.flatMap(one =>
    clips
      .filter(other => one.linkGroupId && one.linkGroupId === other.linkGroupId)
      .filter(other => one.orgFileId === other.orgFileId && filmStartMs(other) - filmStartMs(one) > 2)
      .map(other => `${one.id} and ${other.id} by ${filmStartMs(other) - filmStartMs(one)} ms`),
  )
}

test.each(SEEDS)('linked clips stay in step, seed %i', seed => {
  const comp = sample(seed % 2 === 0)
  const edits = new RandomEdits(comp, seed)
  for (let i = 0; i < 60; i++) {
    const name = edits.next(edit => !MAY_LOSE_STEP.has(edit))
    expect(outOfStep(comp), `${i} ${name}`).toEqual([])
  }
})
