/*
 * Pins down the arithmetic behind what a clip's tile draws and says: thumbnails, waveform, labels,
 * fades, speed points and transitions. Each test feeds small plain data straight to the functions,
 * so none depends on another. Several chain two steps as the tile needs them, such as tile
 * positions into nearest frames, samples into peaks and bars, or a cut ramp into the points that
 * shape it.
 */
import { expect, test } from 'vitest'
import { times } from '../../model/numbers'
import { rampOfPart } from '../../model/timing/rampParts'
import { matchSpeedPreset, speedAt } from '../../model/timing/speed'
import { SPEED_RAMPS } from '../../model/timing/speedRamps'
import type { EditorClip, SpeedCurve } from '../../model/types'
import { draggedTransitionMs } from '../gestures/useInnerDrags'
import { peaksOf } from '../media/clipWaveform'
import { aiPlaceholder, clipFlavour, clipLabel, speedLabel } from './clipFlavour'
import { fadeShape } from './fadeShapes'
import { withOwnPoints, withPointAt, withPointMoved } from './speedPoints'
import { waveformBars } from './waveformBars'
import { nearestFrame, stripWidth, thumbTiles, type ShownSource } from './thumbStrip'

test('a strip has a tile every 72 px, each with the nearest of the few frames', () => {
  const source = { inMs: 0, durationMs: 10_000, speed: 1 }
  const widths = thumbTiles(source, 60, 600, 0, Infinity).map(({ width }) => width)
  // 600 px hold eight whole tiles, and 600 − 576 leaves 24 px for the ninth.
  expect(widths).toEqual([...Array<number>(8).fill(72), 24])
  // Pixels 150 to 300 touch tiles 2 to 4, as the start is rounded down and the end up to whole
  // tiles.
  expect(thumbTiles(source, 60, 600, 150, 300).map(({ index }) => index)).toEqual([2, 3, 4])
  expect(thumbTiles(source, 60, stripWidth(100, 60), 0, 14)).toHaveLength(1)

  const fractions = Array.from({ length: 12 }, (_, i) => (i + 0.5) / 12)
  const firstFrame = (how: Partial<ShownSource>) => {
    const clip = { inMs: 5000, durationMs: 6000, speed: 2, srcDurationMs: 20_000, ...how }
    return nearestFrame(fractions, thumbTiles(clip, 60, 360, 0, 72)[0]?.position ?? NaN)
  }
  // The first tile's middle is 36 px, or 0.6 s, into the clip. At double speed that is 1.2 s of
  // source after 5 s, so 6.2 / 20 = 0.31, nearest to frame 3 at 0.29.
  expect(firstFrame({})).toBe(3) // 6.2 s of 20 s
  // The clip uses 12 s of source, from 5 to 17 s. Reversed, it starts at 17 s, and 1.2 s back from
  // there is 15.8 s.
  expect(firstFrame({ reversed: true })).toBe(9) // 15.8 s
})

test('a bar shows the loudest moment under it: a click every second is seen at any zoom', () => {
  // A minute and a half; the clip shows its middle part.
  const clicks = Float32Array.from({ length: 90_000 }, (_, i) => (i % 1000 === 500 ? -1 : 0))
  const peaks = peaksOf(clicks, 9000)
  const source = { inMs: 30_000, durationMs: 30_000, speed: 1, srcDurationMs: 90_000 }
  const loud = (pxPerSec: number, how = {}) =>
    waveformBars(peaks, { ...source, ...how }, { from: 0, to: 30 * pxPerSec, width: 30 * pxPerSec })
      .filter(({ peak }) => peak === 1)
      .map(({ middle }) => middle / pxPerSec)
  for (const pxPerSec of [8, 60, 200]) {
    // Neighbouring bars can share a peak at a high zoom, so one click may light two of them; the
    // set counts each second once and keeps their order.
    const seconds = [...new Set(loud(pxPerSec).map(Math.floor))]
    expect(seconds, `${pxPerSec} px a second`).toEqual(Array.from({ length: 30 }, (_, i) => i))
  }
  // A bar spans 50 ms here, and each click falls exactly on the edge between two bars. It must
  // count for one of them only, which the small tolerance in waveformBars ensures.
  expect(loud(60)).toHaveLength(30)
  expect(loud(60, { inMs: 30_300 })[0]).toBeCloseTo(0.2, 1)
  // The clip now ends at 60.3 s of the source and plays back from there, so it meets the click at
  // 59.5 s first, after 0.8 s.
  expect(loud(60, { inMs: 30_300, reversed: true })[0]).toBeCloseTo(0.8, 1)
})

