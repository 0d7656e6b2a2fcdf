import { assignFields, sameContent } from '../store/copies'
import type { EditorClip, Keyframe } from '../types'

/** The names of keyed values that belong together, as easings go by them. */
export const PLACE_CHANNELS: ReadonlySet<string> = new Set(['position', 'size', 'zoom', 'rotation'])
export const SOUND_CHANNELS: ReadonlySet<string> = new Set(['volume', 'eq'])

/** Channels whose name is not that of their value. */
const CHANNEL_OF: Readonly<Record<string, string>> = {
  xPct: 'position',
  yPct: 'position',
  scale: 'size',
  rotateDeg: 'rotation',
  fontSizePct: 'textSize',
}

function valuesOf({
  atMs: _atMs,
  easing: _easing,
  curve: _curve,
  eases: _eases,
  hold: _hold,
  ...values
}: Keyframe) {
  return values
}

/** A keyframe with the values and easings of some of its channels. */
function keeping(keyframe: Keyframe, isKept: (channel: string) => boolean): Keyframe {
  const { atMs, easing, curve, eases = {}, hold = [] } = keyframe
  const ownEases = Object.entries(eases).filter(([name]) => isKept(name))
  const held = hold.filter(isKept)
  return {
    atMs,
    easing,
    ...(curve && { curve }),
    ...(ownEases.length > 0 && { eases: Object.fromEntries(ownEases) }),
    ...(held.length > 0 && { hold: held }),
    ...Object.fromEntries(
      Object.entries(valuesOf(keyframe)).filter(([key]) => isKept(CHANNEL_OF[key] ?? key)),
    ),
  }
}

const hasChannel = (keyframe: Keyframe, channels: ReadonlySet<string>) =>
  Object.keys(valuesOf(keyframe)).some(key => channels.has(CHANNEL_OF[key] ?? key))

/** A clip's keyframes with nothing but these channels; none when no keyframe has one of them. */
export function keyframesOf(
  { keyframes = [] }: Pick<EditorClip, 'keyframes'>,
  channels: ReadonlySet<string>,
): Keyframe[] {
  if (!keyframes.some(keyframe => hasChannel(keyframe, channels))) return []
  return keyframes.map(keyframe => keeping(keyframe, name => channels.has(name)))
}

/** Takes channels out of a clip's keyframes, which go altogether when nothing moves any more. */
export function removeChannels(clip: EditorClip, channels: ReadonlySet<string>): void {
  const { keyframes = [], transform } = clip
  if (!keyframes.some(keyframe => hasChannel(keyframe, channels))) return
  const rest = keyframes.map(keyframe => keeping(keyframe, name => !channels.has(name)))
  const animatedKeys = clip.animatedKeys?.filter(name => !channels.has(name)) ?? []
  assignFields(clip, { keyframes: rest, animatedKeys: animatedKeys.length > 0 ? animatedKeys : undefined })

  const [first] = rest
  if (!first || animatedKeys.length > 0) return
  const { xPct, yPct, scale, rotateDeg, opacity = clip.opacity, ...others } = valuesOf(first)
  const isStill = rest.every(keyframe => sameContent(valuesOf(keyframe), valuesOf(first)))
  if (!isStill || Object.keys(others).length > 0) return
  const isPlaced = xPct !== undefined && yPct !== undefined && scale !== undefined
  assignFields(clip, {
    keyframes: undefined,
    opacity,
    transform: isPlaced ? { xPct, yPct, scale, rotateDeg } : transform,
  })
}
