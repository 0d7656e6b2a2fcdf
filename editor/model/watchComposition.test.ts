/*
 * Runs a row of edits on one composition and expects at least one callback by the next tick after
 * each, then none from an undo once watching has stopped. The edits share one store and run in
 * table order, so each starts from what the earlier ones left.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import type { CompositionStore } from './store'
import { compWith } from './testing/sampleComp'
import { watchComposition } from './watchComposition'

const edits: [string, (comp: CompositionStore) => unknown][] = [
  ['deep inside a clip', comp => comp.updateText('T1', { content: 'Other' })],
  ['a clip that came later', comp => comp.updateClip(comp.composition.clips[2]?.id ?? '', { label: 'x' })],
  ['a clip that came back', comp => comp.undo()],
  ['a new field', comp => comp.setClipColor('T1', null)],
  ['a layer', comp => comp.setTrackHeight('M', 99)],
  ['the project', comp => comp.setProjectFps(50)],
  ['a field it did not have', comp => comp.setCloudSync(true)],
  ['a removed clip', comp => comp.removeClip('T1')],
]

test('every change is noticed, and none after stopping', async () => {
  const comp = compWith([
    { id: 'T1', startMs: 0, durationMs: 1000, color: { exposure: 1 } as never },
    { id: 'M1', startMs: 0, durationMs: 1000 },
  ])
  let calls = 0
  const stop = watchComposition(comp.composition, () => (calls += 1))
  // The store starts with two clips, so this makes the third, which the second edit reaches at
  // index 2. The tick lets the list watcher give it a watcher of its own first.
  comp.addTextClip('title', 5000)
  await nextTick()
  for (const [what, edit] of edits) {
    calls = 0
    edit(comp)
    await nextTick()
    expect(calls, what).toBeGreaterThan(0)
  }
  await nextTick()
  stop()
  calls = 0
  comp.undo()
  await nextTick()
  expect(calls).toBe(0)
})
