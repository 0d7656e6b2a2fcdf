/*
 * Moves an edge of a clip, or resets its span within its source, and keeps playback, movement and
 * neighbours in step with the new length. A trim reads its limits first, changes the clip in
 * place, refits the movement to the new length and, on the magnetic track, packs the track again.
 * The store methods refuse unusable input, then record history, and only then change clips.
 * Settling the layers comes last, once the linked clips have been dealt with.
 */
import { MIN_CLIP_MS } from '../limits'
import { clipEndMs, NO_LENGTH_LIMIT } from '../media'
import { clamp } from '../numbers'
import { growthWithin } from '../timing/rampParts'
import { sourceSpanMs } from '../timing/speed'
import type { EditorClip } from '../types'
import { playbackOfPart, refitMovement, shiftWords } from './cuts'
import { settleLayers } from './layers'
import { isMagnetic, neighborLimits, packMainTrack } from './placing'
import type { StoreState } from './state'

type Edge = 'start' | 'end'

const MIN_AI_VIDEO_MS = 2000
const MAX_AI_VIDEO_MS = 15_000

/** AI video comes in whole seconds. */
function wholeSeconds(lengthMs: number): number {
  // Rounding comes before the clamp: 2600 gives 3000, while 1400 rounds to 1000 and is then raised
  // to 2000.
  return clamp(Math.round(lengthMs / 1000) * 1000, MIN_AI_VIDEO_MS, MAX_AI_VIDEO_MS)
}

function trimAiVideo(clip: EditorClip, edge: Edge, deltaMs: number, limits: Limits): void {
  if (edge === 'end') {
    // The next clip wins over whole seconds: with 2300 ms up to its start, a rounded length of
    // 3000 becomes 2300.
    clip.durationMs = Math.min(wholeSeconds(clip.durationMs + deltaMs), limits.nextStartMs - clip.startMs)
    return
  }
  const endMs = clipEndMs(clip)
  // The end stays fixed and the start follows from the rounded length. A clip from 1000 to 6000
  // moved by 700 would last 4300, so it gets 4000 and starts at 2000.
  const lengthMs = wholeSeconds(endMs - Math.max(limits.prevEndMs, clip.startMs + deltaMs))
  // Rounding up can reach past the previous clip again, so the start is held a second time and the
  // length is taken from what is left.
  clip.startMs = Math.max(limits.prevEndMs, endMs - lengthMs)
  clip.durationMs = endMs - clip.startMs
}

type Limits = ReturnType<typeof neighborLimits>
/**
 * Infinite limits drop out of each min and max, so trimAiVideo needs no branch for the magnetic
 * track.
 */
const NO_LIMITS: Limits = { prevEndMs: -Infinity, nextStartMs: Infinity }

/** How far the clip can be pulled out at an edge before its source ends, as far as is wanted. */
export function roomInSource(clip: EditorClip, edge: Edge, wantedMs: number): number {
  // A file of unknown length counts as endless, which leaves its far end without a limit.
  const { sourceType, srcDurationMs = Infinity, inMs, reversed = false } = clip
  if (sourceType !== 'file') return wantedMs
  // Played backwards, a clip has the end of its used source at its start edge, so the two sides
  // swap.
  const isSourceStart = (edge === 'start') !== reversed
  const unusedMs = isSourceStart ? inMs : Math.max(0, srcDurationMs - inMs - sourceSpanMs(clip))
  return growthWithin(clip, edge, unusedMs, wantedMs)
}

function trimStart(clip: EditorClip, deltaMs: number, roomMs: number): void {
  const lowest = -Math.min(roomInSource(clip, 'start', -deltaMs), roomMs)
  // An inward move stops where MIN_CLIP_MS would be left, an outward one at `lowest`, which is
  // negative or zero when there is room.
  const shiftMs = Math.round(Math.min(Math.max(deltaMs, lowest), clip.durationMs - MIN_CLIP_MS))
  if (shiftMs === 0) return
  // The part is measured from the old start, so a negative shift reaches back before it. The new
  // length comes with the result, which is why `startMs` is moved separately.
  Object.assign(clip, playbackOfPart(clip, shiftMs, clip.durationMs))
  clip.startMs += shiftMs
  shiftWords(clip, -shiftMs)
}

function trimEnd(clip: EditorClip, deltaMs: number, roomMs: number): void {
  // The largest allowed shrinkage is the negative number that leaves exactly MIN_CLIP_MS.
  const wantedMs = Math.max(MIN_CLIP_MS - clip.durationMs, deltaMs)
  const growthMs = Math.min(roomInSource(clip, 'end', wantedMs), roomMs)
  const lengthMs = Math.round(clip.durationMs + growthMs)
  Object.assign(clip, playbackOfPart(clip, 0, lengthMs))
}

