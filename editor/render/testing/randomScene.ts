/*
 * Fills one three-second scene of a reel with clips whose timing, place and looks are all drawn
 * from a single seeded generator. The helpers share that generator, so the order of their calls is
 * part of the result: one more draw anywhere changes everything after it for the same seed. Main
 * footage runs from start to end, and up to two video layers, perhaps a shape and perhaps a text
 * join it. The ends of the footage clips gather in a shared set, from which the times to compare
 * are worked out afterwards.
 */
import { CLIP_TRANSITIONS } from '../../model/clipTransitions'
import { FX_EFFECTS } from '../../model/fx/effects'
import { seededRandom } from '../../model/fx/random'
import { GRADE_DEFAULTS, GRADE_PARAMS } from '../../model/look/grade'
import { LOOK_EFFECTS } from '../../model/look/lookEffects'
import { SHAPE_PRESETS } from '../../model/shapes'
import { SPEED_RAMPS } from '../../model/timing/speedRamps'
import type { ClipTransform, EditorClip, Keyframe } from '../../model/types'
import { fx, type Film, type Reel, type Values } from './reel'

const SECONDS = 3
/** Cuts fall on frames, where stage and film agree on what comes first. */
const FRAME_MS = 1000 / 15
/**
 * Three times FRAME_MS. Starts and lengths are multiples of it, and so is the scene, which keeps
 * cuts on frames.
 */
const GRID_MS = 200
/**
 * The earliest are kept, so a scene with many cuts is not compared towards its end.
 */
const MOST_MOMENTS = 8
const FADE_MS = 600
const EFFECT_MS = 2500
const CURVES = ['linear', 'logistic'] as const
/** This looks for plain faults. A clip at another speed may be a frame of its footage aside. */
const MOST_APART = 0.35

const FILMS: readonly Film[] = ['bars', 'gradient', 'tall']
const EASINGS = ['linear', 'ease-in', 'ease-out', 'ease-in-out'] as const
/** Noise is never the same, and little is to be seen of what flickers or jumps. */
const isComparable = (key: string) => !['grain', 'zoom-in', 'glitch', 'slide', 'neon'].includes(key)

