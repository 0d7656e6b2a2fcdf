/*
 * Reduces a composition to what a renderer needs: whole milliseconds, defaults filled in, and
 * curves and colour grades worked out as tables. renderPayload picks the layers and clips,
 * payloadClip converts each clip with the help of the smaller functions, and hasSound reads the
 * finished payload. The composition is only read, but parts such as transform and text are handed
 * over as the same objects, so a payload must not be changed in place.
 */
import { isAiVisualBlock } from '../clipKinds'
import { legacyFxInOut } from '../fx/legacy'
import { MAX_LOOK_EFFECTS } from '../limits'
import { gradeColorMatrix, gradeLut, isNeutralGrade, staticGrade } from '../look/grade'
import { keyframeEaseTables } from '../motion/keyframes'
import type { EditorClip, EditorComposition, FxSpan, Keyframe } from '../types'
import type { PayloadClip, PayloadKeyframe, RenderPayload } from './payloadTypes'

function payloadKeyframe(keyframe: Keyframe): PayloadKeyframe {
  // The underscored fields are taken out so that they do not travel in values; easing goes along
  // as tables instead. Any field not named here is passed on as it is.
  const { curve: _curve, eases: _eases, hold: _hold, grade: _grade, rotateDeg, atMs, ...values } = keyframe
  return {
    ...values,
    atMs: Math.round(atMs),
    ...(rotateDeg && { rotateDeg }),
    ...keyframeEaseTables(keyframe),
  }
}

function payloadGrade(clip: EditorClip): PayloadClip['colorGrade'] {
  const grade = staticGrade(clip)
  // Without a grade, or with one that changes nothing, colorGrade is missing from the payload and
  // the renderer has no tables to apply.
  if (!grade || isNeutralGrade(grade)) return undefined
  const { r, g, b } = gradeLut(grade)
  return { lutR: r, lutG: g, lutB: b, matrix: gradeColorMatrix(grade) }
}

function payloadClip(clip: EditorClip): PayloadClip {
  const { id, trackId, sourceType, orgFileId, mimeType, volume, muted, opacity } = clip
  const { reversed, alphaVideo, speedCurve } = clip
  const durationMs = Math.round(clip.durationMs)
  // The fade in is served first and the fade out gets what is left, so the two never overlap. In a
  // clip of 1000 with fades of 800 and 500 they become 800 and 200.
  const fadeInMs = Math.min(Math.round(clip.fadeInMs ?? 0), durationMs)
  const colorGrade = payloadGrade(clip)
  // Keyframes after the rounded end are left out: in a clip of 1000 one at 1000 stays and one at
  // 1200 goes.
  return {
    id,
    trackId,
    sourceType,
    orgFileId,
    mimeType,
    durationMs,
    volume,
    muted,
    opacity,
    startMs: Math.round(clip.startMs),
    inMs: Math.round(clip.inMs),
    speed: clip.speed ?? 1,
    ...(reversed && { reversed }),
    ...(alphaVideo && { alphaVideo }),
    ...(speedCurve && { speedCurve: { points: speedCurve.points, smooth: speedCurve.smooth } }),
    fadeInMs,
    fadeOutMs: Math.min(Math.round(clip.fadeOutMs ?? 0), durationMs - fadeInMs),
    fadeInCurve: clip.fadeInCurve ?? 'linear',
    fadeOutCurve: clip.fadeOutCurve ?? 'linear',
    transform: clip.transform ?? null,
    keyframes: clip.keyframes?.filter(({ atMs }) => atMs <= durationMs).map(payloadKeyframe) ?? null,
    eq: clip.eq ?? null,
    ...(colorGrade && { colorGrade }),
    effects: clip.effects?.slice(0, MAX_LOOK_EFFECTS) ?? null,
    frame: clip.frame ?? null,
    fx: (clip.fx ?? []).map(payloadFx),
    ...legacyFxInOut(clip),
    text: clip.text ?? null,
    shape: clip.shape ?? null,
    slot: clip.slot ?? null,
    transitionAfter: clip.transitionAfter ?? null,
  }
}

/** The composition without layers that are switched off and blocks that have no media yet. */
export function renderPayload(composition: EditorComposition): RenderPayload {
  const { width, height, fps } = composition
  const tracks = composition.tracks.filter(({ disabled }) => !disabled)
  // Clips on a disabled layer have to go with it, or they would name a trackId that the payload
  // does not list.
  const enabled = new Set(tracks.map(({ id }) => id))
  return {
    width,
    height,
    fps,
    tracks: tracks.map(({ id, kind, isMain }) => ({ id, kind, isMain: isMain === true })),
    clips: composition.clips
      .filter(clip => enabled.has(clip.trackId) && !isAiVisualBlock(clip) && clip.sourceType !== 'animate')
      .map(payloadClip),
  }
}

export function hasSound({ clips }: RenderPayload): boolean {
  // Judged by the clip's settings alone, without looking into the media: a file without a sound
  // track counts too, unless it is muted or at volume 0.
  return clips.some(({ sourceType, muted, volume }) => sourceType === 'file' && !muted && volume > 0)
}

/** An effect that was cut is given with its own time, by which it runs. */
function payloadFx({ id, type, startMs, durationMs, easing, curve, params, whole }: FxSpan): FxSpan {
  // A span cut to 500–800 out of a whole of 0–1000 is sent as start 0 and duration 1000, so its
  // easing runs as before the cut.
  return {
    id,
    type,
    startMs: Math.round(whole?.startMs ?? startMs),
    durationMs: Math.round(whole?.durationMs ?? durationMs),
    easing,
    ...(curve && { curve }),
    params: { ...params },
  }
}
