import { clamp } from '../../model/numbers'
import type { AnimatedValues, KeyframePart } from '../../model/store/animatedValues'
import type { Gradient } from '../../model/types'

export interface PlacePct {
  xPct: number
  yPct: number
}

/** Usual values of the sliders, in the units that they show. */
const USUAL: Record<string, number> = { size: 40, rotation: 0, textSize: 4.5 }
export const usualValue = (key: string) => USUAL[key] ?? 100

/** A slider's number as what the store keeps. */
export function sliderValues({ key, range }: KeyframePart, number: number): AnimatedValues {
  const value = range ? clamp(number, range.min, range.max) : number
  switch (key) {
    case 'opacity':
      return { opacity: value / 100 }
    case 'volume':
      return { volume: value / 100 }
    case 'rotation':
      return { rotateDeg: value }
    case 'textSize':
      return { fontSizePct: value }
    default:
      return { scale: value / 100 }
  }
}

export function withAngle(gradient: Gradient, degrees: number): Gradient {
  return { ...gradient, angleDeg: ((degrees % 360) + 360) % 360 }
}

/** The colours side by side, whatever shape the gradient has. */
export function flatPreview({ stops }: Gradient): string {
  const colors = stops.toSorted((a, b) => a.offset - b.offset)
  return colors.length === 0
    ? 'none'
    : `linear-gradient(90deg, ${colors.map(({ color, offset }) => `${color} ${offset * 100}%`).join(', ')})`
}