/** A few seconds of film in which clips have anything that an editor can give them, all told by a seed. */
export function randomScene(reel: Reel, seed: number): void {
  const random = seededRandom(seed)
  const between = (least: number, most: number) => least + (most - least) * random()
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T
  // Takes one number even if nothing is given; the draws inside `values` happen only when it is
  // called. The empty object spreads to nothing and leaves earlier values alone.
  const sometimes = <T extends object>(part: number, values: () => T): T | Record<never, never> =>
    random() < part ? values() : {}

  const cuts = new Set<number>()
  /** The lengths of clips that follow each other from a time on. */
  const lengths = (fromMs: number, count: number) => {
    const spans: { startMs: number; durationMs: number }[] = []
    let startMs = fromMs
    for (let i = 0; i < count && startMs < 1000 * SECONDS; i++) {
      const most = 1000 * SECONDS - startMs
      const wanted = GRID_MS * Math.round(between(3, 8))
      // No clip gets shorter than 600 ms, and the last one ends exactly with the scene. With 1600
      // ms left and 1200 wanted, only 400 would remain, so the clip takes all 1600.
      const isLast = i === count - 1 || most - wanted < 3 * GRID_MS
      const durationMs = isLast ? most : wanted
      spans.push({ startMs, durationMs })
      startMs += durationMs
      // The scene's end is noted too: 3000 is filtered out later, but the frame before it, at
      // 2933, is looked at.
      cuts.add(startMs)
    }
    return spans
  }

  const place = (isMain: boolean): ClipTransform => {
    const scale = isMain ? between(1, 1.6) : between(0.25, 0.7)
    // Lets a picture that fills the frame at scale 1 still cover it: at 1.6 the centre may lie
    // between 20 and 80, and half the width is 80.
    const reach = isMain ? 50 * (scale - 1) : 30
    const along = () => 50 + between(-reach, reach)
    return { xPct: along(), yPct: along(), scale, ...(!isMain && { rotateDeg: between(-30, 30) }) }
  }
  const keyframes = (durationMs: number, isMain: boolean): Keyframe[] => {
    const first = place(isMain)
    const last = { ...first, xPct: first.xPct + between(-4, 4), scale: first.scale * between(1, 1.2) }
    return [
      { atMs: 0, easing: pick(EASINGS), ...first, opacity: between(0.3, 1) },
      { atMs: durationMs, easing: 'linear', ...last, opacity: between(0.3, 1) },
    ]
  }
  const fades = (): Values => ({
    fadeInMs: FADE_MS,
    fadeInCurve: pick(CURVES),
    fadeOutMs: FADE_MS,
    fadeOutCurve: pick(CURVES),
  })
  const effectsFor = (layer: 'main' | 'video' | 'text' | 'shape'): Values => {
    const fitting = FX_EFFECTS.filter(({ key, layers }) => layers.includes(layer) && isComparable(key))
    return { fx: [fx(pick(fitting).key, {}, EFFECT_MS)] }
  }
  const speeds: readonly (() => Partial<EditorClip>)[] = [
    () => ({ speed: pick([0.5, 1.5, 2]) }),
    () => ({ speedCurve: pick(SPEED_RAMPS).curve }),
    () => ({ reversed: true }),
  ]
  const footage = (durationMs: number, isMain: boolean): Values => ({
    ...sometimes(0.4, () => ({ transform: place(isMain) })),
    ...sometimes(0.3, () => ({ keyframes: keyframes(durationMs, isMain) })),
    ...sometimes(0.3, () => ({ color: { ...GRADE_DEFAULTS, [pick(GRADE_PARAMS)]: between(-0.7, 0.7) } })),
    ...sometimes(0.2, () => {
      const { key } = pick(LOOK_EFFECTS.filter(({ key }) => isComparable(key)))
      return { effects: [{ type: key, amount: between(0.2, 0.8) }] }
    }),
    ...sometimes(0.2, () => effectsFor(isMain ? 'main' : 'video')),
    ...sometimes(0.3, () => pick(speeds)()),
    ...sometimes(0.2, () => ({ opacity: between(0.3, 0.9) })),
    ...sometimes(0.2, fades),
    ...sometimes(0.5, () => {
      const { key } = pick(CLIP_TRANSITIONS.filter(({ key }) => isComparable(key)))
      // 400 ms, which is less than the shortest clip.
      return { transitionAfter: { type: key, durationMs: 2 * GRID_MS } }
    }),
  })
  /** The next scene begins with a cut. */
  const atEnd = ({ startMs, durationMs }: { startMs: number; durationMs: number }): Values =>
    startMs + durationMs >= 1000 * SECONDS ? { transitionAfter: null } : {}
  const frame = (): Values => ({
    frame: {
      shape: pick(['rect', 'rounded', 'circle']),
      borderWidth: pick([0, 6, 12]),
      borderColor: '#ffcc00',
      ...sometimes(0.5, () => ({
        effects: { dropShadow: { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 } },
      })),
    },
  })

  const fill = () => {
    // The order of the spreads matters: the null of `atEnd` must replace a transition that was
    // drawn.
    for (const span of lengths(0, 4))
      reel.main({ ...footage(span.durationMs, true), ...span, ...atEnd(span) }, pick(FILMS))
    // Both layers are requested before the slice, even if none is used. Each is passed on by id,
    // since `above` would otherwise take another layer for every clip.
    for (const layer of [reel.layer('video'), reel.layer('video')].slice(0, pick([0, 1, 2]))) {
      for (const span of lengths(GRID_MS * Math.floor(between(0, 5)), 2)) {
        const looks = { ...footage(span.durationMs, false), ...sometimes(0.4, frame) }
        reel.above({ transform: place(false), ...looks, ...span, ...atEnd(span) }, pick(FILMS), layer)
      }
    }
    const durationMs = 1000 * SECONDS
    // The length is given because the reel would show a text or shape for one second only.
    const seen = (layer: 'text' | 'shape'): Values => ({
      durationMs,
      ...sometimes(0.4, () => ({ opacity: between(0.3, 0.9) })),
      ...sometimes(0.4, fades),
      ...sometimes(0.4, () => effectsFor(layer)),
    })
    if (random() < 0.5) reel.shape(pick(SHAPE_PRESETS).key, { transform: place(false), ...seen('shape') })
    if (random() < 0.5) {
      const text = { xPct: between(30, 70), yPct: between(20, 80), fontSizePct: between(8, 16) }
      reel.text('Any words', { ...text, italic: random() < 0.3, bold: random() < 0.5 }, seen('text'))
    }
  }
  /** Both sides of each cut. */
  const moments = () =>
    [...cuts]
      .flatMap(cutMs => [cutMs - FRAME_MS, cutMs])
      .filter(ms => ms < 1000 * SECONDS)
      .sort((a, b) => a - b)
      .slice(0, MOST_MOMENTS)
      .map(Math.floor)
  // `moments` goes in as a function because `cuts` is empty until the reel has called `fill`.
  reel.scene(`seed ${seed}`, fill, moments, SECONDS, MOST_APART)
}
