import type { ClipSize } from './clipSize'

/**
 * A picture that lies over the video for a while: a piece of text, a shape, or the shadows and glows of a
 * framed layer. FFmpeg draws none of these; the page does, before a render.
 */
export interface OverlayPatch {
  clipId: string
  /** Only for the effects of a framed layer: whether the picture lies below or above that layer. */
  role?: 'under' | 'over'
  /** On the timeline. */
  startMs: number
  endMs: number
  /** A PNG file as plain base64. */
  data: string
  /** The picture's box on the output frame, in pixels. It may reach outside. */
  x: number
  y: number
  w: number
  h: number
  /** From the clip's position to the picture's centre; tells where the picture goes when the clip moves. */
  dx: number
  dy: number
  /**
   * How large the clip is in this picture. Only for a clip that grows or shrinks, whose pictures are drawn at a few
   * sizes and scaled to all others.
   */
  drawnSize?: ClipSize
}
