/*
 * Adds, changes, moves, removes and eases a clip's keyframes. Parameters called `clipMs` are in
 * the clip's own time, while `atMs` goes through `clipTime` first. The colour, EQ, frame and
 * volume setters ask `edited` for a keyframe and fall back to the clip-wide setters in `values`
 * when there is none. `addKeyframe` samples the clip's present values into a new keyframe, whereas
 * `updateKeyframeAt` patches an existing one after seeding channels that are keyed for the first
 * time. Where a method takes an undo step, it does so before its first write.
 */
import { KEYFRAME_MIN_GAP_MS } from '../limits'
import { colorAt, fillAt } from '../look/fill'
import { GRADE_DEFAULTS, isNeutralGrade } from '../look/grade'
import { layerEffectsAt } from '../look/layerEffects'
import { shapeStyleAt, shapeStyleOf } from '../look/shapeStyle'
import { EASING_BEZIERS, normalizeBezier } from '../motion/easing'
import { channelAt, inTimeOrder, keyframeNear, opacityAt } from '../motion/keyframes'
import { clampTransform, defaultTransform, transformAt } from '../motion/transform'
import { clamp } from '../numbers'
import { flatEq } from '../sound/eq'
import type {
  AudioEq,
  ClipFrame,
  ColorGrade,
  Easing,
  EasingCurve,
  EasingName,
  EditorClip,
  Keyframe,
} from '../types'
import type { AnimatedValues } from './animatedValues'
import { soundFields, type clipValueEdits } from './clipValues'
import { assignFields, copyOf } from './copies'
import { setKeyframes } from './cuts'
import type { StepOption } from './options'
import { fillsFrame, type StoreState } from './state'
import { clipTime, eqAt, frameAt, gradeAt, volumeAt } from './valuesAt'

/**
 * Channels that `updateKeyframeAt` seeds at the other end of the animation when they are first
 * keyed.
 */
type SeededChannel = 'color' | 'gradient' | 'effects' | 'shape' | 'volume' | 'eq'

/**
 * The first candidate that is given wins, so callers list them from most to least specific. With
 * none, the ease-in-out curve is used.
 */
function customCurve(...candidates: (EasingCurve | undefined)[]): EasingCurve {
  return normalizeBezier(candidates.find(Boolean) ?? EASING_BEZIERS['ease-in-out'])
}

/** Every value that the clip's keyframes hold, as it is at a time. */
function sampleValues(clip: EditorClip, clipMs: number, isMain: boolean): Keyframe {
  // Null counts as keyed, because only undefined means that a keyframe leaves the channel alone. A
  // gradient keyed as null therefore still gets sampled.
  const isKeyed = (channel: keyof Keyframe) =>
    clip.keyframes?.some(keyframe => keyframe[channel] !== undefined) ?? false
  const moved = (channel: 'xPct' | 'yPct' | 'rotateDeg' | 'fontSizePct') =>
    channelAt(clip, keyframe => keyframe[channel], clipMs)
  // Opacity and place go into every sample. The other channels are added only if some keyframe
  // already holds them, so adding a keyframe does not start animating, say, the volume.
  const start = { atMs: clipMs, easing: 'linear', opacity: opacityAt(clip, clipMs) } as const
  const { text, shape } = clip

  // Text is sized by `fontSizePct`, so its scale stays at 1. Each value comes from the keyframes
  // if they set it and otherwise from the text itself.
  if (text) {
    return {
      ...start,
      xPct: moved('xPct') ?? text.xPct,
      yPct: moved('yPct') ?? text.yPct,
      scale: 1,
      rotateDeg: moved('rotateDeg') ?? clip.transform?.rotateDeg ?? 0,
      fontSizePct: moved('fontSizePct') ?? text.fontSizePct,
      ...(isKeyed('color') && { color: colorAt(clip, clipMs) ?? text.color }),
      ...(isKeyed('gradient') && { gradient: fillAt(clip, clipMs).gradient }),
      ...(isKeyed('effects') && { effects: layerEffectsAt(clip, clipMs) ?? {} }),
    }
  }
  const { xPct, yPct, scale, rotateDeg = 0 } = transformAt(clip, clipMs, isMain)
  const place = { ...start, xPct, yPct, scale, rotateDeg }
  if (shape) {
    return {
      ...place,
      ...(isKeyed('color') && { color: fillAt(clip, clipMs).color }),
      ...(isKeyed('gradient') && { gradient: fillAt(clip, clipMs).gradient }),
      ...(isKeyed('effects') && { effects: layerEffectsAt(clip, clipMs) ?? {} }),
      ...(isKeyed('shape') && { shape: shapeStyleAt(clip, clipMs) ?? shapeStyleOf(shape) }),
    }
  }
  return {
    ...place,
    ...(isKeyed('grade') && { grade: gradeAt(clip, clipMs) ?? undefined }),
    ...(isKeyed('frame') && { frame: frameAt(clip, clipMs) }),
    ...(isKeyed('volume') && { volume: volumeAt(clip, clipMs) }),
    ...(isKeyed('eq') && { eq: eqAt(clip, clipMs) ?? flatEq() }),
  }
}

