/*
 * Checks which stage of a local render is marked active: the one that the renderer names, or else
 * the one that the percentage falls into.
 */
import { expect, test } from 'vitest'
import { markedStages } from './renderProgress'

// “Fetching media” matches no label, so 3 % decides.
test.each([
  { stage: 'Fetching media', progress: 3, active: 'Reading your clips' },
  { stage: 'Mixing the sound', progress: 8, active: 'Mixing the sound' },
  { stage: 'Mixing the sound', progress: 60, active: 'Mixing the sound' }, // a film without picture
  { stage: 'Rendering picture and sound', progress: 40, active: 'Rendering the picture' },
  { stage: 'Finished', progress: 100, active: undefined },
])('“$stage” at $progress % marks $active', ({ stage, progress, active }) => {
  const stages = markedStages('local', stage, progress)
  expect(stages.find(({ state }) => state === 'active')?.label).toBe(active)
})
