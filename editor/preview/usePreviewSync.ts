import { onMounted, onScopeDispose, watch, type ShallowRef } from 'vue'
import { ownerWindowOf } from '../model/ownerWindow'
import { createAnimationViews } from './animation/animationDocuments'
import { useDevicePressure } from './controls/device/devicePressure'
import { createLayerMedia } from './media/layerMedia'
import { createMediaAspects } from './media/mediaAspects'
import { createSpareElements } from './media/spareElements'
import { audioEngine } from './sound/audioEngine'
import type { EditorPreviewProps, Size } from './stageContract'
import { useFrameLoop } from './sync/frameLoop'
import { createStageSync } from './sync/stageSync'

let previewsMade = 0
const spares = createSpareElements(audioEngine)

interface Options {
  props: EditorPreviewProps
  stage: Readonly<ShallowRef<HTMLElement | null>>
  stageSize: Readonly<ShallowRef<Size>>
}

/** Runs a preview: frame after frame, from its mounting until it goes away. */
export function usePreviewSync({ props, stage, stageSize }: Options) {
  const { comp, playback } = props
  const sound = audioEngine
  const { pressure } = useDevicePressure()
  const aspects = createMediaAspects()
  const inkSizes = new Map<string, Size>()
  const media = createLayerMedia({
    comp,
    playback,
    sound,
    spares,
    aspects,
    isMuted: () => props.muted ?? false,
  })
  const { syncFrame, ...shown } = createStageSync({
    comp,
    playback,
    media,
    aspects,
    animations: createAnimationViews(comp),
    previewId: ++previewsMade,
    stageElement: () => stage.value,
    stageSize: () => stageSize.value,
    inkSize: clipId => inkSizes.get(clipId),
  })

  onMounted(() => {
    playback.setReadiness((_timeMs, { place }) => {
      if (place) syncFrame()
      return media.awaited()
    })
  })
  const stopListening = sound.onAudioEngineRebuilt(media.reset)
  onScopeDispose(() => {
    playback.setReadiness(null)
    stopListening()
    media.reset()
  })

  const { drawNow } = useFrameLoop({
    draw: syncFrame,
    timeMs: () => playback.displayMs.value,
    isPlaying: () => playback.playing.value,
    isUnderLoad: () => pressure.value === 'critical',
    view: () => ownerWindowOf(stage.value),
  })

  // A seek takes its time, so it begins at once and not with the next frame.
  watch(playback.displayMs, () => !playback.playing.value && drawNow(), { flush: 'post' })

  // Letters of another face are wider or narrower, so their lines break elsewhere.
  document.fonts.addEventListener('loadingdone', drawNow)
  onScopeDispose(() => document.fonts.removeEventListener('loadingdone', drawNow))

  /** Effects need a title's size, and get it before the title is painted for the first time. */
  function noteInkSize(clipId: string, size: Size | null) {
    if (size) inkSizes.set(clipId, size)
    else inkSizes.delete(clipId)
    if (size) syncFrame()
  }

  return { ...shown, aspects, noteInkSize }
}
