/*
 * Compares whole caption files, character by character, in each format, and checks the time stamps
 * and language names on their own.
 */
import { expect, test } from 'vitest'
import { captionTimestamp, writeCaptions } from './captionFiles'
import { captionLanguageLabel } from './captionLanguages'

/**
 * The last end is 3_600_000 + 120_000 + 3_000 + 4 ms, so that hours, minutes, seconds and
 * milliseconds all differ.
 */
const segments = [
  { startMs: 0, endMs: 1500, text: ' Hello ' },
  { startMs: 1500, endMs: 3_723_004, text: 'World' },
]

test.each([
  {
    format: 'srt',
    file: '1\n00:00:00,000 --> 00:00:01,500\nHello\n\n2\n00:00:01,500 --> 01:02:03,004\nWorld\n',
  },
  {
    format: 'vtt',
    file: 'WEBVTT\n\n00:00:00.000 --> 00:00:01.500\nHello\n\n00:00:01.500 --> 01:02:03.004\nWorld\n',
  },
  { format: 'sbv', file: '0:00:00.000,0:00:01.500\nHello\n\n0:00:01.500,1:02:03.004\nWorld\n' },
  { format: 'txt', file: 'Hello\nWorld\n' },
])('captions as $format', ({ format, file }) => expect(writeCaptions(format, segments)).toBe(file))

test('an empty line inside a caption does not end it', () => {
  // In SRT the empty lines are closed up, since a player would take them for the end; the
  // transcript has no such rule.
  const [srt, txt] = ['srt', 'txt'].map(format =>
    writeCaptions(format, [{ startMs: 0, endMs: 1500, text: 'one\n \n\ntwo\nthree' }]),
  )
  expect(srt).toBe('1\n00:00:00,000 --> 00:00:01,500\none\ntwo\nthree\n')
  expect(txt).toBe('one\n \n\ntwo\nthree\n')
})

test('an unknown format is SRT, and no captions are still a file', () => {
  expect(writeCaptions('ass', segments)).toBe(writeCaptions('srt', segments))
  // Two line breaks follow the header and one ends the file, with no blocks between.
  expect(writeCaptions('vtt', [])).toBe('WEBVTT\n\n\n')
  expect(writeCaptions('txt', [])).toBe('\n')
})

// A negative time becomes zero, a fraction is cut and not rounded up to a full minute, and hours
// may outgrow two digits.
test.each([
  [-200, '00:00:00,000'],
  [59_999.999, '00:00:59,999'],
  [360_000_000, '100:00:00,000'],
])('%d ms is written %s', (ms, stamp) => expect(captionTimestamp(ms, ',')).toBe(stamp))

test('languages are named for people', () => {
  expect(['original', 'en', 'zh', 'EN'].map(captionLanguageLabel)).toEqual([
    'Original',
    'English',
    'Chinese (Simplified)',
    'EN',
  ])
})