/** The value a channel has where no keyframe sets it. */
function baseValue(clip: EditorClip, channel: SeededChannel): Keyframe[SeededChannel] {
  // Text and shape clips keep gradient and effects in their own style object. Null and the empty
  // object stand for having none, and unlike undefined they count as a keyed value.
  const styled = clip.text ?? clip.shape
  switch (channel) {
    case 'color':
      return clip.text?.color ?? clip.shape?.fill ?? undefined
    case 'gradient':
      return styled?.gradient ?? null
    case 'effects':
      return styled?.effects ?? {}
    case 'shape':
      return clip.shape && shapeStyleOf(clip.shape)
    case 'volume':
      return clip.volume
    case 'eq':
      return clip.eq ?? flatEq()
  }
}

/** When a channel is keyed for the first time, the far end of the animation keeps the value the clip had. */
function seedFarEnd(clip: EditorClip, keyframe: Keyframe, channel: SeededChannel): void {
  // With keyframes at 0, 1000 and 2000 ms, keying the volume at 0 writes the clip's volume at
  // 2000, while keying it at 1000 or 2000 writes it at 0. Nothing is seeded if this is the sole
  // keyframe or another one already holds the channel. The keyframe is compared by identity, so it
  // must come from this clip's own list.
  const keyframes = clip.keyframes ?? []
  const others = keyframes.filter(other => other !== keyframe)
  if (others.length === 0 || others.some(other => other[channel] !== undefined)) return
  const farEnd = keyframes[0] === keyframe ? keyframes.at(-1) : keyframes[0]
  if (farEnd) assignFields(farEnd, { [channel]: baseValue(clip, channel) })
}

/**
 * A keyframe holds a whole shape style, not a patch. The first write therefore starts from the
 * clip's style, and later ones build on what the keyframe has.
 */
function writeShape(clip: EditorClip, keyframe: Keyframe, patch: AnimatedValues['shape']): void {
  if (clip.shape) keyframe.shape = { ...(keyframe.shape ?? shapeStyleOf(clip.shape)), ...patch }
}

/**
 * Undefined fields in `values` leave the keyframe as it is. The caller takes care of seeding and
 * of `animatedKeys`.
 */
