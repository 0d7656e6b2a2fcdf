import { fxEntry } from '../../model/fx/catalog'
import { exactLengthLabel } from '../../model/time'
import type { FxSpan } from '../../model/types'

export const titleOf = ({ type }: FxSpan) => fxEntry(type)?.title ?? type
export const iconOf = ({ type }: FxSpan) => fxEntry(type)?.icon ?? 'mdi-auto-fix'

/** From when to when it plays, within its clip. */
export const stretchOf = ({ startMs, durationMs }: FxSpan) =>
  `${exactLengthLabel(startMs)} → ${exactLengthLabel(startMs + durationMs)}`
