import { computed } from 'vue'
import { inTimeOrder } from '../../model/motion/keyframes'
import { clamp } from '../../model/numbers'
import type { PlaybackClock } from '../../model/playbackClock'
import type { EditorClip, Keyframe } from '../../model/types'

/** A keyframe nearer to the playhead than this is at the playhead. */
export const AT_PLAYHEAD_MS = 24

/** What a clip is to the panels that animate it: "zoom" is a picture of the main layer, "layer" one above it. */
export type MotionKind = 'audio' | 'text' | 'shape' | 'layer' | 'zoom'

/** The keyframes of a clip against the playhead. */
export function useClipKeyframes(clip: () => EditorClip, playback: PlaybackClock) {
  const sorted = computed(() => inTimeOrder(clip().keyframes))
  const localPlayheadMs = computed(() =>
    clamp(playback.playheadMs.value - clip().startMs, 0, clip().durationMs),
  )
  const fromPlayhead = ({ atMs }: Keyframe) => atMs - localPlayheadMs.value
  return {
    sorted,
    localPlayheadMs,
    isHere: (keyframe: Keyframe) => Math.abs(fromPlayhead(keyframe)) < AT_PLAYHEAD_MS,
    here: computed(() => sorted.value.find(keyframe => Math.abs(fromPlayhead(keyframe)) < AT_PLAYHEAD_MS)),
    previous: computed(() => sorted.value.findLast(keyframe => fromPlayhead(keyframe) < -AT_PLAYHEAD_MS)),
    next: computed(() => sorted.value.find(keyframe => fromPlayhead(keyframe) > AT_PLAYHEAD_MS)),
  }
}