function writeValues(clip: EditorClip, keyframe: Keyframe, values: AnimatedValues, isMain: boolean): void {
  const { xPct, yPct, scale, rotateDeg, opacity, fontSizePct, color, gradient, effects, shape, volume, eq } =
    values

  // Text and shapes take each coordinate by itself, without clamping, and ignore `scale`. Other
  // clips need the full trio for `clampTransform`, so a patch of scale alone is completed from the
  // keyframe and then from the default transform.
  if (clip.text || clip.shape) {
    assignFields(keyframe, { ...(xPct !== undefined && { xPct }), ...(yPct !== undefined && { yPct }) })
  } else if (xPct !== undefined || yPct !== undefined || scale !== undefined) {
    const base = defaultTransform(isMain)
    const place = {
      xPct: xPct ?? keyframe.xPct ?? base.xPct,
      yPct: yPct ?? keyframe.yPct ?? base.yPct,
      scale: scale ?? keyframe.scale ?? base.scale,
    }
    Object.assign(keyframe, clampTransform(place, isMain))
  }
  if (rotateDeg !== undefined && !isMain) keyframe.rotateDeg = rotateDeg
  // Opacity has a floor of 0.05, so a request for 0 is stored as 0.05. It matches the 5 % lower
  // end of the slider in the keyframe rows.
  if (opacity !== undefined) keyframe.opacity = clamp(opacity, 0.05, 1)
  if (fontSizePct !== undefined) keyframe.fontSizePct = fontSizePct
  // A shape's fill lives both in `color` and in `shape.fill`, and both are written to stay equal.
  // If a patch holds a colour and a shape with its own fill, the shape's fill wins because it is
  // written later.
  if (color !== undefined) {
    keyframe.color = color
    writeShape(clip, keyframe, { fill: color })
  }
  if (gradient !== undefined) keyframe.gradient = copyOf(gradient)
  if (effects !== undefined) keyframe.effects = copyOf(effects)
  if (shape !== undefined && clip.shape) {
    writeShape(clip, keyframe, shape)
    if (shape.fill) keyframe.color = shape.fill
  }
  // Volume is a factor in which 1 is 100 %, so a request for 3 is stored as 2.
  if (volume !== undefined) keyframe.volume = clamp(volume, 0, 2)
  if (eq !== undefined) keyframe.eq = copyOf(eq ?? flatEq())
}

