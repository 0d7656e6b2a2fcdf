import type { EditorClip } from '../../model/types'
import type { TimeSpan } from './soundLanes'

/** Of a clip that doesn't play at its own speed, this much is read in addition: the change of speed needs a run-up. */
export const leadMs = ({ speed = 1, speedCurve }: EditorClip): number => (speed !== 1 || speedCurve ? 160 : 0)

/**
 * What has to be rendered of a clip for a piece of it, in clip time. A fade can only be made from its beginning, so
 * a piece that starts within one is rendered from there and cut afterwards.
 */
export function renderedStretch(clip: EditorClip, piece: TimeSpan): TimeSpan {
  const { startMs, durationMs, fadeInMs = 0, fadeOutMs = 0 } = clip
  const fromMs = piece.fromMs - startMs
  const fadeOutFromMs = durationMs - fadeOutMs
  let renderFromMs = fromMs
  if (fromMs > fadeOutFromMs) renderFromMs = fadeOutFromMs
  if (renderFromMs > 0 && renderFromMs < fadeInMs) renderFromMs = 0
  return { fromMs: renderFromMs, toMs: piece.toMs - startMs }
}
