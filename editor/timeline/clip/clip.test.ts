import { expect, test } from 'vitest'
import type { EditorClip, SpeedCurve } from '../../model/types'
import { draggedTransitionMs } from '../gestures/useInnerDrags'
import { peaksOf } from '../media/clipWaveform'
import { aiPlaceholder, clipFlavour, clipLabel, speedLabel } from './clipFlavour'
import { fadeShape } from './fadeShapes'
import { withPointAt, withPointMoved } from './speedPoints'
import { nearestFrame, stripWidth, thumbTiles } from './thumbStrip'

test('a strip has a tile every 72 px, each with the nearest of the few frames', () => {
  const source = { inMs: 0, speed: 1 }
  const widths = thumbTiles(source, 60, 600, 0, Infinity).map(({ width }) => width)
  expect(widths).toEqual([...Array<number>(8).fill(72), 24])
  expect(thumbTiles(source, 60, 600, 150, 300).map(({ index }) => index)).toEqual([2, 3, 4])
  expect(thumbTiles(source, 60, stripWidth(100, 60), 0, 14)).toHaveLength(1)

  const fast = thumbTiles({ inMs: 5000, speed: 2, srcDurationMs: 20_000 }, 60, 600, 0, 72)[0]
  const fractions = Array.from({ length: 12 }, (_, i) => (i + 0.5) / 12)
  expect(nearestFrame(fractions, fast?.position ?? NaN)).toBe(3) // 6.2 s of 20 s
})

test('peaks are relative to the loudest, and silence stays silent', () => {
  const peaks = peaksOf(Float32Array.from({ length: 1000 }, (_, i) => (i === 3 ? -0.5 : i > 799 ? 1 : 0.25)))
  expect(peaks).toHaveLength(400)
  expect(peaks.slice(0, 3)).toEqual([0.5, 1, 0.5])
  expect(new Set(peaksOf(new Float32Array(5000)))).toEqual(new Set([0]))
})

test('a tile tells what its clip is', () => {
  const clip = (fields: Partial<EditorClip>) => fields as EditorClip
  expect(clipFlavour(clip({ sourceType: 'file', mimeType: 'image/png' }), 'video')).toBe('image')
  expect(clipFlavour(clip({ sourceType: 'ai-voice' }), 'audio')).toBe('audio')
  expect(clipLabel(clip({ sourceType: 'text' }))).toBe('Text')
  const ai = (status: 'empty' | 'generating', prompt: string) =>
    aiPlaceholder(clip({ sourceType: 'ai-video', ai: { status, prompt, mode: 'continuous' } }))?.text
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
  expect(area).toMatch(/ L 0\.0,0\.0 Z$/)
})

test('a point joins the speed line without bending it and keeps its distance when dragged', () => {
  const flat: SpeedCurve = { points: [0, 1].map(atPct => ({ atPct, speed: 2 })), smooth: true }
  const { curve, index } = withPointAt(flat, 0.5)
  expect([index, curve.points[1]]).toEqual([1, { atPct: 0.5, speed: 2 }])
  expect(withPointMoved(curve, 1, 1.4, 0).points[1]).toEqual({ atPct: 0.98, speed: 4 })
  const lowered = withPointMoved(curve, 0, 0.3, 1).points[0]
  expect([lowered?.atPct, lowered?.speed]).toEqual([0, expect.closeTo(0.25)])
})

test('a transition grows on both sides of its cut, up to the shorter clip', () => {
  const [long, short] = [{ durationMs: 5000 }, { durationMs: 900 }]
  expect(draggedTransitionMs(500, 500, long, long)).toBe(1500)
  expect(draggedTransitionMs(500, 500, long, short)).toBe(900)
  expect(draggedTransitionMs(500, -500, long, long)).toBe(200)
})
