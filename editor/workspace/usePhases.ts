import { ref, watch, type ShallowRef } from 'vue'
import type { CompositionStore } from '../model/store'

/** What the timeline offers for work that goes on in the inspector at the same time. */
interface PhaseTimeline {
  beginSpeedEdit(clipId: string): void
  endSpeedEdit(): void
  beginKeyframeCapture(clipId: string, atMs: number): void
  endKeyframeCapture(): void
  readonly speedEditClipId: string | null
  readonly kfCaptureClipId: string | null
}

/** Shaping a clip's speed and recording a keyframe: each goes on in the timeline and the inspector together. */
export function usePhases(comp: CompositionStore, timeline: Readonly<ShallowRef<PhaseTimeline | null>>) {
  const speedEditClipId = ref<string | null>(null)
  const captureClipId = ref<string | null>(null)

  function buildSpeed(clipId: string | null): void {
    speedEditClipId.value = clipId
    if (clipId) timeline.value?.beginSpeedEdit(clipId)
    else timeline.value?.endSpeedEdit()
  }
  function captureKeyframe(capture: { clipId: string; atMs: number } | null): void {
    captureClipId.value = capture?.clipId ?? null
    if (capture) timeline.value?.beginKeyframeCapture(capture.clipId, capture.atMs)
    else timeline.value?.endKeyframeCapture()
  }

  const isGone = (clipId: string | null) => clipId !== null && comp.clipById(clipId) === null
  watch(
    () => isGone(speedEditClipId.value),
    gone => gone && buildSpeed(null),
  )
  watch(
    () => isGone(captureClipId.value),
    gone => gone && captureKeyframe(null),
  )
  // The timeline has a button that ends the recording too.
  watch(
    () => timeline.value?.kfCaptureClipId ?? null,
    clipId => clipId ?? (captureClipId.value = null),
  )

  return { speedEditClipId, captureClipId, buildSpeed, captureKeyframe }
}
