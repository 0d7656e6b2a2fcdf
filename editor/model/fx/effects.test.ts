/*
 * Pins down how effects behave from the catalogue to the state that is drawn at a given moment.
 * The first tests hold the catalogue against the list of transitions and bring settings and spans
 * into their limits. The next ones read entrances, exits and lasting effects at chosen times, and
 * the last turn the older way of storing effects into spans.
 */
import { expect, test } from 'vitest'
import { CLIP_TRANSITIONS, XFADE_NAMES } from '../clipTransitions'
import type { EditorClip, FxSpan } from '../types'
import { effectsForLayer, fxEntry, fxParams } from './catalog'
import { FX_TRANSITIONS } from './transitionEntries'
import { legacyFxInOut, legacyPresetSpan, migrateLegacyFx } from './legacy'
import { clampFxParam, fxStrength, makeFxSpan } from './span'
import { fxCanvasStates, fxRampState, presenceFxStates } from './states'

const entryOf = (key: string) => {
  const entry = fxEntry(key)
  if (!entry) throw new Error(`No effect ${key}`)
  return entry
}

function clipWith(more: Partial<EditorClip>): EditorClip {
  const clip: Partial<EditorClip> = { durationMs: 3000, ...more }
  return clip as EditorClip
}

/**
 * The id is the type, so two spans of one type in a test share an id. With 600 ms and linear
 * easing, an entrance is at 0.5 after 300 ms.
 */
const span = (type: string, more: Partial<FxSpan> = {}): FxSpan => ({
  id: type,
  type,
  startMs: 0,
  durationMs: 600,
  easing: 'linear',
  params: {},
  ...more,
})

test('what each layer is offered', () => {
  // The main layer gets the 3 effects meant for every layer and the 17 for pictures. A new effect
  // changes these numbers.
  expect(
    (['main', 'video', 'text', 'shape', null] as const).map(layer => effectsForLayer(layer).length),
  ).toEqual([20, 22, 11, 10, 0])
})

test('every catalogue transition names one that clips and FFmpeg know', () => {
  // An entry with choices stands for one transition per choice of its first setting; one without
  // stands for a single transition.
  const named = FX_TRANSITIONS.flatMap(entry => {
    const [param] = entry.params
    const settings = param?.choices?.map(({ value }) => ({ [param.key]: value })) ?? [{}]
    return settings.map(given => entry.transitionType?.(given))
  })
  expect(named.toSorted()).toEqual(CLIP_TRANSITIONS.map(transition => transition.key).toSorted())
  // Unsorted, so the two lists must also keep the same order.
  expect(Object.keys(XFADE_NAMES)).toEqual(CLIP_TRANSITIONS.map(transition => transition.key))
})

test('settings survive a change of type only where they fit', () => {
  expect(fxParams(entryOf('slide'), { direction: 'out', from: 'diagonal', extra: 1 })).toEqual({
    direction: 'out',
    from: 'left',
  })
  // 5 lies above the range but stays, because `fxParams` looks only at the type of a value. Limits
  // are the business of `clampFxParam`.
  expect(fxParams(entryOf('snow'), { strength: 5 })).toEqual({ strength: 5 })
})

test('values are brought into their setting’s form', () => {
  const [strength, shadow] = entryOf('duotone').params
  const [direction] = entryOf('fade').params
  if (!strength || !shadow || !direction) throw new Error('settings are missing')
  // 7 is cut to the maximum and a numeric string is read as its number; what can't be read becomes
  // the default of 0.8.
  expect([7, '0.3', 'much', NaN].map(value => clampFxParam(strength, value))).toEqual([1, 0.3, 0.8, 0.8])
  expect(['#abc', '#AABBCCDD', 'red', '#123456789'].map(value => clampFxParam(shadow, value))).toEqual([
    '#abc',
    '#AABBCCDD',
    '#0b1e3d',
    '#0b1e3d',
  ])
  expect(clampFxParam(direction, 'up')).toBe('in')
  // No effect is named here whose default could apply, so an unreadable strength counts as 1.
  expect(['0.5', 'strong', 1.7, -1].map(value => fxStrength({ params: { strength: value } }))).toEqual([
    0.5, 1, 1, 0,
  ])
})

