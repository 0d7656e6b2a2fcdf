/*
 * Checks gradients, shapes and layer effects by drawing them on real canvases and reading single
 * pixels back. `draw` renders a shape of 60 by 40 and returns a reader whose coordinates start at
 * the shape's own corner, so the expectations do not depend on the margin. The last test needs no
 * canvas and looks at the computed margins and the filter markup directly.
 */
import { expect, test } from 'vitest'
import type { Gradient, LayerEffects, ShapeKind, ShapeStyle } from '../../model/types'
import { canvasGradient } from './canvasGradient'
import { effectsMargin, effectsSvgFilter } from './effectsFilter'
import { drawShapeCanvas } from './shapeCanvas'

type Style = Omit<ShapeStyle, 'widthPct' | 'heightPct'>
const plain: Style = { fill: '#ff0000', strokeColor: null, strokeWidthPct: 0, radiusPct: 0 }
/**
 * `closeTo` accepts a difference below 10 to the power of minus the precision, halved. With -0.7
 * that is about 2.5, which leaves room for rounding in the filters.
 */
const near = (values: number[]) => values.map(value => expect.closeTo(value, -0.7))

function reader(canvas: HTMLCanvasElement) {
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
}

function draw(kind: ShapeKind, shape: Partial<Style> = {}, effects?: LayerEffects) {
  const { canvas, margin } = drawShapeCanvas(
    document,
    { kind, shape: { ...plain, ...shape }, effects },
    60,
    40,
    1,
    'f',
  )
  const at = reader(canvas)
  // Adds the margin to both coordinates, so (0, 0) is the first pixel of the shape's box and
  // values beyond 60 by 40 reach into the margin.
  return { canvas, margin, at: (x: number, y: number) => at(margin + x, margin + y) }
}

// The points lie close to the ends of each gradient. For the conic one they sit on either side of
// twelve o'clock, where the last colour meets the first.
test.each([
  { type: 'linear', angleDeg: 0, dark: [50, 48], bright: [50, 1] },
  { type: 'linear', angleDeg: 90, dark: [1, 25], bright: [98, 25] },
  { type: 'radial', angleDeg: 0, dark: [50, 25], bright: [0, 0] },
  { type: 'conic', angleDeg: 0, dark: [52, 1], bright: [48, 1] },
] as const)('a $type gradient at $angleDeg° lies as in CSS', ({ type, angleDeg, dark, bright }) => {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 100, height: 50 })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  // The stops are listed backwards on purpose of the check: the result must follow their offsets
  // and not their order.
  const stops = [
    { offset: 1, color: '#fff' },
    { offset: 0, color: '#000' },
  ]
  const gradient: Gradient = { type, angleDeg, stops }
  context.fillStyle = canvasGradient(context, gradient, 0, 0, 100, 50)
  context.fillRect(0, 0, 100, 50)
  const at = reader(canvas)
  // The colours are greys, so the red channel alone tells dark from bright.
  expect(at(dark[0], dark[1])[0]).toBeLessThan(16)
  expect(at(bright[0], bright[1])[0]).toBeGreaterThan(239)
})

test('shapes fill their box, with corners rounded by half a side at most', () => {
  expect(draw('rect').at(0, 0)).toEqual([255, 0, 0, 255])
  const rounded = draw('rect', { radiusPct: 90 })
  // With the radius held to 20, half the shorter side, the pixel at (2, 2) is about 24.7 from the
  // corner's centre and stays clear, while the middle of the top edge is filled.
  expect([rounded.at(2, 2)[3], rounded.at(30, 0)[3]]).toEqual([0, 255])
  const triangle = draw('triangle', { radiusPct: 50 })
  expect([triangle.at(30, 36)[3], triangle.at(1, 38)[3]]).toEqual([255, 0])
  expect(draw('rect').margin).toBe(1)
})

test('a stroke follows rounded corners without spikes', () => {
  const { at } = draw('triangle', {
    fill: null,
    strokeColor: '#00ff00',
    strokeWidthPct: 2,
    radiusPct: 20,
  })
  // Beyond the rounded corners nothing of the sides is left.
  expect([at(0, 39)[3], at(59, 39)[3], at(30, 1)[3]]).toEqual([0, 0, 0])
})

test('shadows and glows lie around and inside the shape', () => {
  const effects: LayerEffects = {
    dropShadow: { color: '#0000ff', opacity: 1, xPct: 0, yPct: 10, blurPct: 0 },
    innerGlow: { color: '#ffffff', opacity: 1, sizePct: 0, spreadPct: 5 },
  }
  const { at, margin } = draw('rect', {}, effects)
  // The shadow is moved by 10 percent at one pixel each without blur, and `effectsMargin` adds 2.
  // The inner glow adds nothing.
  expect(margin).toBe(12)
  // Five pixels below the box only the shadow is seen, two pixels inside the left edge the glow
  // covers the fill, and the middle keeps its red.
  expect(at(30, 45)).toEqual(near([0, 0, 255, 255]))
  expect(at(2, 20)).toEqual(near([255, 255, 255, 255]))
  expect(at(30, 20)).toEqual(near([255, 0, 0, 255]))
})

test('inner effects need no room, and parts can be had alone', () => {
  const glow = { color: '#fff', opacity: 1, sizePct: 3, spreadPct: 0 }
  expect(effectsMargin({ innerGlow: glow }, 10)).toBe(2)
  // The reach is 0 + 3 * 3 = 9 percent, which is 90 pixels, plus 2.
  expect(effectsMargin({ outerGlow: glow }, 10)).toBe(92)
  expect(effectsMargin(undefined, 10)).toBe(0)
  // The quote in the id shows that it is escaped within the attribute. Of the two glows only the
  // outer one lies under the layer, so it is the only node merged.
  const under = effectsSvgFilter('"id', { innerGlow: glow, outerGlow: glow }, 10, 'under')
  expect(under).toContain('id="&quot;id"')
  expect(under.match(/<feMergeNode[^>]*>/g)).toEqual(['<feMergeNode in="og"/>'])
})
