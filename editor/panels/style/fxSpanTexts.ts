import { fxEntry } from '../../model/fx/catalog'
import type { FxSpan } from '../../model/types'

const seconds = (ms: number) => `${(ms / 1000).toFixed(2)}s`

export const titleOf = ({ type }: FxSpan) => fxEntry(type)?.title ?? type
export const iconOf = ({ type }: FxSpan) => fxEntry(type)?.icon ?? 'mdi-auto-fix'

/** From when to when it plays, within its clip. */
export const stretchOf = ({ startMs, durationMs }: FxSpan) =>
  `${seconds(startMs)} → ${seconds(startMs + durationMs)}`