test('a new span fits into its clip', () => {
  // Snow would last 4000 ms: it is first shortened to the clip's 1000, which leaves 0 as the only
  // possible start.
  expect(makeFxSpan({ durationMs: 1000 }, 'snow', { startMs: 400 })).toMatchObject({
    startMs: 0,
    durationMs: 1000,
    easing: 'ease-in-out',
  })
  // A fade of 600 ms can't start at 900 in a clip of 1000, so it moves back to 400 and ends with
  // the clip.
  expect(
    makeFxSpan({ durationMs: 1000 }, 'fade', { startMs: 900, params: { direction: 'out' } }),
  ).toMatchObject({ startMs: 400, easing: 'ease-in' })
  expect(makeFxSpan({ durationMs: 1000 }, 'tr-slide')).toBeNull()
})

test('entrances and exits act together', () => {
  const slide = span('slide', { params: { from: 'top' } })
  const flashes = [span('flash'), span('flash', { durationMs: 1200 })]
  const clip = clipWith({
    fx: [span('fade'), span('fade'), slide, ...flashes, span('typewriter'), span('unknown')],
  })
  // At 300 ms the two fades multiply to 0.25, but of the flashes the stronger counts: the longer
  // one still has 0.75 to go. The title has half of its way left, a quarter of 800, hence -100.
  // The unknown type changes nothing.
  expect(fxRampState(clip, 300, 'text', 1000, 800)).toEqual({
    alpha: 0.25,
    dx: 0,
    dy: -100,
    scale: 1,
    flash: 0.75 ** 1.6,
    typing: 0.5,
  })
  // Footage travels 0.6 of the frame instead of a quarter: half of 480 is left.
  expect(fxRampState(clip, 300, 'video', 1000, 800).dy).toBe(-240)
})

test('lasting effects show only within their span, pixel exits also after it', () => {
  const fx = [
    span('dissolve', { params: { direction: 'out' } }),
    span('shine'),
    span('snow', { params: { strength: 0.5 } }),
  ]
  const clip = clipWith({ fx })
  expect(fxCanvasStates(clip, 300).map(state => [state.span.type, state.level])).toEqual([
    ['dissolve', 0.5],
    ['shine', 1],
  ])
  // After its end the dissolve is still reported, at level 0, as otherwise the title would come
  // back. The shine is over and drops out.
  expect(fxCanvasStates(clip, 900).map(state => [state.span.type, state.level, state.progress])).toEqual([
    ['dissolve', 0, 1],
  ])
  expect(presenceFxStates(clip, 300).map(state => [state.span.type, state.level])).toEqual([
    ['shine', 1],
    ['snow', 0.5],
  ])
  expect(presenceFxStates(clip, 0)).toEqual([])
})

// A float at the end keeps the direction `in`, since that is the one which drifts upwards; the
// catalogue's exit sinks.
test.each([
  {
    legacy: 'slide-up',
    edge: 'out',
    as: { type: 'slide', startMs: 2500, easing: 'ease-in', params: { from: 'top', direction: 'out' } },
  },
  { legacy: 'float-up', edge: 'out', as: { type: 'float', startMs: 2500, params: { direction: 'in' } } },
  { legacy: 'typewriter', edge: 'in', as: { type: 'typewriter', startMs: 0, params: { direction: 'in' } } },
] as const)('the old $legacy at the $edge edge', ({ legacy, edge, as }) => {
  expect(legacyPresetSpan({ durationMs: 3000 }, { type: legacy, durationMs: 500 }, edge)).toMatchObject(as)
})

test('an old project’s effects become spans, and edges keep their old names', () => {
  const clip = clipWith({
    durationMs: 10_000,
    fxIn: { type: 'slide-down', durationMs: 500 },
    fxOut: { type: 'slide-up', durationMs: 500 },
    effects: [
      { type: 'dissolve', amount: 0.7 },
      { type: 'grain', amount: 0.4 },
      { type: 'rain', amount: 0.3 },
    ],
    fx: [span('tr-fade'), span('gone')],
  })
  expect(migrateLegacyFx(clip)).toBe(true)
  expect(clip).not.toHaveProperty('fxIn')
  expect(clip.effects).toEqual([{ type: 'grain', amount: 0.4 }])
  // The leftover transition and the unknown type are gone from the spans. Rain covers the whole
  // clip, while the dissolve takes the last 1600 ms. Grain is not among them: it stays in
  // `effects`.
  expect(clip.fx?.map(({ type, startMs, durationMs }) => [type, startMs, durationMs])).toEqual([
    ['slide', 0, 500],
    ['rain', 0, 10_000],
    ['dissolve', 8400, 1600],
    ['slide', 9500, 500],
  ])
  // A second run finds nothing left to change and says so.
  expect(migrateLegacyFx(clip)).toBe(false)
  expect(legacyFxInOut(clip)).toEqual({
    fxIn: { type: 'slide-down', durationMs: 500 },
    fxOut: { type: 'slide-up', durationMs: 500 },
  })
})
