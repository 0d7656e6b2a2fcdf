/*
 * Checks where layers end up: limits on a transform, blending between keyframes, snapping to
 * guides and the keyframes that motion presets generate. Most expectations are exact results of
 * the geometry, in percent of the canvas. The last test instead holds a rule over whole presets,
 * that a main picture may move off centre only as far as its extra scale allows.
 */
import { expect, test } from 'vitest'
import type { Keyframe } from '../types'
import { motionPresetKeyframes } from './cameraMotions'
import { snapToGuides } from './snapGuides'
import { clampTransform, transformAt } from './transform'

test.each([
  { isMain: true, given: [65, 50, 1.2, 20], kept: [60, 50, 1.2, 0] }, // still covers the canvas
  { isMain: true, given: [65, 10, 0.8, 0], kept: [50, 50, 1, 0] },
  { isMain: false, given: [-40, 140, 0.01, 20], kept: [-30, 130, 0.05, 20] },
])('a transform keeps its limits: $given', ({ isMain, given, kept }) => {
  const toTransform = ([xPct = 0, yPct = 0, scale = 0, rotateDeg = 0]: number[]) => ({
    xPct,
    yPct,
    scale,
    rotateDeg,
  })
  // Scale 1.2 leaves a reach of (1.2 - 1) * 50 = 10, so x stops at 60; scale 0.8 is raised to 1,
  // which leaves no reach at all.
  expect(clampTransform(toTransform(given), isMain)).toEqual(toTransform(kept))
})

test('keyframes alone place a layer, each channel with its own easing', () => {
  const keyframes: Keyframe[] = [
    {
      atMs: 0,
      xPct: 0,
      yPct: 0,
      scale: 1,
      rotateDeg: 350,
      easing: 'linear',
      eases: { zoom: { easing: 'ease-in' } },
    },
    { atMs: 1000, xPct: 100, yPct: 50, scale: 2, rotateDeg: 10, easing: 'linear' },
  ]
  const clip = { keyframes, transform: { xPct: 9, yPct: 9, scale: 9 } }
  // Zoom eases in to 0.25, hence 1.25, while the rest runs linearly; 350 to 10 passes through 180,
  // since degrees don't wrap.
  expect(transformAt(clip, 500, true)).toEqual({ xPct: 50, yPct: 25, scale: 1.25, rotateDeg: 180 })
  expect(transformAt(clip, 500, false).scale).toBe(1.5)
  expect(transformAt(clip, 5000, false).xPct).toBe(100)
  expect(transformAt({}, 0, false)).toEqual({ xPct: 50, yPct: 50, scale: 0.4 })
})

test('of two guides equally near, the centre wins', () => {
  const guides = [
    { pct: 44, kind: 'item' as const },
    { pct: 50, kind: 'centre' as const },
  ]
  // The left edge at 44.5 and the middle at 49.5 are both 0.5 from a guide. After the move the
  // edge is at 45, so guide 44 is not reported.
  expect(snapToGuides(49.5, 10, guides, 1.2)).toEqual({
    pct: 50,
    guides: [{ axis: 'x', pct: 50, kind: 'centre' }],
  })
  expect(snapToGuides(47, 10, guides, 1.2)).toEqual({ pct: 47, guides: [] })
})

test('camera motions write the same keyframes every time', () => {
  const base = { xPct: 50, yPct: 50, scale: 1 }
  const [first, second] = motionPresetKeyframes('handheld', 1100, base, true)
  expect(first).toMatchObject({ atMs: 0, xPct: 50.186, yPct: 49.7438, easing: 'linear' })
  expect(first?.scale).toBeCloseTo(1.0361936, 9)
  expect(second).toMatchObject({ atMs: 100, xPct: 49.478 })
  expect(motionPresetKeyframes('shake', 1100, base, true)[0]?.scale).toBeCloseTo(1.0760472, 9)
  expect(motionPresetKeyframes('sway', 300, base, true).at(-1)?.atMs).toBe(400)
  // Plain objects inherit this name, so a bare lookup by key would find something that is no
  // preset.
  expect(motionPresetKeyframes('constructor', 1100, base, true)).toEqual([])
})

test('a punch-in is done after at most 900 ms and scales an overlay from its own size', () => {
  const punch = (lengthMs: number) =>
    motionPresetKeyframes('punch-in', lengthMs, { xPct: 1, yPct: 2, scale: 0.4 }, false)
  expect(punch(3000).map(keyframe => keyframe.atMs)).toEqual([0, 750, 3000])
  expect(punch(5000).map(keyframe => keyframe.atMs)).toEqual([0, 900, 5000])
  expect(punch(3000)[1]?.scale).toBeCloseTo(0.456)
})

test.each(['handheld', 'shake', 'pulse', 'punch-in', 'ken-burns', 'sway'])(
  'a main picture with the motion "%s" never leaves a strip of the canvas bare',
  key => {
    const motion = motionPresetKeyframes(key, 4000, { xPct: 50, yPct: 50, scale: 1 }, true)
    // Without this an empty list would pass, as the loop below would check nothing.
    expect(motion.length).toBeGreaterThan(1)
    for (const { xPct = 50, yPct = 50, scale = 1 } of motion) {
      // Same reach as in coveringFrame, with a hair added for rounding; a scale below 1 makes it
      // negative and fails.
      const spare = (scale - 1) * 50 + 1e-9
      expect(Math.abs(xPct - 50)).toBeLessThanOrEqual(spare)
      expect(Math.abs(yPct - 50)).toBeLessThanOrEqual(spare)
    }
  },
)
