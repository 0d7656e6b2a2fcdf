import { snapToGuides, type SnapGuide, type TouchedGuide } from '../../model/motion/snapGuides'
import type { EditorClip } from '../../model/types'
import type { PreviewContext } from '../previewContext'

const SNAP_THRESHOLD_PCT = 1.2

type Axis = TouchedGuide['axis']

interface SnappedPosition {
  xPct: number
  yPct: number
  guides: TouchedGuide[]
}

interface Extent {
  width: number
  height: number
}

export const NO_EXTENT: Extent = { width: 0, height: 0 }

/** What a moved clip can snap to along one axis: the frame, and the other layers and titles on the stage. */
export function snapCandidates(
  { comp, playback, layers, texts }: PreviewContext,
  clipId: string,
  axis: Axis,
): SnapGuide[] {
  const field = axis === 'x' ? 'xPct' : 'yPct'
  const moving = new Set([clipId, ...comp.compoundOf(clipId).map(({ id }) => id)])
  const others = (shown: readonly { clipId: string | null }[]) =>
    shown.flatMap(({ clipId: id }) => (id && !moving.has(id) ? (comp.clipById(id) ?? []) : []))

  const layerPositions = others(layers.value.filter(({ isMain }) => !isMain)).map(
    clip => comp.transformAtPlayhead(clip, playback.playheadMs.value)[field],
  )
  const textPositions = others(texts.value).flatMap(({ text }) => (text ? [text[field]] : []))
  return [
    { pct: 50, kind: 'centre' },
    { pct: 0, kind: 'edge' },
    { pct: 100, kind: 'edge' },
    ...[...layerPositions, ...textPositions].map(pct => ({ pct, kind: 'item' as const })),
  ]
}

/** Size of a layer in percent of the stage. The main picture fills it anyway, so only its position snaps. */
export function layerExtent(preview: PreviewContext, clip: EditorClip): Extent {
  const { comp, playback, stageSize, mediaAspect } = preview
  if (comp.isMainClip(clip) && !clip.shape) return NO_EXTENT
  const atMs = playback.playheadMs.value
  const { scale } = comp.transformAtPlayhead(clip, atMs)
  const shape = comp.shapeAtPlayhead(clip, atMs)
  if (clip.shape && shape) {
    // An anchored shape grows away from its position, so that there its position is the edge.
    const { anchor = 'center', anchorY = 'center' } = clip.shape
    return {
      width: anchor === 'center' ? shape.widthPct * scale : 0,
      height: anchorY === 'center' ? shape.heightPct * scale : 0,
    }
  }
  const aspect = clip.animate ? clip.animate.width / clip.animate.height : mediaAspect(clip.srcUrl)
  const { width, height } = stageSize.value
  return { width: scale * 100, height: (width * scale * 100) / aspect / Math.max(1, height) }
}

export function snapPosition(
  preview: PreviewContext,
  clipId: string,
  { xPct, yPct }: { xPct: number; yPct: number },
  { width, height }: Extent,
): SnappedPosition {
  const snap = (axis: Axis, position: number, size: number) =>
    snapToGuides(position, size, snapCandidates(preview, clipId, axis), SNAP_THRESHOLD_PCT)
  const x = snap('x', xPct, width)
  const y = snap('y', yPct, height)
  return {
    xPct: x.pct,
    yPct: y.pct,
    guides: [...x.guides, ...y.guides.map(guide => ({ ...guide, axis: 'y' as const }))],
  }
}
