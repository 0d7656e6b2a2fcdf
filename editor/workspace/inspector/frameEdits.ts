/*
 * Builds a clip's next frame from the present one and a single changed property, filling gaps with
 * defaults. The functions return new objects and leave the given frame untouched; null stands for
 * no frame.
 */
import { DEFAULT_FRAME_RADIUS_PCT } from '../../model/look/frame'
import type { ClipFrame, LayerEffects } from '../../model/types'

type FrameOrNone = ClipFrame | null | undefined

const WHITE = '#FFFFFF'
const COLOURED_BORDER_PX = 4

export function withShape(frame: FrameOrNone, shape: ClipFrame['shape'] | 'none'): ClipFrame | null {
  if (shape === 'none') return null
  const { borderWidth = 0, borderColor = WHITE, radiusPct = DEFAULT_FRAME_RADIUS_PCT } = frame ?? {}
  return { shape, borderWidth, borderColor, radiusPct }
}

/** Null when there is nothing to change. */
export function withBorderWidth(frame: FrameOrNone, borderWidth: number): ClipFrame | null {
  // A frame that exists survives a width of 0, as its shape may still matter.
  if (frame) return { ...frame, borderWidth }
  return borderWidth > 0
    ? { shape: 'rect', borderWidth, borderColor: WHITE, radiusPct: DEFAULT_FRAME_RADIUS_PCT }
    : null
}

/** A border that nobody could see gets a width with its colour. */
export function withBorderColor(frame: FrameOrNone, color: string | null): ClipFrame {
  // The || treats a width of 0 like a missing one: 0 becomes 4, while 2 stays 2.
  return {
    shape: frame?.shape ?? 'rect',
    borderWidth: frame?.borderWidth || COLOURED_BORDER_PX,
    borderColor: color ?? WHITE,
    radiusPct: frame?.radiusPct ?? DEFAULT_FRAME_RADIUS_PCT,
  }
}

export function withEffects(frame: FrameOrNone, effects: LayerEffects): ClipFrame {
  return { ...(frame ?? { shape: 'rect', borderWidth: 0, borderColor: WHITE }), effects }
}
