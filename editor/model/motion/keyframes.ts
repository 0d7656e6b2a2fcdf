import { KEYFRAME_MIN_GAP_MS } from '../limits'
import { lerp } from '../numbers'
import type { EditorClip, Easing, Keyframe } from '../types'
import { applyEasing, sampleCustomEasing, type EasingTable } from './easing'

type Keyed = Pick<EditorClip, 'keyframes'>

export function inTimeOrder(keyframes: readonly Keyframe[] = []): Keyframe[] {
  return keyframes.toSorted((a, b) => a.atMs - b.atMs)
}

/** The keyframes around a time: progress from `a` to `b`, plain and eased by the easing of `a`. */
export interface KeyframeSegment {
  a: Keyframe
  b: Keyframe
  t: number
  raw: number
}

/**
 * The easing of a channel out of a keyframe. Of several names for one channel ("size" and "zoom") the first
 * that has an easing of its own counts.
 */
export function channelEasing(keyframe: Keyframe | undefined, channel: string | readonly string[]): Easing {
  if (!keyframe) return { easing: 'linear' }
  for (const name of typeof channel === 'string' ? [channel] : channel) {
    const own = keyframe.eases?.[name]
    if (own) return own
    if (keyframe.hold?.includes(name)) return { easing: 'hold' }
  }
  const { easing, curve } = keyframe
  return easing === 'custom' && curve ? { easing, curve } : { easing: easing ?? 'linear' }
}

export function hasOwnChannelEasing(keyframe: Keyframe, channel: string): boolean {
  return keyframe.eases?.[channel] !== undefined || (keyframe.hold?.includes(channel) ?? false)
}

export function easeChannel(keyframe: Keyframe | undefined, channel: string, t: number): number {
  const { easing, curve } = channelEasing(keyframe, channel)
  return applyEasing(easing, t, curve)
}

/** The keyframe that an edit at a clip-relative time means. */
export function keyframeNear(clip: Keyed, clipMs: number): Keyframe | undefined {
  const distance = ({ atMs }: Keyframe) => Math.abs(atMs - clipMs)
  // A cut can leave two of them nearer to each other than a person could.
  return clip.keyframes
    ?.filter(keyframe => distance(keyframe) < KEYFRAME_MIN_GAP_MS)
    .reduce<Keyframe | undefined>(
      (best, keyframe) => (best && distance(best) <= distance(keyframe) ? best : keyframe),
      undefined,
    )
}

/** The segment around a time in a list of keyframes that all key the wanted field, in time order. */
export function keyframeSegmentAt(keyframes: readonly Keyframe[], t: number): KeyframeSegment | null {
  const first = keyframes[0]
  const last = keyframes.at(-1)
  if (!first || !last) return null
  if (t <= first.atMs) return { a: first, b: first, t: 0, raw: 0 }
  if (t >= last.atMs) return { a: last, b: last, t: 0, raw: 0 }
  const next = keyframes.findIndex(keyframe => keyframe.atMs >= t)
  const a = keyframes[next - 1] ?? first
  const b = keyframes[next] ?? last
  const raw = (t - a.atMs) / Math.max(1, b.atMs - a.atMs)
  return { a, b, t: applyEasing(a.easing, raw, a.curve), raw }
}

export function fieldProgress(segment: KeyframeSegment, channel: string): number {
  return easeChannel(segment.a, channel, segment.raw)
}

/**
 * A keyed number at a clip-relative time, or undefined when no keyframe has it. Without a channel name the
 * keyframes' own easing applies.
 */
export function channelAt(
  clip: Keyed,
  read: (keyframe: Keyframe) => number | undefined,
  t: number,
  channel?: string,
): number | undefined {
  const segment = keyframeSegmentAt(clip.keyframes?.filter(keyframe => read(keyframe) !== undefined) ?? [], t)
  if (!segment) return undefined
  const from = read(segment.a) ?? 0
  if (segment.a === segment.b) return from
  return lerp(from, read(segment.b) ?? 0, channel === undefined ? segment.t : fieldProgress(segment, channel))
}

export function opacityAt(clip: Pick<EditorClip, 'keyframes' | 'opacity'>, t: number): number {
  return channelAt(clip, keyframe => keyframe.opacity, t, 'opacity') ?? clip.opacity
}

interface EaseTables {
  curve?: Easing['curve']
  table?: EasingTable
  eases?: Record<string, Easing & { table?: EasingTable }>
}

/** A keyframe's easings for renderers that can't sample curves themselves. */
export function keyframeEaseTables(keyframe: Keyframe): EaseTables {
  const withTable = ({ easing, curve }: Easing) =>
    easing === 'custom' && curve
      ? { easing, curve: { ...curve }, table: sampleCustomEasing(curve) }
      : { easing }
  const { curve, table }: EaseTables = withTable(keyframe)
  const eases: EaseTables['eases'] = {}
  for (const channel of keyframe.hold ?? []) eases[channel] = { easing: 'hold' }
  for (const [channel, easing] of Object.entries(keyframe.eases ?? {})) eases[channel] = withTable(easing)
  return { ...(curve && { curve, table }), ...(Object.keys(eases).length > 0 && { eases }) }
}
