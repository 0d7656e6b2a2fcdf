/*
 * Replays random edits for three seeds and prints the layers before and after one chosen step,
 * with the arguments and the result of drag plans made in it. It asserts nothing, so it fails only
 * if something throws.
 */
import { test } from 'vitest'
import { compWith, linkedPair } from '../testing/sampleComp'
import { MAY_LOSE_STEP, RandomEdits } from '../testing/randomEdits'
test.each([262, 70, 69])('x %i', seed => {
  const comp = compWith([
      ...linkedPair('1', 0, 3000),
      ...linkedPair('2', 3000, 2000, 1000),
      ...linkedPair('3', 5000, 4000, 500),
      { id: 'V1', startMs: 1000, durationMs: 2500 },
      { id: 'B1', startMs: 500, durationMs: 6000 },
      { id: 'T1', startMs: 0, durationMs: 3000 },
    ], { snapMode: seed % 2 === 0 })
  const edits = new RandomEdits(comp, seed)
  const original = comp.planDragMove
  // Counted from 0: seed 262 runs 13 edits, and the last one is printed.
  const at = { 262: 12, 70: 54, 69: 36 }[seed] ?? 0
  const st = () => comp.composition.tracks.map(t => t.id + ' ' + comp.clipsOf(t.id).map(c => `${c.id}@${c.startMs}+${c.durationMs}/${c.linkGroupId}`).join('  ')).join('\n')
  for (let i = 0; i <= at; i++) {
    if (i === at) {
      console.log(st())
      // Wrapped just before the last edit, so the plans of earlier steps stay out of the output.
      comp.planDragMove = (...args) => { const p = original(...args); console.log(JSON.stringify(args), JSON.stringify(p)); return p }
    }
    edits.next(edit => !MAY_LOSE_STEP.has(edit))
  }
  console.log(st())
})
