/*
 * Sets values of a clip that may be moving, such as position, opacity or colour, at a time on the
 * timeline. A clip without keyframes goes to the plain clip edits; one whose keyframes are being
 * edited or recorded gets the values in the keyframe at that time; otherwise the whole animation
 * is changed. That last path writes straight into the clip, so its history step has to be recorded
 * first. Numbers are shifted by the difference between wanted and current value, while colours,
 * gradients, effects and the like are replaced.
 */
import { channelAt, keyframeNear, opacityAt } from '../motion/keyframes'
import { transformAt } from '../motion/transform'
import { clamp } from '../numbers'
import { flatEq, isFlatEq } from '../sound/eq'
import type { ClipShape, ClipText, EditorClip, Keyframe } from '../types'
import type { AnimatedValues } from './animatedValues'
import { editKey, type clipValueEdits } from './clipValues'
import { assignFields, copyOf } from './copies'
import type { keyframeEdits } from './keyframeEdits'
import { fillsFrame, type StoreState } from './state'
import { clipTime, volumeAt } from './valuesAt'

/**
 * Only these numbers can be shifted. The type follows from the list, so a new entry does not
 * compile until limitsOf and currentValues give it a value too.
 */
const MOVABLE = ['xPct', 'yPct', 'scale', 'rotateDeg', 'opacity', 'fontSizePct', 'volume'] as const
type Movable = (typeof MOVABLE)[number]

function limitsOf(isMain: boolean): Record<Movable, [min: number, max: number]> {
  return {
    xPct: [-400, 500],
    yPct: [-400, 500],
    scale: [isMain ? 1 : 0.02, 20],
    rotateDeg: [-3600, 3600],
    opacity: [0.05, 1],
    fontSizePct: [0.5, 100],
    volume: [0, 2],
  }
}

/**
 * A text clip keeps its position and size in its text, so its own keyframed channel comes first
 * there, then the still value; other clips take their position from the transform.
 */
function currentValues(clip: EditorClip, clipMs: number, isMain: boolean): Record<Movable, number> {
  const { text } = clip
  const { xPct, yPct, scale, rotateDeg = 0 } = transformAt(clip, clipMs, isMain)
  const keyed = (key: 'xPct' | 'yPct' | 'fontSizePct') => channelAt(clip, keyframe => keyframe[key], clipMs)
  return {
    xPct: text ? (keyed('xPct') ?? text.xPct) : xPct,
    yPct: text ? (keyed('yPct') ?? text.yPct) : yPct,
    scale,
    rotateDeg,
    opacity: opacityAt(clip, clipMs),
    fontSizePct: keyed('fontSizePct') ?? text?.fontSizePct ?? 4.5,
    volume: volumeAt(clip, clipMs),
  }
}

/** Gives the clip a value at a time by shifting its whole animation: every keyframe keeps its relative motion. */
export function offsetAnimation(
  clip: EditorClip,
  clipMs: number,
  values: AnimatedValues,
  isMain: boolean,
): void {
  // Read once before the loop: the shifts change the very keyframes that these values come from,
  // and each must use the same difference.
  const current = currentValues(clip, clipMs, isMain)
  const limits = limitsOf(isMain)
  const { text, transform, keyframes = [] } = clip

  for (const key of MOVABLE) {
    const wanted = values[key]
    if (wanted === undefined || !Number.isFinite(wanted)) continue
    const shift = <K extends string>(holder: Partial<Record<K, number>> | undefined, field: K) => {
      const value = holder?.[field]
      // The difference is added to each stored value: with 0.5 now and 0.7 wanted, opacities of
      // 0.2 and 0.8 become 0.4 and 1. Each result is clamped alone, so with 0.9 wanted they become
      // 0.6 and 1, closer together than before. A field that is absent stays absent.
      if (holder && value !== undefined) holder[field] = clamp(value + wanted - current[key], ...limits[key])
    }
    for (const keyframe of keyframes) shift(keyframe, key)
    if (key === 'opacity' || key === 'volume') shift(clip, key)
    else if (key === 'fontSizePct') shift(text, key)
    else if (text && (key === 'xPct' || key === 'yPct')) shift(text, key)
    else if (!text) shift(transform, key)
  }

  replaceEverywhere(clip, values, keyframes)
}

