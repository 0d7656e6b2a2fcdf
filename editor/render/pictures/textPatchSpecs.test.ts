/*
 * Checks which pictures a text clip is split into, by the text that each shows and the times at
 * which it starts and ends. The sample clip starts at 1000 ms, so expected times are timeline
 * times, 1000 more than the clip times in effects, keyframes and words.
 */
import { expect, test } from 'vitest'
import { sampleClip } from '../../model/testing/sampleComp'
import type { CaptionAnim, ClipText, EditorClip, FxSpan, Keyframe } from '../../model/types'
import { textPatchSpecs } from './textPatchSpecs'

const typewriter = (direction = 'in'): FxSpan => ({
  id: 'fx',
  type: 'typewriter',
  startMs: 0,
  durationMs: 400,
  easing: 'linear',
  params: { direction },
})

function piecesOf(text: Partial<ClipText>, clip: Partial<EditorClip> = {}) {
  const sample = sampleClip({ id: 'T', startMs: 1000, durationMs: 1000, ...clip })
  if (!sample.text) throw new Error('no text')
  return textPatchSpecs({ ...sample, text: { ...sample.text, ...text } }, 1920, 1080)
}

const shown = (pieces: ReturnType<typeof piecesOf>) =>
  pieces.map(({ startMs, endMs, lines, words }) => [
    (lines ?? words).map(({ text }) => text).join(' '),
    Math.round(startMs),
    Math.round(endMs),
  ])

// Four letters over a linear 400 ms take 100 ms each. The first shows at once, so the last is
// there from 300 ms and its picture is held to the end of the clip.
test('a typewriter shows one character more at a time, or one less', () => {
  expect(shown(piecesOf({ content: 'Hey!' }, { fx: [typewriter()] }))).toEqual([
    ['H', 1000, 1100],
    ['He', 1100, 1200],
    ['Hey', 1200, 1300],
    ['Hey!', 1300, 2000],
  ])
  expect(shown(piecesOf({ content: 'Hey!' }, { fx: [typewriter('out')] })).map(([text]) => text)).toEqual([
    ...['Hey!', 'Hey', 'He', 'H'],
  ])
  // Nothing is shown before a late effect begins: there is no piece from 1000 to 1300.
  const late = { ...typewriter(), startMs: 300, durationMs: 200 }
  expect(shown(piecesOf({ content: 'Hi' }, { fx: [late] }))).toEqual([
    ['H', 1300, 1400],
    ['Hi', 1400, 2000],
  ])
  // Long texts are held to 120 pieces, here 2.5 letters a step, and the first shows three.
  const long = shown(piecesOf({ content: 'x'.repeat(300) }, { fx: [typewriter()] }))
  expect(long).toHaveLength(120)
  expect([long[0]?.[0], long.at(-1)?.[0]]).toEqual(['xxx', 'x'.repeat(300)])
})

test('a look in motion is cut into slices, but a text that only moves stays one picture', () => {
  const at = (atMs: number, values: Partial<Keyframe>): Keyframe => ({ atMs, easing: 'linear', ...values })
  // At 15 slices a second, 20 seconds would need 300; the limit makes it 120.
  const colors = [at(0, { color: '#000000' }), at(20_000, { color: '#ffffff' })]
  const pieces = piecesOf({}, { durationMs: 20_000, keyframes: colors })
  expect(pieces).toHaveLength(120)
  expect(pieces.at(-1)?.endMs).toBe(21_000)
  expect(piecesOf({}, { keyframes: [at(0, { xPct: 0 }), at(1000, { xPct: 100 })] })).toHaveLength(1)
  expect(piecesOf({ content: ' \n' })).toEqual([])
})

test.each([
  { style: 'pop', pieces: ['one', 'two'] },
  { style: 'karaoke', pieces: ['one two', 'one', 'two'] },
  { style: 'pill', pieces: ['one two', 'one', 'two'] },
] as const)('a $style caption shows $pieces', ({ style, pieces }) => {
  const word = (text: string, startMs: number, xEm: number) => ({
    text,
    startMs,
    endMs: startMs + 500,
    xEm,
    wEm: 2,
  })
  const captionAnim: CaptionAnim = {
    style,
    highlight: '#ff0',
    words: [word('one', 0, 0), word('two', 500, 3)],
    lineWEm: 5,
  }
  const specs = piecesOf({ captionAnim })
  expect(shown(specs).map(([text]) => text)).toEqual(pieces)
  expect(specs.some(({ words }) => words?.[0]?.chip)).toBe(style === 'pill')

  // With the clip cut at 400 ms, the word that starts at 500 is dropped, and the others end with
  // the clip.
  const cutShort = shown(piecesOf({ captionAnim }, { durationMs: 400 }))
  expect(cutShort.map(([text, , endMs]) => [text, endMs])).toEqual(
    pieces.slice(0, -1).map(text => [text, 1400]),
  )
  // In a lengthened clip the last word stays until the end, though its own time is over at 2000.
  expect(shown(piecesOf({ captionAnim }, { durationMs: 3000 })).at(-1)).toEqual(['two', 1500, 4000])
})
