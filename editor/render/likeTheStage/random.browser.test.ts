/*
 * Draws films out of seeded random scenes and expects no difference from the stage. With eight
 * kept seeds and three to a film, the seeds fall into films of 3, 3 and 2.
 */
import { expect, test } from 'vitest'
import { times } from '../../model/numbers'
import { differences } from '../testing/compareStage'
import { loadFonts } from '../testing/loadFonts'
import { randomScene } from '../testing/randomScene'

/** Each of these once found a fault. */
const KEPT_SEEDS = [7, 10, 30, 35, 39, 54, 114, 127]
const SEEDS_OF_A_FILM = 3

/** `VITE_SEEDS=100-160 npx vitest run --project browser random` looks at many more. */
function wantedSeeds(): number[] {
  const { VITE_SEEDS } = import.meta.env as { VITE_SEEDS?: string }
  // A single number makes a range of one, and `100-160` gives 61 seeds. Unset, the text becomes 0,
  // which picks the kept seeds.
  const [first, last = first] = (VITE_SEEDS ?? '').split('-').map(Number)
  return first && last ? times(last - first + 1, i => first + i) : KEPT_SEEDS
}

const seeds = wantedSeeds()
const films = times(Math.ceil(seeds.length / SEEDS_OF_A_FILM), i => ({
  seeds: seeds.slice(i * SEEDS_OF_A_FILM, (i + 1) * SEEDS_OF_A_FILM),
}))

test.each(films)('random films look like the stage: seeds $seeds', async ({ seeds }) => {
  await loadFonts()
  expect(await differences(reel => seeds.forEach(seed => randomScene(reel, seed)))).toEqual({})
})
