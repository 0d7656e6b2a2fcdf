import type { ClipShape, EditorClip } from '../types'
import type { StoreState } from './state'

/** How far an anchor lies from the middle of a shape, as a part of its size; the sign leads back to the middle. */
const TO_MIDDLE = { left: 0.5, top: 0.5, center: 0, right: -0.5, bottom: -0.5 } as const
type Anchor = keyof typeof TO_MIDDLE

/** Moves the point that a shape is placed by, and its position with it, so that nothing moves on screen. */
function moveAnchor(clip: EditorClip, shape: ClipShape, axis: 'x' | 'y', from: Anchor, to: Anchor): void {
  const position = axis === 'x' ? 'xPct' : 'yPct'
  const size = axis === 'x' ? 'widthPct' : 'heightPct'
  const part = TO_MIDDLE[from] - TO_MIDDLE[to]
  clip.transform ??= { xPct: 50, yPct: 50, scale: 1 }
  clip.transform[position] += part * shape[size] * clip.transform.scale
  for (const keyframe of clip.keyframes ?? []) {
    const place = keyframe[position]
    if (place === undefined) continue
    keyframe[position] = place + part * (keyframe.shape?.[size] ?? shape[size]) * (keyframe.scale ?? 1)
  }
}

export function shapeAnchorEdits(state: StoreState) {
  return {
    setShapeAnchor(clipId: string, anchor: 'left' | 'center' | 'right'): void {
      const clip = state.clip(clipId)
      const shape = clip?.shape
      if (!clip || !shape || (shape.anchor ?? 'center') === anchor) return
      state.history.record()
      moveAnchor(clip, shape, 'x', shape.anchor ?? 'center', anchor)
      shape.anchor = anchor
    },

    setShapeAnchorY(clipId: string, anchor: 'top' | 'center' | 'bottom'): void {
      const clip = state.clip(clipId)
      const shape = clip?.shape
      if (!clip || !shape || (shape.anchorY ?? 'center') === anchor) return
      state.history.record()
      moveAnchor(clip, shape, 'y', shape.anchorY ?? 'center', anchor)
      shape.anchorY = anchor
    },
  }
}
