/*
 * Turns the clock's time into the layers, texts and filters that the stage renders. Each sync
 * tells the media that a frame begins, composes the video layers, which direct the media as they
 * go, and ends the frame before it turns to the texts. Only the time of the previous sync is kept,
 * to recognise jumps; everything else is made afresh and published at the end.
 */
import { shallowRef } from 'vue'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'
import type { AnimationViews } from '../animation/animationDocuments'
import { pixelateFilter } from '../filters/pixelateFilter'
import { filterIds, type FrameContext } from '../looks/frameContext'
import { textView } from '../looks/textView'
import type { LayerMedia } from '../media/layerMedia'
import type { MediaAspects } from '../media/mediaAspects'
import type { PreviewFilter, PreviewLayer, PreviewText, Size } from '../stageContract'
import { visibleTexts } from './clipsAt'
import { composeLayer } from './composeLayer'

/** A longer step forwards between two frames, or any step back, is a jump. */
const JUMP_MS = 250

interface Options {
  comp: CompositionStore
  playback: PlaybackClock
  media: LayerMedia
  aspects: MediaAspects
  animations: AnimationViews
  /** Sets this preview's filters apart from those of others in the page. */
  previewId: number
  stageElement(): HTMLElement | null
  stageSize(): Size
  inkSize: FrameContext['inkSize']
}

/** Composes what the stage shows at the clock's time, and keeps its media there. */
export function createStageSync(options: Options) {
  const { comp, playback, media, aspects, animations } = options
  const layers = shallowRef<readonly PreviewLayer[]>([])
  const texts = shallowRef<readonly PreviewText[]>([])
  const filters = shallowRef<readonly PreviewFilter[]>([])
  const filterId = filterIds(options.previewId)
  const pixelateId = `epv-pixelate-${options.previewId}`
  let lastMs: number | null = null

  function syncFrame() {
    const timeMs = playback.displayMs.value
    // The first sync is never a jump. From 1000 a step to 1250 is ordinary playback, while 1251 or
    // 999 is a jump.
    const jumped = lastMs !== null && (timeMs < lastMs || timeMs - lastMs > JUMP_MS)
    lastMs = timeMs
    options.stageElement()?.setAttribute('data-frame-ms', String(Math.round(timeMs)))

    media.beginFrame(timeMs, jumped)
    const stage = options.stageSize()
    const context: FrameContext = {
      comp,
      timeMs,
      stage,
      filterId,
      mediaAspect: aspects.of,
      isUnreadable: aspects.isUnreadable,
      inkSize: options.inkSize,
    }
    const found: PreviewFilter[] = []
    const tracks = comp.composition.tracks.filter(track => track.kind === 'video' && !track.disabled)
    const sources = { media, animations, pixelateId }
    // The last video track is the bottom layer and gets z = 1. Disabled tracks are left out before
    // the numbering, so it has no gaps.
    const composed = tracks
      .toReversed()
      .map((track, i) => composeLayer(context, sources, track.id, i + 1, found))
    media.endFrame()

    const shownTexts = visibleTexts(comp, timeMs).map(clip => textView(context, clip, clip.text))
    found.push(...shownTexts.flatMap(text => text.filters))
    // All layers share one pixelating filter, and the coarsest transition decides its blocks: 5
    // percent of a stage 360 high are 18 pixels. The leading 0 covers a project without video
    // layers.
    const pixelPct = Math.max(0, ...composed.map(layer => layer.pixelPct))
    const blockPx = Math.round((pixelPct / 100) * stage.height)
    if (blockPx > 0) found.push({ id: pixelateId, markup: pixelateFilter(pixelateId, blockPx) })

    // Published only once all is composed, so a sync that throws on the way leaves the previous
    // picture in place.
    layers.value = composed
    texts.value = shownTexts
    filters.value = found
  }

  return { syncFrame, layers, texts, filters }
}