test('a tile tells what its clip is', () => {
  const clip = (fields: Partial<EditorClip>) => fields as EditorClip
  expect(clipFlavour(clip({ sourceType: 'file', mimeType: 'image/png' }), 'video')).toBe('image')
  expect(clipFlavour(clip({ sourceType: 'ai-voice' }), 'audio')).toBe('audio')
  expect(clipLabel(clip({ sourceType: 'text' }))).toBe('Text')
  const ai = (status: 'empty' | 'generating', prompt: string) =>
    aiPlaceholder(clip({ sourceType: 'ai-video', ai: { status, prompt, mode: 'continuous' } }))?.text
  // A running generation wins over the prompt, and without either the block just names its kind.
  expect([ai('empty', ''), ai('empty', 'a lake'), ai('generating', 'a lake')]).toEqual([
    'AI video',
    'Ready to generate',
    'Generating…',
  ])
  expect([1, 0.5, 4 - 1e-9].map(speedLabel)).toEqual(['1×', '0.50×', '4×'])
})

test('a fade rises from the bottom corner and darkens what is above it', () => {
  const { line, area } = fadeShape('in', 200, 40, 50, 'linear')
  expect(line).toMatch(/^M 0\.0,40\.0 L .* L 50\.0,0\.0$/)
  // The area closes through the top corner, so it is the part above the line that is darkened.
  expect(area).toMatch(/ L 0\.0,0\.0 Z$/)
})

test('a point joins the speed line without bending it and keeps its distance when dragged', () => {
  const flat: SpeedCurve = { points: [0, 1].map(atPct => ({ atPct, speed: 2 })), smooth: true }
  const { curve, index } = withPointAt(flat, 0.5)
  // The new point is appended last but comes back at index 1: the index is looked up by distance
  // once the curve is normalized.
  expect([index, curve.points[1]]).toEqual([1, { atPct: 0.5, speed: 2 }])
  // Both axes are clamped: x stops 0.02 short of the end point, and y at the top is the highest
  // speed.
  expect(withPointMoved(curve, 1, 1.4, 0).points[1]).toEqual({ atPct: 0.98, speed: 4 })
  const lowered = withPointMoved(curve, 0, 0.3, 1).points[0]
  // An end point ignores x, so only its speed changes.
  expect([lowered?.atPct, lowered?.speed]).toEqual([0, expect.closeTo(0.25)])
})

test.each([
  { cut: 'a little', key: 'hero', fromMs: 300, toMs: 10_000, points: 4 },
  { cut: 'deep into a bend', key: 'hero', fromMs: 1500, toMs: 10_000, points: 5 },
  { cut: 'at both ends', key: 'slow-down', fromMs: 2000, toMs: 8000, points: 2 },
  { cut: 'in its straight lines', key: 'stutter', fromMs: 300, toMs: 10_000, points: 5 },
])('a ramp cut $cut is shaped by few points, near its course', ({ key, fromMs, toMs, points }) => {
  const speedCurve = SPEED_RAMPS.find(ramp => ramp.key === key)?.curve ?? { points: [], smooth: false }
  const cut = rampOfPart({ speedCurve, durationMs: 10_000 }, fromMs, toMs)
  const shaped = withOwnPoints(cut)
  // For a smooth ramp these are the two ends, the ramp's own points more than 0.02 inside them,
  // and a middle point wherever a stretch would be over a tenth off in speed.
  expect(shaped.points).toHaveLength(points)
  // Fifty samples, both ends included, compare the few points with the cut they stand for.
  const apart = times(50, i => Math.abs(speedAt(shaped, i / 49) - speedAt(cut, i / 49)))
  expect(Math.max(...apart)).toBeLessThan(0.2)
  expect(matchSpeedPreset(cut)).toBe(key)
})

test('a transition grows on both sides of its cut, up to the shorter clip', () => {
  const [long, short] = [{ durationMs: 5000 }, { durationMs: 900 }]
  // Dragging one side by 500 ms adds 1000 ms, as the other side grows along.
  expect(draggedTransitionMs(500, 500, long, long)).toBe(1500)
  expect(draggedTransitionMs(500, 500, long, short)).toBe(900)
  // Shrinking by 1000 ms would go below zero, so the length stops at 200 ms.
  expect(draggedTransitionMs(500, -500, long, long)).toBe(200)
})
