/*
 * Pins down how colours, fills, layer effects and frames are read, written and mixed over time.
 * The cases start with plain colour text and go on to clips with keyframes, where a value may be
 * missing on one side. Most expected numbers are halfway mixes, so rounding and the handling of
 * missing partners show directly.
 */
import { expect, test } from 'vitest'
import type { EditorClip, Gradient, LayerShadow } from '../types'
import { colorAlpha, colorWithAlpha, mixColor, parseColor, rgbaToCss } from './color'
import { fillAt } from './fill'
import { lerpFrame } from './frame'
import { gradientColorAt, lerpGradient } from './gradient'
import { layerEffectsAt, layerEffectsLabel } from './layerEffects'

// Short hex doubles its digits, so '#0008' has alpha 88, which is 136 of 255. Five digits fit no
// form and give opaque white, while empty text gives transparent white.
test.each([
  ['#abc', [170, 187, 204, 1]],
  ['#0008', [0, 0, 0, 136 / 255]],
  ['#12345', [255, 255, 255, 1]],
  ['rgba(10, 20, 30, 50%)', [10, 20, 30, 0.5]],
  ['rgb(10 20 30 / 0.25)', [10, 20, 30, 0.25]],
  ['rgba(1,2,3,7)', [1, 2, 3, 1]],
  ['red', [255, 255, 255, 1]],
  ['', [255, 255, 255, 0]],
])('the colour %j', (text, rgba) => {
  expect(parseColor(text)).toEqual(rgba)
})

test('colours are written as the fields expect them', () => {
  // Channels are rounded and held within 0..255, and alpha keeps three decimals.
  expect(rgbaToCss([12.4, 300, -3, 0.1234])).toBe('rgba(12,255,0,0.123)')
  expect(rgbaToCss([12.4, 15.6, 0, 1])).toBe('#0c1000')
  // Half of 255 is 127.5, which rounds to 128, or 80 in hex. Alphas outside 0..1 are clamped
  // first, and an opaque colour gets no alpha digits.
  expect([0.5, 1.5, -1].map(alpha => colorWithAlpha('#ff0000', alpha))).toEqual([
    '#FF000080',
    '#FF0000',
    '#FF000000',
  ])
  // Empty text counts as opaque here, although parseColor gives it alpha 0.
  expect(colorAlpha('')).toBe(1)
})

test('a colour without a partner fades as itself', () => {
  expect(mixColor('#000000', null, 0.5)).toBe('rgba(0,0,0,0.5)')
  expect(mixColor(null, '#000000', 0.5)).toBe('rgba(0,0,0,0.5)')
  expect(mixColor('#000000', '#ffffff', 1)).toBe('#ffffff')
})

/**
 * The stops are deliberately out of order: the mixed results below come back sorted by offset.
 */
const gradient: Gradient = {
  type: 'radial',
  angleDeg: 90,
  stops: [
    { offset: 1, color: '#0000ff' },
    { offset: 0, color: '#ff0000' },
  ],
}

test('a flat fill dissolves into a gradient stop by stop', () => {
  const clip: Pick<EditorClip, 'keyframes'> = {
    keyframes: [
      { atMs: 0, easing: 'linear', color: '#000000', gradient: null },
      { atMs: 1000, easing: 'linear', gradient },
    ],
  }
  // The flat side borrows the gradient's stops in its own black, so halfway each stop has half its
  // colour: 255 becomes 128, or 80 in hex.
  expect(fillAt(clip, 500).gradient).toEqual({
    type: 'radial',
    angleDeg: 90,
    stops: [
      { offset: 0, color: '#800000' },
      { offset: 1, color: '#000080' },
    ],
  })
  expect(fillAt(clip, 0)).toEqual({ color: '#000000', gradient: null })
})

test('mixed gradients have the stops of both, near ones as one', () => {
  const other = { ...gradient, stops: [0.3333, 0.33329].map(offset => ({ offset, color: '#00ff00' })) }
  // Both middle offsets round to 0.333 and merge into one stop.
  expect(lerpGradient(gradient, other, 0.5)?.stops.map(stop => stop.offset)).toEqual([0, 0.333, 1])
  expect(gradientColorAt({ ...gradient, stops: [] }, 0.5)).toBe('#FFFFFF')
})

test('a shadow on one side only fades; a keyframe without any hides the clip’s own', () => {
  const dropShadow: LayerShadow = { color: '#000000', opacity: 0.6, xPct: 1, yPct: 2, blurPct: 3 }
  const clip = (effects: ({ dropShadow: LayerShadow } | null)[]) =>
    ({
      shape: { effects: { dropShadow } },
      keyframes: effects.map((value, i) => ({ atMs: i * 1000, easing: 'linear', effects: value })),
    }) as EditorClip
  // Half of 0.6 is 0.3; colour, offsets and blur stay as they were.
  expect(layerEffectsAt(clip([{ dropShadow }, null]), 500)?.dropShadow).toEqual({
    ...dropShadow,
    opacity: 0.3,
  })
  expect(layerEffectsAt(clip([{ dropShadow }, null]), 1000)).toBeUndefined()
  expect(layerEffectsAt(clip([null]), 0)).toBeUndefined()
  // With no keyframes at all, the shape's own shadow counts again.
  expect(layerEffectsAt(clip([]), 0)).toEqual({ dropShadow })
  expect(
    layerEffectsLabel({ dropShadow, outerGlow: { color: '#fff', opacity: 0, sizePct: 1, spreadPct: 0 } }),
  ).toBe('Shadow')
})

test('a frame comes at the end of its segment', () => {
  const frame = { shape: 'circle', borderWidth: 4, borderColor: '#fff' } as const
  expect(lerpFrame(null, frame, 0.99)).toBeNull()
  expect(lerpFrame(null, frame, 1)).toEqual(frame)
  // The short '#fff' is widened before mixing, so white and black meet at 80.
  expect(lerpFrame(frame, { ...frame, borderWidth: 8, borderColor: '#000000' }, 0.5)).toEqual({
    shape: 'circle',
    borderWidth: 6,
    borderColor: '#808080',
  })
})
