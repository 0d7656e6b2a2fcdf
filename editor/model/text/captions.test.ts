/*
 * Follows captions from the choice of an emoji through the timing and placing of words to the
 * breaking of lines, and checks the tables behind them. Most tests start from one small sample and
 * change only the fields they are about. Widths rest on the estimates used where there is no
 * canvas, so the expected numbers hold only there.
 */
import { expect, test } from 'vitest'
import type { ClipText } from '../types'
import { pickCaptionEmoji, CAPTION_EMOJI } from './captionEmoji'
import { layoutCaptionWords, type CaptionLayoutRequest } from './captionLayout'
import { captionLines } from './captionLines'
import { CAPTION_LOOKS, captionLookByKey } from './captionLooks'
import { LEGACY_FONT_KEYS } from './fonts'
import { measureTextEm } from './measure'

const word = (text: string, startMs: number, endMs: number) => ({ text, startMs, endMs })
/**
 * The sample has a word that begins before the clip, a blank one, and one that ends before the
 * clip does.
 */
const layout = (more: Partial<CaptionLayoutRequest>) =>
  layoutCaptionWords({
    words: [word('Go', 900, 1500), word(' ', 1500, 1500), word('now', 1400, 1800)],
    clipStartMs: 1000,
    clipDurationMs: 1000,
    style: 'karaoke',
    highlight: '#fff',
    bold: false,
    emoji: null,
    ...more,
  })
const timesOf = (anim: ReturnType<typeof layout>) =>
  anim?.words.map(({ text, startMs, endMs }) => [text, startMs, endMs])

test('words follow each other without gaps, in time and on the line', () => {
  const anim = layout({})
  // "now" starts at 1400 − 1000 = 400 and is stretched from 800 to the clip's end at 1000.
  expect(timesOf(anim)).toEqual([
    ['Go', 0, 400],
    ['now', 400, 1000],
  ])
  const [go, now] = anim?.words ?? []
  expect(now?.xEm).toBeCloseTo((go?.wEm ?? 0) + 0.28)
  expect(anim?.lineWEm).toBeCloseTo((now?.xEm ?? 0) + (now?.wEm ?? 0))
  expect(layout({ words: [word('  ', 0, 10)] })).toBeNull()
})

test('a line wider than the frame is broken, and the shorter part stands in the middle', () => {
  const text = { fontSizePct: 10 } as ClipText
  const words = ['Seventeen', 'syllables', 'never', 'fit'].map((said, i) =>
    word(said, i * 100, i * 100 + 100),
  )
  const long = layout({ words, clipStartMs: 0 })
  if (!long) throw new Error('no caption')
  const inFrame = (width: number, height: number) => captionLines({ text }, long, { width, height })
  expect(inFrame(1920, 1080)).toMatchObject({ lineCount: 1, lineWEm: long.lineWEm })

  const tall = inFrame(1080, 1080)
  expect(tall.words.map(({ line }) => line)).toEqual([0, 0, 1, 1])
  expect(tall.lineWEm).toBeLessThan(10)
  const [first, , third, last] = tall.words
  expect(first?.xEm).toBe(0)
  // The room left over at the right of the second line must equal the indent at its left.
  const rest = tall.lineWEm - (last?.xEm ?? 0) - (last?.wEm ?? 0)
  expect(third?.xEm).toBeCloseTo(rest)
})

test('an emoji takes half of its word’s time, or stands at the end of the line', () => {
  const emoji = { char: '🚀', triggerIndex: 0 }
  expect(timesOf(layout({ style: 'pop', emoji }))).toEqual([
    ['Go', 0, 200],
    ['🚀', 200, 400],
    ['now', 400, 1000],
  ])
  const line = layout({ emoji })
  // In other styles the emoji comes with its word but stays until the clip ends, so "Go" keeps its
  // full time.
  expect(timesOf(line)?.at(-1)).toEqual(['🚀', 0, 1000])
  expect(line?.lineWEm).toBeCloseTo((layout({})?.lineWEm ?? 0) + 0.28 + 1.05)
  // Only two words are left without the blank one, so index 2 points at nothing and the caption
  // stays as it was.
  expect(layout({ emoji: { char: '🚀', triggerIndex: 2 } })).toEqual(layout({}))
})

test('without a canvas, widths are guessed by letter', () => {
  expect(measureTextEm('iW@Äa', undefined, false)).toBeCloseTo(0.32 + 0.85 + 0.85 + 0.66 + 0.52)
})

test('the first keyword brings the emoji', () => {
  const pick = (...texts: string[]) => pickCaptionEmoji(texts.map(text => ({ text })))
  expect(pick('Launch', 'day!')).toEqual({ index: 0, emoji: '🚀' })
  expect(pick('Day-one', ' ', 'FIRE!!')).toEqual({ index: 1, emoji: '🔥' })
  // A plain object would find its inherited "constructor" here; the map does not.
  expect(pick('constructor')).toBeNull()
  // The table lists 87 keywords, so a smaller map would mean that one stands under two emojis.
  expect([CAPTION_EMOJI.size, new Set(CAPTION_EMOJI.values()).size]).toEqual([87, 32])
})

test('looks keep to typefaces that every renderer knows', () => {
  for (const { fontKey } of CAPTION_LOOKS) if (fontKey) expect(LEGACY_FONT_KEYS).toContain(fontKey)
  expect(captionLookByKey('nope').key).toBe('classic')
})
