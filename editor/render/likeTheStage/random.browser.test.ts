import { expect, test } from 'vitest'
import { differences, PATIENCE_MS } from '../testing/compareStage'
import { randomScene } from '../testing/randomScene'
import { loadFonts } from '../testing/loadFonts'

/** `VITE_SEEDS=100-160 npx vitest run --project browser random` looks at many more. */
const { VITE_SEEDS = '1-6' } = import.meta.env as { VITE_SEEDS?: string }
const [first = 1, last = first] = VITE_SEEDS.split('-').map(Number)
const SEEDS_OF_A_FILM = 3

const films: number[][] = []
for (let seed = first; seed <= last; seed += SEEDS_OF_A_FILM) {
  films.push(Array.from({ length: Math.min(SEEDS_OF_A_FILM, last - seed + 1) }, (_, i) => seed + i))
}

test.each(films.map(seeds => ({ seeds })))(
  'random films look like the stage: seeds $seeds',
  async ({ seeds }) => {
    await loadFonts()
    expect(await differences(reel => seeds.forEach(seed => randomScene(reel, seed)))).toEqual({})
  },
  PATIENCE_MS,
)
