import { computed } from 'vue'
import { covers } from '../../model/media'
import { clamp } from '../../model/numbers'
import type { PlaybackClock } from '../../model/playbackClock'
import type { EditorClip } from '../../model/types'
import type { Gestures } from './gestures'

/** Whoever edits a clip sees it, wherever the playhead was. */
export function showClip(clip: EditorClip, playback: PlaybackClock): void {
  if (playback.playing.value || covers(clip, playback.playheadMs.value)) return
  const { startMs, durationMs, keyframes } = clip
  const lastMs = startMs + durationMs - 1
  // What moves keeps the moment whose values the panel shows.
  playback.seek(
    keyframes?.length ? clamp(playback.playheadMs.value, startMs, lastMs) : startMs + durationMs / 2,
  )
}

/**
 * The timeline time at which a panel reads and writes the values of a clip: the playhead, kept within the clip.
 * A clip that stands still has the same values all the time, so that its panels rest while the video plays.
 */
export function useClipMoment(clip: () => EditorClip, playback: PlaybackClock, gestures: Gestures) {
  const withinClip = (ms: number) => {
    const { startMs, durationMs } = clip()
    return clamp(ms, startMs, startMs + durationMs)
  }
  const atMs = computed(() => {
    const { keyframes, startMs } = clip()
    return keyframes?.length ? withinClip(gestures.heldMs.value ?? playback.playheadMs.value) : startMs
  })
  return {
    atMs,
    writeMs(): number {
      const ms = withinClip(gestures.heldMs.value ?? playback.playheadMs.value)
      showClip(clip(), playback)
      return ms
    },
  }
}
