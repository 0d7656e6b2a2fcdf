import { watch } from 'vue'
import type { PlaybackClock } from '../../model/playbackClock'
import { isPartial, type ExportSettings } from './exportSettings'
import { SEEK_GAP_MS } from './rangeBar'

/** A jump back over the start within this distance is left alone. */
const LEAD_MS = 250

/** Keeps a preview inside the part that is exported: it stops at the end and goes back to the start. */
export function useRangePlayback(
  playback: PlaybackClock,
  settings: () => ExportSettings,
  durationMs: () => number,
): void {
  watch(playback.playheadMs, atMs => {
    const { rangeStartMs, rangeEndMs } = settings()
    if (!isPartial(settings(), durationMs())) return
    const endMs = rangeEndMs || durationMs()
    if (atMs >= endMs && playback.playing.value) {
      playback.pause()
      playback.seek(rangeStartMs)
    } else if (atMs >= endMs) {
      playback.seek(Math.max(rangeStartMs, endMs - SEEK_GAP_MS))
    } else if (atMs < rangeStartMs - LEAD_MS) {
      playback.seek(rangeStartMs)
    }
  })
}
