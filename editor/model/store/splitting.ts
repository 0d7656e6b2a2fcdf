/*
 * Cuts clips in two at a time, and takes stretches of time out of the timeline with what follows
 * moved left. Both rest on one inner split, which also cuts the linked clips and puts the
 * right-hand parts into a link group of their own. The public edits check first and record history
 * just before the first change, so a refused request leaves no step.
 */
import { MIN_CLIP_MS } from '../limits'
import { clipEndMs, makeId } from '../media'
import type { EditorClip } from '../types'
import { removeFromCaptions } from './captionTimes'
import { cutHead, cutInTwo, cutTail } from './cuts'
import { settleLayers } from './layers'
import { askedTime, middleOf } from './placing'
import type { StoreState } from './state'

/** Shorter ranges are not worth a cut. */
const MIN_RANGE_MS = 40

/**
 * A clip that ends exactly at startMs or starts exactly at endMs lies outside the range.
 */
interface TimeRange {
  startMs: number
  endMs: number
}

/**
 * Both parts must reach MIN_CLIP_MS; a part of exactly that length is enough.
 */
export function canSplit(clip: EditorClip, atMs: number): boolean {
  return atMs - clip.startMs >= MIN_CLIP_MS && clipEndMs(clip) - atMs >= MIN_CLIP_MS
}

/** Sorted and joined where they overlap or touch. */
function mergeRanges(ranges: TimeRange[]): TimeRange[] {
  // 0–100, 100–200 and 300–400 become 0–200 and 300–400. The pushed objects are new, so widening
  // the last one leaves the caller's ranges alone.
  const merged: TimeRange[] = []
  for (const { startMs, endMs } of ranges.toSorted((a, b) => a.startMs - b.startMs)) {
    const last = merged.at(-1)
    if (last && startMs <= last.endMs) last.endMs = Math.max(last.endMs, endMs)
    else merged.push({ startMs, endMs })
  }
  return merged
}

export function splitEdits(state: StoreState) {
  const { composition, history, selection } = state

  /** Splits a clip and what is linked to it. Answers the new right-hand parts, that of the clip itself first. */
  function split(clip: EditorClip, atMs: number): EditorClip[] {
    if (!canSplit(clip, atMs)) return []
    const members = state.linkedWith(clip)
    const toSplit = [clip, ...members.filter(member => member !== clip && canSplit(member, atMs))]
    // The parts left of the cut stay linked to each other, and so do those right of it.
    const linkGroupId = clip.linkGroupId && makeId('lnk')
    // A linked clip that cannot be cut here goes whole to the side its middle lies on; left of the
    // cut it keeps the old group.
    for (const member of members) {
      if (!toSplit.includes(member) && middleOf(member) >= atMs) member.linkGroupId = linkGroupId
    }
    return toSplit.map(member => {
      const right = cutInTwo(member, atMs - member.startMs, state.isMainClip(member))
      return state.insert(linkGroupId ? { ...right, linkGroupId } : right)
    })
  }

  /** Takes a range out of the clips of the enabled layers and moves what follows left. */
  function removeRange({ startMs, endMs }: TimeRange): void {
    // Clips to drop are collected in `gone` and removed after the loop, since a cut may leave a
    // part too short to keep.
    const enabled = new Set(composition.tracks.filter(track => !track.disabled).map(({ id }) => id))
    const isEnabled = (clip: EditorClip) => enabled.has(clip.trackId)
    const gone = new Set<string>()

    // With a range of 2000–3000, a clip at 2500 loses its first 500 ms and starts at 3000; the
    // shift at the end brings it to 2000.
    function startAfterRange(clip: EditorClip): void {
      cutHead(clip, endMs - clip.startMs, state.isMainClip(clip))
      clip.startMs = endMs
      if (clip.durationMs < MIN_CLIP_MS) gone.add(clip.id)
    }
    function endBeforeRange(clip: EditorClip): void {
      cutTail(clip, startMs - clip.startMs, state.isMainClip(clip))
      if (clip.durationMs < MIN_CLIP_MS) gone.add(clip.id)
    }

    // Walks a copy, because split inserts right-hand parts on the way; those are trimmed right
    // where they arise.
    for (const clip of [...composition.clips]) {
      if (!isEnabled(clip) || clipEndMs(clip) <= startMs || clip.startMs >= endMs) continue
      const startsInside = clip.startMs >= startMs
      const endsInside = clipEndMs(clip) <= endMs
      if (startsInside && endsInside) gone.add(clip.id)
      else if (startsInside) startAfterRange(clip)
      else if (endsInside) endBeforeRange(clip)
      else {
        // A clip reaching past both ends is split at the range's start. If that is refused for a
        // short left part, what follows the range is kept; otherwise what precedes it.
        const rights = split(clip, startMs)
        if (rights.length > 0) rights.forEach(startAfterRange)
        else if (startMs - clip.startMs < MIN_CLIP_MS) startAfterRange(clip)
        else endBeforeRange(clip)
      }
    }
    state.remove(({ id }) => gone.has(id))
    for (const clip of composition.clips) {
      if (isEnabled(clip) && clip.startMs >= endMs - 1) clip.startMs -= endMs - startMs
    }
  }

  return {
    // A given or selected clip is tried alone: if it cannot be split, no other is sought.
    splitAtPlayhead(atMs: number, clipId?: string): EditorClip | null {
      const time = askedTime(atMs)
      const chosenId = clipId ?? selection.primaryId.value
      const clip = chosenId
        ? state.clip(chosenId)
        : state.clipsOf(state.mainTrack()?.id ?? '').find(other => canSplit(other, time))
      if (!clip || !canSplit(clip, time)) return null
      history.record()
      const [right] = split(clip, time)
      if (right) selection.set([right.id])
      return right ?? null
    },

    splitSelectedAtPlayhead(atMs: number): number {
      const time = askedTime(atMs)
      const candidates = selection
        .actedOn()
        .flatMap(id => state.clip(id) ?? [])
        .filter(clip => canSplit(clip, time))
      if (candidates.length === 0) return 0
      history.record()
      // Of two linked candidates the first call cuts both, so the second yields nothing; the
      // answer still counts 2.
      const rights = candidates.flatMap(clip => split(clip, time).slice(0, 1))
      selection.set(rights.map(({ id }) => id))
      return candidates.length
    },

    removeRanges(ranges: TimeRange[]): { removedMs: number; cuts: number } | null {
      // Short ranges go before the merge, so two touching ones of 30 ms both vanish.
      const merged = mergeRanges(
        ranges
          .map(({ startMs, endMs }) => ({ startMs: askedTime(startMs), endMs: askedTime(endMs) }))
          .filter(({ startMs, endMs }) => endMs - startMs >= MIN_RANGE_MS),
      )
      const disabled = new Set(composition.tracks.filter(track => track.disabled).map(({ id }) => id))
      if (merged.length === 0 || !composition.clips.some(clip => !disabled.has(clip.trackId))) return null
      history.record()
      // Clips on switched-off layers stay put, so with a caption clip among them the caption times
      // are left alone too.
      if (!composition.clips.some(clip => clip.isCaption && disabled.has(clip.trackId))) {
        removeFromCaptions(state, merged)
      }
      // From the last to the first, so that the times of the earlier ones stay true.
      merged.toReversed().forEach(removeRange)
      settleLayers(state)
      const removedMs = merged.reduce((sum, { startMs, endMs }) => sum + endMs - startMs, 0)
      return { removedMs, cuts: merged.length }
    },
  }
}