/** What can't be shifted is set in the clip and in every keyframe that carries it. */
function replaceEverywhere(clip: EditorClip, values: AnimatedValues, keyframes: Keyframe[]): void {
  const { text, shape } = clip
  const styled: ClipText | ClipShape | undefined = text ?? shape
  const { color, gradient, effects, shape: shapePatch, eq } = values
  const setKeyed = <K extends keyof Keyframe>(key: K, value: Keyframe[K]) => {
    for (const keyframe of keyframes) if (keyframe[key] !== undefined) keyframe[key] = copyOf(value)
  }
  const patchShapes = (patch: Partial<ClipShape>) => {
    if (shape) assignFields(shape, patch)
    for (const keyframe of keyframes) if (keyframe.shape) assignFields(keyframe.shape, patch)
  }

  if (color !== undefined) {
    setKeyed('color', color)
    if (text) text.color = color
    patchShapes({ fill: color })
  }
  if (gradient !== undefined) {
    setKeyed('gradient', gradient)
    if (styled) styled.gradient = copyOf(gradient)
  }
  if (effects !== undefined) {
    setKeyed('effects', effects)
    if (styled) styled.effects = copyOf(effects)
  }
  if (shapePatch) patchShapes(shapePatch)
  if (eq !== undefined) {
    // Without an equaliser the keyframes get a flat one, while the clip itself drops the field, as
    // it does for one that is flat.
    setKeyed('eq', eq ?? flatEq())
    assignFields(clip, { eq: eq && !isFlatEq(eq) ? eq : undefined })
  }
}

/** The fields of a patch that are there. */
function given<T extends object>(patch: T): Partial<T> {
  // Null passes, since for a gradient it is a value to set; only undefined means untouched.
  return Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined)) as Partial<T>
}

export function animatedPropEdits(
  state: StoreState,
  keyframes: ReturnType<typeof keyframeEdits>,
  plain: ReturnType<typeof clipValueEdits>,
) {
  const { history, selection } = state

  function setStill(clip: EditorClip, values: AnimatedValues): void {
    const { id } = clip
    const {
      xPct,
      yPct,
      scale,
      rotateDeg,
      opacity,
      volume,
      fontSizePct,
      color,
      gradient,
      effects,
      shape,
      eq,
    } = values
    if (opacity !== undefined) plain.updateClip(id, { opacity })
    if (volume !== undefined) plain.updateClip(id, { volume })
    if (rotateDeg !== undefined) plain.setClipTransform(id, { rotateDeg })
    if (eq !== undefined) plain.setClipEq(id, eq)
    if (clip.text) {
      const patch = given({ fontSizePct, color, xPct, yPct, gradient, effects })
      if (Object.keys(patch).length > 0) plain.updateText(id, patch)
    } else if (clip.shape) {
      const place = given({ xPct, yPct, scale })
      if (Object.keys(place).length > 0) plain.setClipTransform(id, place)
      // A colour becomes the fill and comes after the shape's own fields, so it wins over a fill
      // given there.
      const patch = given({ ...shape, ...(color !== undefined && { fill: color }), gradient, effects })
      if (Object.keys(patch).length > 0) plain.updateShape(id, patch)
    }
  }

  return {
    setAnimatedProp(
      clipId: string,
      atMs: number,
      values: AnimatedValues,
      options: { record?: boolean } = {},
    ): void {
      const clip = state.clip(clipId)
      if (!clip) return
      if (!clip.keyframes?.length) return setStill(clip, values)
      const clipMs = clipTime(clip, atMs)
      if (options.record || selection.kfEdit.value?.clipId === clipId) {
        // The update needs a keyframe to write to, so one is added first where none is near.
        if (!keyframeNear(clip, clipMs)) keyframes.addKeyframe(clipId, atMs)
        keyframes.updateKeyframeAt(clipId, atMs, values)
        return
      }
      history.recordCoalesced(editKey('whole', clipId, values))
      offsetAnimation(clip, clipMs, values, fillsFrame(state, clip))
    },
  }
}
