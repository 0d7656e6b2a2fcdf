import { MIN_CLIP_MS } from '../limits'
import { clipEndMs } from '../media'
import type { EditorClip } from '../types'
import type { StoreState } from './state'
import { cutHead } from './cuts'

/** Clips that only touch, or overlap by up to this much, are not in each other's way. */
const TOLERANCE_MS = 1

export function middleOf(clip: Pick<EditorClip, 'startMs' | 'durationMs'>): number {
  return clip.startMs + clip.durationMs / 2
}

/** What arithmetic may leave missing to a whole millisecond. */
const DUST_MS = 0.001

/**
 * The whole millisecond that a time on the timeline lies in; 0 when it is none. Never later than the time: what is
 * added at the playhead has to show there.
 */
export function askedTime(atMs: number): number {
  return Number.isFinite(atMs) ? Math.max(0, Math.floor(atMs + DUST_MS)) : 0
}

/** Whether a stretch of time collides with a clip. */
export function collides(
  startMs: number,
  durationMs: number,
  otherStartMs: number,
  otherMs: number,
): boolean {
  return startMs < otherStartMs + otherMs - TOLERANCE_MS && startMs + durationMs > otherStartMs + TOLERANCE_MS
}

export function isFree(clips: readonly EditorClip[], startMs: number, durationMs: number): boolean {
  return !clips.some(clip => collides(startMs, durationMs, clip.startMs, clip.durationMs))
}

/** The first start at or after a time where a stretch fits between the clips of a layer, given in start order. */
export function firstFreeStart(clips: readonly EditorClip[], atMs: number, durationMs: number): number {
  let startMs = Math.max(0, atMs)
  for (const clip of clips) {
    const endMs = clipEndMs(clip)
    if (startMs < endMs && startMs + durationMs > clip.startMs) startMs = endMs
  }
  return startMs
}

export function endOfLast(clips: readonly EditorClip[]): number {
  const last = clips.at(-1)
  return last ? clipEndMs(last) : 0
}

export function neighborLimits(clips: readonly EditorClip[], clip: EditorClip) {
  const limits = { prevEndMs: 0, nextStartMs: Number.MAX_SAFE_INTEGER }
  const endMs = clipEndMs(clip)
  for (const other of clips) {
    if (other.id === clip.id) continue
    const otherEndMs = clipEndMs(other)
    if (otherEndMs <= clip.startMs + TOLERANCE_MS) limits.prevEndMs = Math.max(limits.prevEndMs, otherEndMs)
    if (other.startMs >= endMs - TOLERANCE_MS)
      limits.nextStartMs = Math.min(limits.nextStartMs, other.startMs)
  }
  return limits
}

export function isMagnetic(state: StoreState, clip: EditorClip): boolean {
  return state.composition.snapMode && state.isMainClip(clip)
}

/** How long a clip may become where it starts. On the magnetic track the others make way. */
export function roomFor(state: StoreState, clip: EditorClip): number {
  if (isMagnetic(state, clip)) return Infinity
  return neighborLimits(state.clipsOf(clip.trackId), clip).nextStartMs - clip.startMs
}

/**
 * Moves a clip in time. What would then start before 0 is cut off: held back at 0 the clip would play late
 * beside what it is linked to.
 */
export function shiftClip(state: StoreState, clip: EditorClip, byMs: number): void {
  const startMs = Math.round(clip.startMs + byMs)
  clip.startMs = Math.max(0, startMs)
  if (startMs >= 0) return
  if (clip.durationMs + startMs < MIN_CLIP_MS) state.remove(({ id }) => id === clip.id)
  else cutHead(clip, -startMs, state.isMainClip(clip))
}

/** Lays the main track end to end from 0; what is linked moves along. Answers whether anything moved. */
export function packMainTrack(state: StoreState): boolean {
  const main = state.mainTrack()
  if (!main) return false
  let cursorMs = 0
  let moved = false
  for (const clip of state.clipsOf(main.id)) {
    const shiftMs = Math.round(cursorMs - clip.startMs)
    if (shiftMs !== 0) {
      moved = true
      for (const member of state.linkedWith(clip)) {
        if (member.id === clip.id) member.startMs += shiftMs
        // One that lies on the main track too has a place of its own there.
        else if (member.trackId !== main.id) shiftClip(state, member, shiftMs)
      }
    }
    cursorMs = clipEndMs(clip)
  }
  return moved
}