/** Trims a clip as far as its source and its neighbours allow. On the magnetic track neighbours make way. */
function trimWithin(clip: EditorClip, edge: Edge, deltaMs: number, limits: Limits, onMagnet: boolean): void {
  if (clip.sourceType === 'ai-video') trimAiVideo(clip, edge, deltaMs, onMagnet ? NO_LIMITS : limits)
  else if (edge === 'start') {
    // On the magnetic track the start may fall before 0 for a moment: packing then moves what is linked along.
    const magneticRoomMs = clip.sourceType === 'file' ? Infinity : clip.startMs
    trimStart(clip, deltaMs, onMagnet ? magneticRoomMs : clip.startMs - limits.prevEndMs)
  } else trimEnd(clip, deltaMs, onMagnet ? Infinity : limits.nextStartMs - clipEndMs(clip))
}

export function trimEdits(state: StoreState) {
  const { history } = state

  function trim(clip: EditorClip, edge: Edge, deltaMs: number): void {
    const limits = neighborLimits(state.clipsOf(clip.trackId), clip)
    const { durationMs } = clip
    trimWithin(clip, edge, deltaMs, limits, isMagnetic(state, clip))
    // What was taken off the front: 3000 cut to 2300 gives 700, and a start pulled outwards gives
    // a negative number. A trim at the end leaves the front alone, hence 0.
    const cutMs = edge === 'start' ? durationMs - clip.durationMs : 0
    refitMovement(clip, durationMs, cutMs, state.isMainClip(clip))
    if (isMagnetic(state, clip)) packMainTrack(state)
  }

  return {
    trimClip(clipId: string, edge: Edge, deltaMs: number): void {
      const clip = state.clip(clipId)
      // Checked before history is recorded, so a missing clip or a NaN adds no step.
      if (!clip || !Number.isFinite(deltaMs)) return
      history.record()
      trim(clip, edge, deltaMs)
      // A linked partner is not trimmed yet: what looks like an overlap now is gone once the caller has done so.
      if (state.linkedWith(clip).length === 1) settleLayers(state)
    },

    trimLinked(clipId: string, edge: Edge, deltaMs: number): void {
      const clip = state.clip(clipId)
      if (!clip || !Number.isFinite(deltaMs)) return
      history.record()
      // Packing moves the partners. They make way last and grow last, so that they are never cut twice.
      const grows = edge === 'start' ? deltaMs < 0 : deltaMs > 0
      const members = state.linkedWith(clip).toSorted((a, b) => {
        // Negative when only `a` is on the main track, which sorts it to the front. Growing keeps
        // that order and shrinking turns it round.
        const mainFirst = Number(state.isMainClip(b)) - Number(state.isMainClip(a))
        return grows ? mainFirst : -mainFirst
      })
      for (const member of members) trim(member, edge, deltaMs)
      settleLayers(state)
    },

    setClipSource(clipId: string, patch: { inMs?: number; durationMs?: number }): void {
      const clip = state.clip(clipId)
      const { inMs = 0, durationMs = 0 } = patch
      // One sum tests both numbers, since a single NaN or infinity spoils it. A value left out
      // counts as 0.
      if (!clip || !Number.isFinite(inMs + durationMs)) return
      history.record()
      for (const member of state.linkedWith(clip)) {
        const sourceMs = member.srcDurationMs ?? NO_LENGTH_LIMIT
        if (patch.inMs !== undefined) {
          // Leaves at least MIN_CLIP_MS of source behind the in point. A source shorter than that
          // gives 0.
          member.inMs = clamp(Math.round(patch.inMs), 0, Math.max(0, sourceMs - MIN_CLIP_MS))
        }
        if (patch.durationMs !== undefined) {
          // Uses the in point set just above, so the order of the two blocks matters when a patch
          // carries both values.
          const longest = sourceMs === NO_LENGTH_LIMIT ? Infinity : sourceMs - member.inMs
          const formerMs = member.durationMs
          // The shortest length is applied last and so wins over the end of the source.
          const lengthMs = Math.max(MIN_CLIP_MS, Math.min(Math.round(patch.durationMs), longest))
          // The last object overrides an `inMs` that comes with the playback values, so changing
          // the length keeps the in point.
          Object.assign(member, playbackOfPart(member, 0, lengthMs), { inMs: member.inMs })
          refitMovement(member, formerMs, 0, state.isMainClip(member))
        }
      }
      settleLayers(state)
    },
  }
}
