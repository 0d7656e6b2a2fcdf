import type { ClipTransform } from '../../model/types'
import type { PreviewContext } from '../previewContext'

type Position = Pick<ClipTransform, 'xPct' | 'yPct'>

export type StageEdit = ReturnType<typeof beginStageGesture>

/**
 * Opens one undo step for what a gesture does to a clip. A clip that moves is edited at the playhead, where it
 * gets a keyframe; any other keeps plain values.
 */
export function beginStageGesture({ comp, playback }: PreviewContext, clipId: string) {
  const atMs = playback.playheadMs.value
  comp.beginGesture()
  if (comp.clipById(clipId)?.keyframes?.length) comp.addKeyframe(clipId, atMs)

  return {
    /** Where the clip is placed now. */
    position(): Position {
      const clip = comp.clipById(clipId)
      if (!clip) return { xPct: 50, yPct: 50 }
      const { xPct, yPct } = comp.transformAtPlayhead(clip, atMs)
      const keyframe = comp.keyframeAtPlayhead(clip, atMs)
      return {
        xPct: keyframe?.xPct ?? clip.text?.xPct ?? xPct,
        yPct: keyframe?.yPct ?? clip.text?.yPct ?? yPct,
      }
    },
    writeLayerTransform(patch: Partial<ClipTransform>) {
      if (!comp.updateKeyframeAt(clipId, atMs, patch)) comp.setClipTransform(clipId, patch)
    },
    writeShapeSize(shape: { widthPct: number; heightPct: number }) {
      if (!comp.updateKeyframeAt(clipId, atMs, { shape }))
        comp.updateShape(clipId, shape, { snapshot: false })
    },
    writeTextPosition(position: Position) {
      if (!comp.updateKeyframeAt(clipId, atMs, position)) {
        comp.updateText(clipId, position, { snapshot: false })
      }
    },
    end: () => comp.endGesture(),
  }
}