export function keyframeEdits(state: StoreState, values: ReturnType<typeof clipValueEdits>) {
  const { history, selection } = state

  // Null when the clip is unknown or `keyframeNear` finds no keyframe at that time.
  function find(clipId: string, clipMs: number): { clip: EditorClip; keyframe: Keyframe } | null {
    const clip = state.clip(clipId)
    const keyframe = clip && keyframeNear(clip, clipMs)
    return clip && keyframe ? { clip, keyframe } : null
  }

  /** The keyframe that the value setters write to: the one at the time, while keyframes are being edited. */
  function edited(clipId: string, atMs: number): { clip: EditorClip; keyframe: Keyframe } | null {
    const clip = state.clip(clipId)
    if (!clip || selection.kfEdit.value?.clipId !== clipId) return null
    return find(clipId, clipTime(clip, atMs))
  }

  // Gives one property its own easing, or takes it away when `easing` is null. False means that no
  // keyframe was found and nothing was recorded.
  function setPropertyEasing(
    clipId: string,
    clipMs: number,
    channel: string,
    easing: EasingName | null,
    curve?: EasingCurve,
    options: StepOption = {},
  ): boolean {
    const keyframe = find(clipId, clipMs)?.keyframe
    if (!keyframe) return false
    if (options.snapshot !== false) history.record()
    // The `hold` list is folded into `eases`, so a keyframe has one form afterwards. With `hold:
    // ['opacity']`, setting 'position' to linear leaves `eases` with opacity held and position
    // linear. Where both name a channel, the entry in `eases` wins because it is spread last.
    const held = keyframe.hold?.map(name => [name, { easing: 'hold' }] as const) ?? []
    const eases: Record<string, Easing> = { ...Object.fromEntries(held), ...keyframe.eases }
    // A custom easing without a curve takes the property's present curve, then that of the
    // keyframe.
    if (!easing) delete eases[channel]
    else if (easing !== 'custom') eases[channel] = { easing }
    else eases[channel] = { easing, curve: customCurve(curve, eases[channel]?.curve, keyframe.curve) }
    // An empty `eases` is cleared rather than kept, since `applyKeyframeEasingToAll` would take an
    // empty object for easings that need removing.
    assignFields(keyframe, { hold: undefined, eases: Object.keys(eases).length > 0 ? eases : undefined })
    return true
  }

  return {
    setPropertyEasing,

    addKeyframe(clipId: string, atMs: number): Keyframe | null {
      const clip = state.clip(clipId)
      // NaN for an unknown clip fails both comparisons. The range test is written as a negation so
      // that any NaN time is refused too; both ends of the clip are allowed.
      const clipMs = clip ? clipTime(clip, atMs) : NaN
      if (!clip || !(clipMs >= 0 && clipMs <= clip.durationMs)) return null
      history.record()
      // The sample has to be taken while the old keyframes are still in place, as it is calculated
      // from them.
      const sample = copyOf(sampleValues(clip, clipMs, fillsFrame(state, clip)))
      const replaced = keyframeNear(clip, clipMs)
      const others = clip.keyframes?.filter(keyframe => keyframe !== replaced) ?? []
      // A new keyframe inherits the easing of the one it replaces, or else of the last one before
      // it. Adding one at 500 between 0 and 2000 copies the easing from 0, so both halves ease
      // alike. Before the first keyframe there is no model and the sample stays linear.
      const model = replaced ?? others.findLast(keyframe => keyframe.atMs < clipMs)
      if (model) assignFields(sample, { easing: model.easing, curve: model.curve, eases: model.eases })
      setKeyframes(clip, inTimeOrder([...others, sample]))
      selection.aimAt(clipId, clipMs)
      // Reads the keyframe back from the clip, so the caller gets the one that the clip holds and
      // not the local sample.
      return keyframeNear(clip, clipMs) ?? null
    },

    // Patches the keyframe at that time and answers false if there is none. It takes no undo step
    // itself, so a caller that wants one must record it beforehand.
    updateKeyframeAt(clipId: string, atMs: number, wanted: AnimatedValues): boolean {
      const patch = soundFields(wanted)
      const clip = state.clip(clipId)
      const keyframe = clip && keyframeNear(clip, clipTime(clip, atMs))
      if (!clip || !keyframe) return false
      const isMain = fillsFrame(state, clip)
      const seeded: SeededChannel[] = ['color', 'gradient', 'effects', 'volume', 'eq']
      if (clip.shape) seeded.push('shape')
      for (const channel of seeded) if (patch[channel] !== undefined) seedFarEnd(clip, keyframe, channel)

      // Marks the properties the user has set, so that `keyframeRows` lists them even while their
      // values are equal in all keyframes. Colour, effects and sound need no mark, as the rows
      // check whether a keyframe holds them.
      const animated = new Set(clip.animatedKeys)
      if (patch.xPct !== undefined || patch.yPct !== undefined) animated.add('position')
      if (patch.scale !== undefined) animated.add(isMain ? 'zoom' : 'size')
      if (patch.rotateDeg !== undefined && !isMain) animated.add('rotation')
      if (patch.opacity !== undefined) animated.add('opacity')
      if (patch.fontSizePct !== undefined) animated.add('textSize')
      if (animated.size > 0) clip.animatedKeys = [...animated]

      writeValues(clip, keyframe, patch, isMain)
      return true
    },

    // Answers the time at which the keyframe ends up, which may differ from `toMs`, or null if
    // there is no such keyframe or the time is not finite.
    moveKeyframe(clipId: string, clipMs: number, toMs: number, options: StepOption = {}): number | null {
      const found = find(clipId, clipMs)
      if (!found || !Number.isFinite(toMs)) return null
      const { clip, keyframe } = found
      const keyframes = inTimeOrder(clip.keyframes)
      const index = keyframes.indexOf(keyframe)
      const before = keyframes[index - 1]
      const after = keyframes[index + 1]
      // A keyframe cannot pass its neighbours. Between ones at 1000 and 2000, a move to 2500 ends
      // at 2000 less the minimum gap. The outermost ones are bounded by the clip's start and end.
      const earliest = before ? before.atMs + KEYFRAME_MIN_GAP_MS : 0
      const latest = after ? after.atMs - KEYFRAME_MIN_GAP_MS : clip.durationMs
      const target = Math.round(clamp(toMs, earliest, latest))
      // If the neighbours leave no room, or the keyframe would not move, it stays without an undo
      // step.
      if (latest < earliest || target === keyframe.atMs) return keyframe.atMs
      if (options.snapshot !== false) history.record()
      const edit = selection.kfEdit.value
      // This must be settled before `atMs` changes, because the edited keyframe is looked up by
      // its old time. Otherwise the selection would not follow the move.
      const isEdited = edit?.clipId === clipId && keyframeNear(clip, edit.atMs) === keyframe
      keyframe.atMs = target
      setKeyframes(clip, keyframes)
      if (isEdited) selection.kfEdit.value = { ...edit, atMs: target }
      return target
    },

    removeKeyframe(clipId: string, clipMs: number): void {
      const clip = state.clip(clipId)
      if (!clip?.keyframes) return
      history.record()
      // Drops every keyframe nearer than the minimum gap. One exactly that far away stays, which
      // is the closest that `moveKeyframe` lets two come.
      setKeyframes(
        clip,
        clip.keyframes.filter(({ atMs }) => Math.abs(atMs - clipMs) >= KEYFRAME_MIN_GAP_MS),
      )
    },

    clearKeyframes(clipId: string): void {
      const clip = state.clip(clipId)
      if (!clip) return
      history.record()
      delete clip.keyframes
      // The marks go too, or keyframes added later would list properties that were set on the
      // removed ones.
      delete clip.animatedKeys
    },

    setKeyframeEasing(
      clipId: string,
      clipMs: number,
      easing: EasingName,
      curve?: EasingCurve,
      options: StepOption = {},
    ): void {
      const keyframe = find(clipId, clipMs)?.keyframe
      if (!keyframe) return
      if (options.snapshot !== false) history.record()
      // A named easing clears the old curve. Easings that properties have of their own are left
      // alone.
      assignFields(keyframe, {
        easing,
        curve: easing === 'custom' ? customCurve(curve, keyframe.curve) : undefined,
      })
    },

    // Switching off removes whatever easing the property has of its own, not just a hold.
    setKeyframeHold: (clipId: string, clipMs: number, channel: string, on: boolean, options?: StepOption) =>
      setPropertyEasing(clipId, clipMs, channel, on ? 'hold' : null, undefined, options),

    applyKeyframeEasingToAll(clipId: string, clipMs: number): boolean {
      const keyframe = find(clipId, clipMs)?.keyframe
      if (!keyframe?.eases && !keyframe?.hold) return false
      history.record()
      delete keyframe.eases
      delete keyframe.hold
      return true
    },

    setColorAt(clipId: string, atMs: number, grade: ColorGrade | null, options: StepOption = {}): void {
      const found = edited(clipId, atMs)
      if (!found) return values.setClipColor(clipId, grade, options)
      // Here a step is recorded only on request, unlike in the easing methods, which record unless
      // told not to.
      if (options.snapshot) history.record()
      else history.beforeLiveWrite()
      // A keyframe without a grade shows that of the clip, so a neutral one is written down beside it.
      const neutral = found.clip.color && { ...GRADE_DEFAULTS }
      assignFields(found.keyframe, { grade: grade && !isNeutralGrade(grade) ? grade : neutral })
    },

    setEqAt(clipId: string, atMs: number, eq: AudioEq | null, options: StepOption = {}): void {
      const keyframe = edited(clipId, atMs)?.keyframe
      if (!keyframe) return values.setClipEq(clipId, eq, options)
      if (options.snapshot) history.record()
      else history.beforeLiveWrite()
      // Null is written as a flat EQ, so the channel stays keyed here.
      keyframe.eq = copyOf(eq ?? flatEq())
    },

    setFrameAt(clipId: string, atMs: number, frame: ClipFrame | null): void {
      const found = edited(clipId, atMs)
      if (!found) return values.setClipFrame(clipId, frame)
      history.record()
      found.keyframe.frame = copyOf(frame)
      // A clip without a frame takes this one as its own as well. An existing frame is not
      // overwritten.
      if (frame && !found.clip.frame) found.clip.frame = copyOf(frame)
    },

    setVolumeAt(clipId: string, atMs: number, volume: number): void {
      const found = edited(clipId, atMs)
      if (!found) return values.updateClip(clipId, { volume })
      history.record()
      // NaN and infinite volumes leave the keyframe's volume as it was.
      if (Number.isFinite(volume)) found.keyframe.volume = volume
    },
  }
}
