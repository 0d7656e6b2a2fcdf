/*
 * Renders a main track with trimmed, sped-up and reversed clips and a gap, prints the filter graph
 * and the counted frames, and checks how many frames come out.
 */
import { expect, test } from 'vitest'
import { counted, planOf, sampleComposition } from './testing/sampleRender'
import { renderedFrames } from './testing/runPlan'

test('x', async () => {
  const plan = planOf(
    sampleComposition([
      { id: 'M1', startMs: 0, durationMs: 517, inMs: 1000 },
      { id: 'M2', startMs: 517, durationMs: 517, inMs: 0 },
      { id: 'M3', startMs: 1034, durationMs: 1000, inMs: 2000, speed: 2 },
      { id: 'M4', startMs: 2034, durationMs: 500, inMs: 0, reversed: true },
      { id: 'M5', startMs: 3034, durationMs: 500, inMs: 0 },
    ]),
  )
  console.log(plan.chunks[0]?.filterComplex.replaceAll(';', ';\n'))
  const frames = await renderedFrames(plan)
  console.log(frames.map(counted).join(' '))
  // M5 ends at 3034 + 500 = 3534 ms, and 3.534 * 30 = 106.02 gives 106 frames, the gap after M4
  // included.
  expect(frames.length).toBe(Math.round(3.534 * 30))
})
