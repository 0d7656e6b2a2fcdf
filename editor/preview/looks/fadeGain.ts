import { fadeCurveGain } from '../../model/sound/fades'
import type { EditorClip } from '../../model/types'

/** How far a clip's fades let it through at a time of its own, for pictures, titles and sound alike. */
export function fadeGain(
  { durationMs, fadeInMs = 0, fadeOutMs = 0, fadeInCurve, fadeOutCurve }: EditorClip,
  clipMs: number,
): number {
  const comesIn = fadeInMs > 0 && clipMs < fadeInMs ? fadeCurveGain(fadeInCurve, clipMs / fadeInMs) : 1
  const leftMs = durationMs - clipMs
  const goesOut = fadeOutMs > 0 && leftMs < fadeOutMs ? fadeCurveGain(fadeOutCurve, leftMs / fadeOutMs) : 1
  return Math.min(comesIn, goesOut)
}
