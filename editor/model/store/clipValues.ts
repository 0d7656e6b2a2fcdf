/*
 * Changes the values a clip carries: text, shape, place, grade, EQ, frame, effects and preset
 * movement. Place, grade, EQ, frame and effect edits go through `members`, so they reach the whole
 * combined clip, while `updateClip`, the text and shape edits and motion presets touch one clip.
 * An edit first finds its targets and stops if there are none, and where it records history it
 * does so before writing, so that undo returns to the former values. Grade and EQ can also be
 * written live and are then closed by `commitColor` or `commitEq`.
 */
import { toRaw } from 'vue'
import { MAX_LOOK_EFFECTS, MIN_CLIP_MS } from '../limits'
import { isNeutralGrade } from '../look/grade'
import { coverOf, motionPresetKeyframes } from '../motion/cameraMotions'
import { PLACE_CHANNELS, removeChannels } from '../motion/keyframeChannels'
import { clampTransform, defaultTransform } from '../motion/transform'
import { isFlatEq } from '../sound/eq'
import { rewordCaption } from '../text/rewordCaption'
import type {
  AudioEq,
  CaptionAnim,
  CaptionWord,
  ClipFrame,
  ClipShape,
  ClipText,
  ClipTransform,
  ColorGrade,
  EditorClip,
  LookEffect,
} from '../types'
import { assignFields } from './copies'
import { refitMovement } from './cuts'
import { settleLayers } from './layers'
import type { StepOption } from './options'
import { fillsFrame, type StoreState } from './state'

/** Numbers that are none would spread through everything that is computed from them. */
export function soundFields<T extends object>(patch: Partial<T>): Partial<T> {
  // Only top-level numbers are checked. A field given as undefined passes, because `assignFields`
  // reads it as a removal: `{ startMs: NaN, label: undefined }` becomes `{ label: undefined }`.
  const sound = Object.entries(patch).filter(
    ([, value]) => typeof value !== 'number' || Number.isFinite(value),
  )
  return Object.fromEntries(sound) as Partial<T>
}

