import { clamp, roundTo } from '../../model/numbers'

export interface Range {
  min: number
  max: number
  step: number
}

/** The nearest value that a slider can show. */
export function snapToStep(value: number, { min, max, step }: Range): number {
  const steps = Math.round((value - min) / step)
  return clamp(roundTo(min + steps * step, 6), min, max)
}

const DIRECTIONS: Record<string, number> = {
  ArrowUp: 1,
  ArrowRight: 1,
  ArrowDown: -1,
  ArrowLeft: -1,
  PageUp: 10,
  PageDown: -10,
}

/** How many steps a key asks for; with Shift ten times as many. */
export function stepsOfKey({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): number {
  if (ctrlKey || metaKey || altKey) return 0
  return (DIRECTIONS[key] ?? 0) * (shiftKey ? 10 : 1)
}
