/*
 * Walks one review through its whole life: the first proposals, unticking a cut, a lower
 * threshold, ticking all and none, and a fresh start. The steps build on each other, so their
 * order matters.
 */
import { expect, test } from 'vitest'
import { lengthOf, useTidyReview } from './useTidyReview'

const words = [
  { text: 'so', startMs: 0, endMs: 1000 },
  { text: 'Um,', startMs: 1500, endMs: 1700, filler: true },
  { text: 'this', startMs: 1700, endMs: 2000 },
  { text: 'uh', startMs: 2000, endMs: 2200, filler: true },
  { text: 'um', startMs: 2200, endMs: 2400, filler: true },
  { text: 'is', startMs: 2400, endMs: 2600 },
  { text: 'it', startMs: 3600, endMs: 4000 },
]

test('a cut stays unticked while the threshold changes, until the dialog opens again', () => {
  const review = useTidyReview(() => ({ words, analyzedStartMs: 0, analyzedEndMs: 4000 }))
  const proposed = () => review.cuts.value.map(({ id }) => id)
  // Um starts at 1500 less a 30 ms margin. The later two fillers touch at 2200 and become one cut,
  // yet the tally below still counts them as two words.
  expect(proposed()).toEqual(['filler@1470', 'filler@2000', 'silence@2680'])
  expect(review.tally.value).toEqual([
    ['um', 2],
    ['uh', 1],
  ])

  review.toggle('silence@2680')
  review.minSilenceMs.value = 400
  // The pause from 1000 to 1500 is too short for 600 ms but long enough for 400; with 80 ms of
  // padding its cut starts at 1080.
  expect(proposed()).toContain('silence@1080')
  expect(review.ticked.value.map(({ id }) => id)).not.toContain('silence@2680')
  expect(review.isAllTicked.value).toBe(false)

  review.toggleAll() // ticks the one that is missing
  expect(lengthOf(review.ticked.value)).toBe(lengthOf(review.cuts.value))
  review.toggleAll()
  expect(review.ticked.value).toEqual([])

  review.startAfresh()
  expect(review.minSilenceMs.value).toBe(600)
  expect(review.isAllTicked.value).toBe(true)
})
