/*
 * Checks the functions of exportSettings against literal cases: frame sizes, ranges and their
 * texts, the settings merged from choices and canvas, and the differences from a source. The tests
 * share no state, so each can run alone.
 */
import { expect, test } from 'vitest'
import {
  chosenRange,
  DEFAULT_EXPORT_SETTINGS,
  deviationFrom,
  exportOutputSize,
  fittedRange,
  isPartial,
  lengthText,
  settingsFor,
  shownFrameSize,
  sizeText,
} from './exportSettings'

// The fourth column is given only where the rendered frame differs from the shown one. For 21:9 at
// 720p the preset's ratio gives about 1706.67, made even as 1706, while the rendered 7 / 3 gives
// exactly 1680.
test.each([
  ['16:9', '480p', '854×480'],
  ['16:9', '1080p', '1920×1080'],
  ['9:16', '480p', '480×854'],
  ['4:5', '1080p', '1080×1350'],
  ['21:9', '720p', '1706×720', '1680×720'],
  ['21:9', '1080p', '2560×1080', '2520×1080'],
  ['5:3', 'huge', '1920×1080'], // of a record that something else wrote
])('%s at %s is %s', (aspectKey, resolution, shown, rendered = shown) => {
  expect(sizeText(shownFrameSize(aspectKey, resolution))).toBe(shown)
  expect(sizeText(exportOutputSize({ aspectKey, resolution }))).toBe(rendered)
})

// An end of 0 stands for the end of the video, so 5000 to 0 of 12 000 ms is 7 s. Seconds are
// rounded before the minutes are split off: 119 600 ms becomes 120 s and reads "2m 0s", not "1m
// 60s".
test.each([
  { range: [0, 0], durationMs: 12_340, text: '12.3s' },
  { range: [0, 0], durationMs: 119_600, text: '2m 0s' },
  { range: [0, 12_000], durationMs: 12_000, text: '12s' },
  { range: [5000, 0], durationMs: 12_000, text: '7s selected' },
  { range: [5000, 80_400], durationMs: 100_000, text: '1m 15s selected' },
  { range: [0, 8000], durationMs: 0, text: '0s' },
])(
  '$range of $durationMs ms reads $text',
  ({ range: [rangeStartMs = 0, rangeEndMs = 0], durationMs, text }) => {
    expect(lengthText({ rangeStartMs, rangeEndMs }, durationMs)).toBe(text)
  },
)

test('a range over the whole video is kept as no range', () => {
  const all = chosenRange({ fromMs: 0, toMs: 12_000 }, 12_000)
  expect(all).toEqual({ rangeStartMs: 0, rangeEndMs: 0 })
  expect(isPartial(all, 20_000)).toBe(false) // also when the video grows
  expect(chosenRange({ fromMs: 0, toMs: 11_900 }, 12_000)).toEqual({ rangeStartMs: 0, rangeEndMs: 11_900 })
})

// The end is cut to the video's length first, then the rest is measured: 4000 to 9000 in 4100 ms
// leaves 100 ms, less than MIN_SPAN_MS, and falls back to zeros, the whole video. An open end
// comes back as the length itself.
test.each([
  { range: [4000, 9000], durationMs: 6000, fitted: [4000, 6000] },
  { range: [4000, 9000], durationMs: 4000, fitted: [0, 0] },
  { range: [4000, 9000], durationMs: 4100, fitted: [0, 0] }, // three frames are no video
  { range: [0, 700], durationMs: 600, fitted: [0, 0] },
  { range: [3000, 0], durationMs: 6000, fitted: [3000, 6000] },
])('$range fits a video of $durationMs ms as $fitted', ({ range, durationMs, fitted }) => {
  const [rangeStartMs = 0, rangeEndMs = 0] = range
  const { rangeStartMs: fromMs, rangeEndMs: toMs } = fittedRange({ rangeStartMs, rangeEndMs }, durationMs)
  expect([fromMs, toMs]).toEqual(fitted)
})

test('only choices are remembered; everything else follows the canvas', () => {
  const wide = { width: 1920, height: 1080, fps: 30 }
  const tall = { width: 720, height: 1280, fps: 60 }
  expect(settingsFor({}, wide)).toEqual(DEFAULT_EXPORT_SETTINGS)
  expect(settingsFor({}, tall)).toMatchObject({ aspectKey: '9:16', resolution: '720p', fps: 60 })
  // A null counts as not chosen, so the shape still follows the canvas, while a field that the
  // settings don't know is passed through.
  const chosen = { fps: 24, aspectKey: null, tint: 'x' }
  expect(settingsFor(chosen, tall)).toMatchObject({ aspectKey: '9:16', fps: 24, tint: 'x' })
})

test('changes from the source video are named', () => {
  // Rates are compared rounded, so 29.97 equals the default 30, yet the text names the exact rate.
  const source = { width: 1280, height: 720, fps: 29.97 }
  const same = { ...DEFAULT_EXPORT_SETTINGS, resolution: '720p' }
  expect(deviationFrom(source, same)).toEqual({ was: {}, note: null })
  const { was, note } = deviationFrom(source, { ...same, aspectKey: '1:1', fps: 60 })
  expect(was).toEqual({ aspectKey: '16:9', fps: '29.97 fps' })
  expect(note?.changed).toBe("You've changed the shape, the frame rate — they will be re-encoded.")
})
