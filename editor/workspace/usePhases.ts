import { computed, ref, watch, type ShallowRef } from 'vue'
import type { CompositionStore } from '../model/store'

/** What the timeline offers for work that goes on in the inspector at the same time. */
interface PhaseTimeline {
  beginSpeedEdit(clipId: string): void
  endSpeedEdit(): void
  beginKeyframeCapture(clipId: string, atMs: number): void
  endKeyframeCapture(): void
  readonly kfCaptureClipId: string | null
}

/** Shaping a clip's speed and recording a keyframe: each goes on in the timeline and the inspector together. */
export function usePhases(comp: CompositionStore, timeline: Readonly<ShallowRef<PhaseTimeline | null>>) {
  const speedEditClipId = ref<string | null>(null)
  const captureClipId = computed(() => timeline.value?.kfCaptureClipId ?? null)

  function buildSpeed(clipId: string | null): void {
    speedEditClipId.value = clipId
    if (clipId) timeline.value?.beginSpeedEdit(clipId)
    else timeline.value?.endSpeedEdit()
  }
  function captureKeyframe(capture: { clipId: string; atMs: number } | null): void {
    if (capture) timeline.value?.beginKeyframeCapture(capture.clipId, capture.atMs)
    else timeline.value?.endKeyframeCapture()
  }

  watch(
    () => speedEditClipId.value !== null && comp.clipById(speedEditClipId.value) === null,
    isGone => isGone && buildSpeed(null),
  )

  return { speedEditClipId, captureClipId, buildSpeed, captureKeyframe }
}
