import { computed } from 'vue'
import { clamp } from '../../model/numbers'
import type { PlaybackClock } from '../../model/playbackClock'
import type { EditorClip } from '../../model/types'
import type { Gestures } from './gestures'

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
    writeMs: () => withinClip(gestures.heldMs.value ?? playback.playheadMs.value),
  }
}
