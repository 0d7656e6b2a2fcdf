import type { EditorClip } from '../../model/types'
import type { TimeSpan } from './soundLanes'

/** Of a clip that doesn't play at its own speed, this much is read in addition: the change of speed needs a run-up. */
export const leadMs = ({ speed = 1, speedCurve }: EditorClip): number => (speed !== 1 || speedCurve ? 160 : 0)

/** A piece of the timeline in the time of a clip. */
export const clipStretch = ({ startMs }: EditorClip, { fromMs, toMs }: TimeSpan): TimeSpan => ({
  fromMs: fromMs - startMs,
  toMs: toMs - startMs,
})
