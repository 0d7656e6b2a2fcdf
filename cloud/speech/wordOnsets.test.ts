import { expect, test } from 'vitest'
import { fromTheirOnsets } from './wordOnsets'

test('a word begins where it sounds, though the engine hears it later', () => {
  const word = (startMs: number, endMs: number) => ({ text: 'he', startMs, endMs })
  const stretches = [
    { from: 100, to: 300 },
    { from: 500, to: 600 },
  ]
  const words = [word(1120, 1400), word(1400, 2900), word(5300, 6000)]
  const starts = fromTheirOnsets(words, stretches).map(({ startMs }) => startMs)
  expect(starts).toEqual([1000, 1400, 5300]) // the last one is too far from the sound to be meant by it
})
