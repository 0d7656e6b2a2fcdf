/*
 * Checks beyondMeasure from both sides: compositions that go too far in one way must be refused
 * with a text that holds the given fragment, and a long but ordinary film must pass with null.
 */
import { expect, test } from 'vitest'
import { beyondMeasure } from './measure'

/**
 * Repeats one and the same item, so even long lists hold no copies of it.
 */
const many = <T>(count: number, item: T): T[] => Array<T>(count).fill(item)
const clip = { startMs: 0, durationMs: 3000, text: { content: 'Hello' } }

// Counts are rounded up: 3e16 ms at 86,400,000 ms a day is 347,222,222.2, shown as 347,222,223.
test.each([
  ['a clip of ages', { clips: [{ ...clip, durationMs: 3e16 }] }, '347,222,223 days'],
  ['a clip in the far future', { clips: [{ ...clip, startMs: 3e16 }] }, 'days'],
  ['a book for a title', { clips: [{ ...clip, text: { content: 'w'.repeat(3e6) } }] }, '3,000,000 letters'],
  [
    'books at once',
    { clips: many(50, { ...clip, text: { content: 'w'.repeat(2e4) } }) },
    '1,000,000 letters',
  ],
  ['endless keyframes', { clips: [{ ...clip, keyframes: many(1e5, { timeMs: 0 }) }] }, '100,000 keyframes'],
  ['endless clips', { clips: many(50_000, clip) }, '50,000 clips'],
  [
    'a book to switch to',
    { captions: { byLang: { de: [{ startMs: 0, endMs: 9, text: 'w'.repeat(3e6) }] } } },
    '3,000,000 letters',
  ],
  ['a wall for a canvas', { width: 1e9 }, 'pixels'],
  ['endless words', { clips: [{ ...clip, words: many(3e6, 'word') }] }, 'entries'],
])('%s is refused with the reason', (_, composition, reason) => {
  expect(beyondMeasure(composition)).toContain(reason)
})

test('a film of ten hours with a caption every two seconds opens, as does what is no project at all', () => {
  const text = {
    content: 'What somebody says in two seconds, or a little more',
    words: many(10, { text: 'w' }),
  }
  // Each text ends just as the next starts, so 51 letters count at one moment, not the 459,000 of
  // all clips together, which would be refused.
  const clips = Array.from({ length: 9000 }, (_, i) => ({ text, startMs: i * 2000, durationMs: 2000 }))
  for (const composition of [{ width: 3840, height: 2160, fps: 60, clips }, null, 'x', { clips: 7 }])
    expect(beyondMeasure(composition)).toBeNull()
})
