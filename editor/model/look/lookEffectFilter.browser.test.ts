/*
 * Renders look effects in a real browser and compares pixels, because the filter primitives only
 * prove themselves once drawn. pixelsOf turns the chain into SVG elements, puts the filter into
 * the page, paints a flat colour through it on a canvas and hands back a reader for single pixels.
 * The last test checks the primitives themselves without drawing.
 */
import { afterEach, expect, test } from 'vitest'
import type { LookEffect } from '../types'
import { lookEffectFilterChain } from './lookEffectFilter'
import { LOOK_EFFECTS } from './lookEffects'

const SVG = 'http://www.w3.org/2000/svg'
const WIDTH = 200
const HEIGHT = 100

// Each drawing adds a filter with the same id, and a url reference finds the first in the page. A
// leftover one would therefore be used in place of the new one.
afterEach(() => document.body.replaceChildren())

/** Draws a flat colour through the effects and answers how to read its pixels. */
async function pixelsOf(color: string, effects: LookEffect[]) {
  const svg = document.createElementNS(SVG, 'svg')
  const filter = document.createElementNS(SVG, 'filter')
  // The region is set to exactly the picture, as SVG would otherwise add a margin around it. The
  // colour space must be sRGB, since filters calculate in linear light by default and the expected
  // numbers would not come out.
  const box = {
    id: 'look',
    x: '0',
    y: '0',
    width: '100%',
    height: '100%',
    'color-interpolation-filters': 'sRGB',
  }
  for (const [name, value] of Object.entries(box)) filter.setAttribute(name, value)
  for (const { tag, attrs, funcs } of lookEffectFilterChain(effects, WIDTH, HEIGHT)) {
    const element = document.createElementNS(SVG, tag)
    for (const [name, value] of Object.entries(attrs)) element.setAttribute(name, value)
    for (const channel of ['r', 'g', 'b'] as const) {
      if (!funcs) continue
      const func = document.createElementNS(SVG, `feFunc${channel.toUpperCase()}`)
      func.setAttribute('type', funcs.type)
      func.setAttribute('tableValues', funcs[channel].join(' '))
      element.append(func)
    }
    filter.append(element)
  }
  svg.append(filter)
  document.body.append(svg)
  // Pictures inside a filter load on their own time.
  await new Promise(done => setTimeout(done, 50))

  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  context.filter = 'url(#look)'
  context.fillStyle = color
  context.fillRect(0, 0, WIDTH, HEIGHT)
  return (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data]
}

/**
 * closeTo accepts a difference below 10^-precision / 2; with -0.7 that is about 5.01 / 2.
 */
const near = (values: number[]) => values.map(value => expect.closeTo(value, -0.7)) // within 2.5

test('a duotone maps dark and bright to its colours, and mixes by its amount', async () => {
  const duotone = (amount: number) => [{ type: 'duotone', amount }]
  expect((await pixelsOf('#000', duotone(1)))(100, 50)).toEqual(near([0x0b, 0x1e, 0x3d, 255]))
  document.body.replaceChildren()
  expect((await pixelsOf('#fff', duotone(1)))(100, 50)).toEqual(near([0xff, 0x4d, 0x6d, 255]))
  document.body.replaceChildren()
  // Halfway between white and #ff4d6d: green is (255 + 77) / 2 = 166, or a6, and blue (255 + 109)
  // / 2 = 182, or b6.
  expect((await pixelsOf('#fff', duotone(0.5)))(100, 50)).toEqual(near([0xff, 0xa6, 0xb6, 255]))
})

test('effects build on each other: split colours come together again, posterized in bands', async () => {
  // At a width of 200 the shift is round(0.012 * 200) = 2 pixels. Full posterizing leaves three
  // levels, 0, 0.5 and 1, and 128 lands on the middle one.
  const at = await pixelsOf('#808080', [
    { type: 'aberration', amount: 1 },
    { type: 'posterize', amount: 1 },
  ])
  expect(at(100, 50)).toEqual(near([128, 128, 128, 255]))
  expect(at(0, 50)).toEqual(near([0, 128, 128, 255])) // red has moved away from the left edge
})

test('every effect of the catalogue draws, at most four at once', () => {
  for (const { key, defaultAmount } of LOOK_EFFECTS) {
    expect(lookEffectFilterChain([{ type: key, amount: defaultAmount }], WIDTH, HEIGHT), key).not.toEqual([])
  }
  const blur = { type: 'blur', amount: 0.5 }
  const none = { type: 'blur', amount: 0.001 }
  // The cap counts entries before invisible ones are skipped: of these five the first four are
  // taken, and the first of them draws nothing, which leaves three results.
  expect(
    lookEffectFilterChain([none, blur, blur, blur, blur], WIDTH, HEIGHT).map(({ attrs }) => attrs.result),
  ).toEqual(['fx0', 'fx1', 'fx2'])
})