export function clipValueEdits(state: StoreState) {
  const { history } = state
  /** What moving captions said before anybody typed: the times of their words survive while a line is rewritten. */
  const heardWords = new WeakMap<CaptionAnim, readonly CaptionWord[]>()

  // An unknown id gives an empty list, on which the callers stop before they record a step.
  function members(clipId: string): EditorClip[] {
    const clip = state.clip(clipId)
    return clip ? state.combinedWith(clip) : []
  }

  function setEffects(clip: EditorClip, effects: LookEffect[]): void {
    // An empty list is stored as no field at all, so a clip that lost its last effect equals one
    // that never had any.
    assignFields(clip, { effects: effects.length > 0 ? effects : undefined })
  }

  /** A static grade or EQ; `neutral` ones are not kept. */
  function setStatic(clipId: string, patch: Partial<EditorClip>, options: StepOption): void {
    const clips = members(clipId)
    if (clips.length === 0) return
    // A missing `snapshot` means a live write here, whereas in `updateClip`, `updateText` and
    // `updateShape` it means a recorded step.
    if (options.snapshot) history.record()
    else history.beforeLiveWrite()
    for (const clip of clips) assignFields(clip, patch)
  }

  return {
    updateClip(clipId: string, patch: Partial<EditorClip>, options: StepOption = {}): void {
      const clip = state.clip(clipId)
      if (!clip) return
      if (options.snapshot !== false) history.record()
      // The length is taken out because it needs a lower limit and a refit of the movement. A
      // length of NaN or undefined leaves the clip as long as it was.
      const { durationMs, ...fields } = soundFields(patch)
      assignFields(clip, fields)
      if (durationMs !== undefined) {
        // Read before the write, since the refit needs both the old and the new length.
        const formerMs = clip.durationMs
        clip.durationMs = Math.max(MIN_CLIP_MS, durationMs)
        refitMovement(clip, formerMs, 0, state.isMainClip(clip))
      }
      // Layers are settled last, once start and length both have their new values.
      if (durationMs !== undefined || fields.startMs !== undefined) settleLayers(state)
    },

    updateText(clipId: string, patch: Partial<ClipText>, options: StepOption = {}): void {
      const clip = state.clip(clipId)
      const text = clip?.text
      if (!text) return
      if (options.snapshot !== false) history.recordCoalesced(editKey('text', clipId, patch))
      assignFields(text, soundFields(patch))
      // Runs after the new fields are in `text`, which `rewordCaption` is given to work from.
      if (text.captionAnim && ('content' in patch || 'fontFamily' in patch || 'bold' in patch)) {
        // Looked up by the raw object, because a reactive proxy would be a different key. Each
        // rewording passes the same heard words on to its result, so a third edit still works from
        // the first words and not from those of the second. An animation not yet in the map counts
        // its own words as heard.
        const heard = heardWords.get(toRaw(text.captionAnim)) ?? text.captionAnim.words
        const reworded = rewordCaption(text.captionAnim, heard, text, clip.durationMs)
        heardWords.set(reworded, heard)
        text.captionAnim = reworded
      }
    },

    updateShape(clipId: string, patch: Partial<ClipShape>, options: StepOption = {}): void {
      const shape = state.clip(clipId)?.shape
      if (!shape) return
      if (options.snapshot !== false) history.recordCoalesced(editKey('shape', clipId, patch))
      assignFields(shape, soundFields(patch))
    },

    // Records no history step itself. The patch is laid over the present or default place first
    // and clamped afterwards, so the limits apply to the complete transform.
    setClipTransform(clipId: string, patch: Partial<ClipTransform>): void {
      for (const clip of members(clipId)) {
        const isMain = fillsFrame(state, clip)
        const base = clip.transform ?? defaultTransform(isMain)
        clip.transform = clampTransform({ ...base, ...soundFields(patch) }, isMain)
      }
    },

    resetClipPlace(clipId: string): void {
      const clips = members(clipId)
      if (clips.length === 0) return
      history.record()
      for (const clip of clips) {
        // Keyed places are removed along with the static one. Each member gets its own transform
        // object and its own default, depending on whether it fills the frame.
        removeChannels(clip, PLACE_CHANNELS)
        clip.transform = { ...defaultTransform(fillsFrame(state, clip)), rotateDeg: 0 }
      }
    },

    setClipColor(clipId: string, grade: ColorGrade | null, options: StepOption = {}): void {
      setStatic(clipId, { color: grade && !isNeutralGrade(grade) ? grade : undefined }, options)
    },

    setClipEq(clipId: string, eq: AudioEq | null, options: StepOption = {}): void {
      setStatic(clipId, { eq: eq && !isFlatEq(eq) ? eq : undefined }, options)
    },

    commitColor: () => history.commitLiveEdit(),
    commitEq: () => history.commitLiveEdit(),

    setClipFrame(clipId: string, frame: ClipFrame | null): void {
      const clips = members(clipId)
      if (clips.length === 0) return
      history.record()
      for (const clip of clips) assignFields(clip, { frame: frame ?? undefined })
    },

    addEffect(clipId: string, effect: LookEffect): boolean {
      const changes = members(clipId).flatMap(clip => {
        // An effect of the same type is replaced and moves to the end. It is not counted against
        // the limit, so a full clip can still exchange one of its effects.
        const others = clip.effects?.filter(({ type }) => type !== effect.type) ?? []
        return clip.text || others.length >= MAX_LOOK_EFFECTS ? [] : [{ clip, effects: [...others, effect] }]
      })
      // The changes are worked out beforehand, so that a call that no member can accept leaves no
      // empty step in the history.
      if (changes.length === 0) return false
      history.record()
      for (const { clip, effects } of changes) setEffects(clip, effects)
      return true
    },

    // Like `setClipTransform`, it records no step. Members without an effect of this type are
    // passed over.
    updateEffect(clipId: string, type: string, patch: Partial<LookEffect>): void {
      for (const clip of members(clipId)) {
        const effect = clip.effects?.find(other => other.type === type)
        if (effect) assignFields(effect, soundFields(patch))
      }
    },

    removeEffect(clipId: string, type: string): void {
      const clips = members(clipId).filter(({ effects }) => effects)
      if (clips.length === 0) return
      history.record()
      for (const clip of clips) setEffects(clip, clip.effects?.filter(effect => effect.type !== type) ?? [])
    },

    setEffects(clipId: string, effects: LookEffect[]): void {
      const clips = members(clipId).filter(({ text }) => !text)
      if (clips.length === 0) return
      history.record()
      // Calls the function at the top, not this method, whose name is not in scope here. Effects
      // beyond the limit are dropped from the end.
      for (const clip of clips) setEffects(clip, effects.slice(0, MAX_LOOK_EFFECTS))
    },

    applyMotionPreset(clipId: string, presetKey: string, pictureAspect?: number): boolean {
      const clip = state.clip(clipId)
      if (!clip || clip.text) return false
      const isMain = fillsFrame(state, clip)
      const base = clip.transform ?? defaultTransform(isMain)
      const { width, height } = state.composition
      // The picture's aspect relative to that of the frame: a 4:3 picture in 1920 × 1080 gives
      // 1.333 × 1080 / 1920 = 0.75, and 1 means the same shape. Without a known aspect it counts
      // as 1.
      const toFrame = pictureAspect ? (pictureAspect * height) / width : 1
      const cover = isMain ? coverOf(toFrame) : 1
      const keyframes = motionPresetKeyframes(presetKey, clip.durationMs, base, isMain, cover)
      if (keyframes.length === 0) return false
      history.record()
      // The preset replaces all keyframes of the clip, not just those for its place.
      clip.keyframes = keyframes
      return true
    },
  }
}

/** Names what an edit changes, so that a burst of edits of the same fields becomes one step. */
export function editKey(what: string, id: string, fields: object): string {
  // Keys are sorted, so `{ content, bold }` and `{ bold, content }` both give
  // `text:id:bold,content`. The values stay out, or each typed letter would get a key of its own.
  return `${what}:${id}:${Object.keys(fields).sort().join(',')}`
}
