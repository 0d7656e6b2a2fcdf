/*
 * Checks the arithmetic behind the handles with plain numbers, without a stage: the angle from
 * `rotationTowards`, the scale from `draggedScale` and the size from `draggedShapeSize`. The cases
 * lie around the limits where a result is caught, wrapped or held at a minimum.
 */
import { expect, test } from 'vitest'
import { draggedScale, draggedShapeSize } from './resizing'
import { rotationTowards } from './rotation'

/**
 * A point 100 px from the centre, with 0° straight up and angles growing clockwise, as y grows
 * downwards: 90 gives (100, 0).
 */
const towards = (degrees: number) => {
  const angle = ((degrees - 90) * Math.PI) / 180
  return [100 * Math.cos(angle), 100 * Math.sin(angle)] as const
}

// 87 is within 4° of a right angle and is caught, 85.5 is not. 182 wraps to −178, is caught at
// −180 and comes out as 180, since −180 itself is left out of the range.
test.each([
  { knobAt: 0, turned: 0 },
  { knobAt: 87, turned: 90 },
  { knobAt: 85.5, turned: 85.5 },
  { knobAt: 52, inSteps: true, turned: 45 },
  { knobAt: 200, turned: -160 },
  { knobAt: 182, turned: 180 },
  { knobAt: 268, turned: -90 },
])('a knob at $knobAt° turns the layer by $turned°', ({ knobAt, inSteps = false, turned }) => {
  expect(rotationTowards(...towards(knobAt), inSteps)).toBe(turned)
})

// A press nearer than 12 px counts as 12, so 24 / 12 = 2; a pointer nearer than 6 px counts as 6,
// so 6 / 100 = 0.06.
test.each([
  { pressedAt: 100, draggedTo: 150, scale: 1.5 },
  { pressedAt: 5, draggedTo: 24, scale: 2 },
  { pressedAt: 100, draggedTo: 0, scale: 0.06 },
])('from $pressedAt px to $draggedTo px scales by $scale', ({ pressedAt, draggedTo, scale }) => {
  const anchor = { x: 50, y: 50 }
  const at = (px: number) => ({ x: 50 + px, y: 50 })
  expect(draggedScale(1, anchor, at(pressedAt), at(draggedTo))).toBeCloseTo(scale)
})

test('a shape grows from where it is anchored, and keeps its proportion when asked', () => {
  const drag = {
    anchor: { x: 100, y: 100 },
    pointer: { x: 164, y: 136 },
    stage: { width: 640, height: 360 },
    scale: 1,
    shape: { anchor: 'left' as const },
    keep: null,
  }
  // 64 of 640 px is 10 %. Without an `anchorY` the shape grows both ways, so 36 of 360 px counts
  // twice: 20 %.
  expect(draggedShapeSize(drag)).toEqual({ widthPct: 10, heightPct: 20 })
  expect(draggedShapeSize({ ...drag, scale: 0.5 })).toEqual({ widthPct: 20, heightPct: 40 })
  expect(draggedShapeSize({ ...drag, keep: { widthPct: 30, heightPct: 15 } }).heightPct).toBe(5)
  // Left of a left anchor the reach is 0, and the minimum of 0.3 % applies.
  expect(draggedShapeSize({ ...drag, pointer: { x: 50, y: 100 } }).widthPct).toBe(0.3)
})
