import { fxRampState, presenceFxStates } from '../fx/states'
import { parseColor } from '../look/color'
import { channelAt, opacityAt } from '../motion/keyframes'
import { sourceTimeAt } from '../timing/speed'
import type { CompositionStore } from '../store'
import type { EditorClip, Keyframe } from '../types'

/** The moment of the source that is shown at a time on the timeline. */
export function shownAt(clip: EditorClip, atMs: number): number {
  return clip.inMs + sourceTimeAt(clip, atMs - clip.startMs)
}

/** All that can be seen and heard of a clip, at a time on the timeline. */
export function shownValues(comp: CompositionStore, clip: EditorClip, atMs: number) {
  const clipMs = atMs - clip.startMs
  const keyed = (read: (keyframe: Keyframe) => number | undefined, channel: string) =>
    channelAt(clip, read, clipMs, channel)
  const { text, effects, muted } = clip
  return {
    isOn: !comp.composition.tracks.find(({ id }) => id === clip.trackId)?.disabled,
    source: text ? null : shownAt(clip, atMs),
    place: text
      ? {
          xPct: keyed(({ xPct }) => xPct, 'position') ?? text.xPct,
          yPct: keyed(({ yPct }) => yPct, 'position') ?? text.yPct,
          fontSizePct: keyed(({ fontSizePct }) => fontSizePct, 'textSize') ?? text.fontSizePct,
        }
      : comp.transformAtPlayhead(clip, atMs),
    opacity: opacityAt(clip, clipMs),
    fill: comp.fillAtPlayhead(clip, atMs),
    glow: comp.layerEffectsAtPlayhead(clip, atMs)?.outerGlow?.opacity,
    shape: comp.shapeAtPlayhead(clip, atMs),
    frame: comp.frameAtPlayhead(clip, atMs),
    grade: comp.gradeAtPlayhead(clip, atMs),
    effects: effects?.map(({ amount }) => amount),
    ramps: fxRampState(clip, clipMs, 'text', 1000, 1000),
    presences: presenceFxStates(clip, clipMs).map(({ level, clockMs }) => [level, clockMs]),
    volume: muted ? 0 : comp.volumeAtPlayhead(clip, atMs),
    eq: (comp.eqAtPlayhead(clip, atMs)?.bands ?? []).filter(({ gainDb }) => gainDb !== 0),
  }
}

export type ShownValues = ReturnType<typeof shownValues>

/** Curves are kept with three decimals and times in whole milliseconds; pieces of a speed ramp are straight. */
function tolerance(value: number): number {
  const size = Math.abs(value)
  return size > 300 ? 15 : size > 100 ? 1 : size > 2 ? 0.5 : 0.02
}

const isColor = (value: unknown): value is string => typeof value === 'string' && /^(#|rgb)/.test(value)

/** What differs beyond the exactness in which things are kept, in words. */
export function differencesOf(value: unknown, expected: unknown, path = ''): string[] {
  const complaint = [`${path}: ${JSON.stringify(value)}, was ${JSON.stringify(expected)}`]
  if (typeof value === 'number' && typeof expected === 'number') {
    return Math.abs(value - expected) < tolerance(expected) ? [] : complaint
  }
  if (isColor(value) && isColor(expected)) {
    const apart = parseColor(value).map((part, i) => Math.abs(part - (parseColor(expected)[i] ?? NaN)))
    return Math.max(...apart) < 3 ? [] : complaint
  }
  if (value && expected && typeof value === 'object') {
    return Object.entries(expected).flatMap(([key, part]) =>
      differencesOf((value as Record<string, unknown>)[key], part, `${path}.${key}`),
    )
  }
  return value === expected ? [] : complaint
}
