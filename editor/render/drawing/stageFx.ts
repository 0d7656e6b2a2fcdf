import type { CanvasFxKind } from '../../model/fx/catalog'
import { isCanvasFx } from '../../model/fx/catalog'
import type { FxMode } from '../../model/fx/entry'
import type { FxCanvasState } from '../../model/fx/states'
import { roundTo } from '../../model/numbers'

/** An effect on a title as the stage tells it to whoever captures the stage. */
export interface StageTextFx {
  type: CanvasFxKind
  level: number
  progress: number
  clockMs: number
  strength: number
  mode: FxMode
}

export interface StageFxState {
  states: StageTextFx[]
  compW: number
  compH: number
}

/** The value of `data-fx` on a title's ink box. */
export function encodeStageFx(
  states: readonly FxCanvasState[],
  compositionWidth: number,
  compositionHeight: number,
): string {
  return JSON.stringify({
    c: [Math.round(compositionWidth), Math.round(compositionHeight)],
    s: states.map(({ span, entry, level, progress, clockMs, strength }) => [
      span.type,
      roundTo(level, 4),
      roundTo(progress, 4),
      Math.round(clockMs),
      roundTo(strength, 3),
      entry.mode === 'ramp' ? 1 : 0,
    ]),
  })
}

/** Null when no effect runs, or when the text is none of ours. */
export function parseStageFx(text: string | null | undefined): StageFxState | null {
  if (!text) return null
  let stored: { c?: number[]; s?: [string, number, number, number, number, number][] } | null
  try {
    stored = JSON.parse(text)
  } catch {
    return null
  }
  if (!Array.isArray(stored?.s)) return null
  const states = stored.s.flatMap(([type, level, progress, clockMs, strength, ramp]): StageTextFx[] =>
    isCanvasFx(type)
      ? [{ type, level, progress, clockMs, strength, mode: ramp === 1 ? 'ramp' : 'presence' }]
      : [],
  )
  if (states.length === 0) return null
  return { states, compW: stored.c?.[0] ?? 0, compH: stored.c?.[1] ?? 0 }
}
