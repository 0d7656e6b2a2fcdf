/*
 * Checks the round trip of title effects through text: states sampled at one moment are encoded,
 * compared with the exact stored form and parsed back, and texts that hold no effect must give
 * null.
 */
import { expect, test } from 'vitest'
import { fxCanvasStates } from '../../model/fx/states'
import { encodeStageFx, parseStageFx } from './stageFx'

test('effects of a title can be read back from the stage', () => {
  const span = { id: 'fx', type: 'dissolve', startMs: 0, durationMs: 1000, easing: 'linear' as const }
  const states = fxCanvasStates({ fx: [{ ...span, params: { strength: 0.5 } }] }, 250)
  // At 250 of 1000 ms a linear ramp gives 0.25 for level and progress; the height 1080.4 is stored
  // as 1080.
  const text = encodeStageFx(states, 1920, 1080.4)
  expect(JSON.parse(text)).toEqual({ c: [1920, 1080], s: [['dissolve', 0.25, 0.25, 250, 0.5, 1]] })
  expect(parseStageFx(text)).toMatchObject({
    compW: 1920,
    compH: 1080,
    states: [{ type: 'dissolve', level: 0.25, clockMs: 250, mode: 'ramp' }],
  })
})

test.each([undefined, '', 'x', 'null', '{"c":[1,2],"s":[]}'])('%j stands for no effects', text => {
  expect(parseStageFx(text)).toBeNull()
})
