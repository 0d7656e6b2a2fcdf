/*
 * Checks that speech is joined over short pauses, padded without overlap, and cut where the voice
 * likelihood drops.
 */
import { expect, test } from 'vitest'
import { partsToRecognise } from './speechStretches'

test('parts are cut in pauses, and in endless speech where it is weakest', () => {
  const activity = new Float32Array(6000).fill(0.9)
  activity.fill(0.2, 1500, 1530)
  const short = [
    { from: 100, to: 300 },
    { from: 340, to: 500 }, // belongs to the sentence before it
    { from: 800, to: 1000 },
  ]
  expect(partsToRecognise(short, activity)).toEqual([
    { from: 80, to: 520 },
    { from: 780, to: 1020 },
  ])

  // The first ten-frame window wholly inside the dip is centred on 1505, so the first cut falls
  // there and the next part starts at it.
  const parts = partsToRecognise([{ from: 0, to: 6000 }], activity)
  expect(parts[0]?.to).toBeGreaterThan(1500)
  expect(parts[0]?.to).toBeLessThan(1530)
  parts.forEach((part, index) => {
    expect(part.from).toBe(parts[index - 1]?.to ?? 0)
    expect(part.to - part.from).toBeLessThanOrEqual(2000)
  })
  expect(parts.at(-1)?.to).toBe(6000)
})
