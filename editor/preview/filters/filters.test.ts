/*
 * Checks the margin and markup of title filters by reading what textFxFilter returns. The helper
 * builds a running effect at full level, halfway through, and each test overrides only the values
 * that it is about.
 */
import { expect, test } from 'vitest'
import { FX_EFFECTS } from '../../model/fx/effects'
import type { FxCanvasState } from '../../model/fx/states'
import { textFxFilter } from './textFxFilter'

const box = { x: 100, y: 50, w: 200, h: 40, stageW: 640, stageH: 360, stageScale: 0.5 }

function state(type: string, values: Partial<FxCanvasState>): FxCanvasState {
  const entry = FX_EFFECTS.find(({ key }) => key === type)
  if (!entry) throw new Error(type)
  const span = { id: type, type, startMs: 0, durationMs: 1000, easing: 'linear' as const, params: {} }
  return { span, entry, level: 1, progress: 0.5, clockMs: 0, strength: 1, ...values }
}

test('the filter of a title grows by what its effects need, and chains them', () => {
  const glitch = state('glitch', { strength: 0.6, level: 0.5 })
  // At a width of 200 the shove is 0.06 * 200 * 0.6 * 0.5 = 3.6 and the split 1.2 * 0.5 = 0.6, so
  // the margin is 2 * 3.6 + 0.6 + 2 = 9.8.
  expect(textFxFilter('id', [glitch], box)?.marginPx).toBeCloseTo(9.8)
  const both = textFxFilter('id', [state('dissolve', { level: 0.5 }), glitch], box)
  expect(both?.marginPx).toBeCloseTo(9.8)
  // Finds the result that dissolve ends with, which the glitch must take as its input.
  const crumbled = /operator="in" result="(\w+)"/.exec(both?.markup ?? '')?.[1]
  expect(both?.markup).toContain(`<feDisplacementMap in="${crumbled}"`)
  expect(textFxFilter('id', [], box)).toBeNull()
})

test('a tube that has flickered on stays on', () => {
  const colors = (progress: number, strength: number) =>
    textFxFilter('id', [state('neon', { progress, strength })], box)?.markup
  expect(colors(1, 1)).toContain('values="1.000 ')
  expect(colors(0.1, 1)).toContain('values="0.120 ')
  expect(colors(0.1, 0)).toContain('values="1.000 ')
})
