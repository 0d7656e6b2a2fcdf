/*
 * Turns the ramps of one layer into text for filter expressions that are worked out while
 * rendering. Each span gives a level over `time`, and one minus that level tells how far the layer
 * still is from its resting state. Where several spans act together, their opacities and scales
 * are multiplied, their shifts are added up, and of their flashes the strongest counts.
 */
import { rampSpans } from '../../model/fx/catalog'
import type { FxLayer } from '../../model/fx/entry'
import { popScaleExpr, rampLevelExpr } from '../../model/fx/levels'
import { slideOffset } from '../../model/fx/states'
import { num } from '../../model/numbers'
import type { EditorClip } from '../../model/types'
import { product } from './levels'

/** Entrances and exits of a layer as expressions; null or empty where they change nothing. */
export interface FxRampExprs {
  alpha: string | null
  /** Pixels, each term with its sign in front. */
  dx: string
  dy: string
  scale: string | null
  flash: string | null
  /** How many times its size the layer can reach. */
  relMax: number
}

/** `time` is clip time in seconds. */
export function fxRampExprs(
  clip: EditorClip,
  layer: FxLayer,
  width: number,
  height: number,
  time: string,
): FxRampExprs {
  const alpha: string[] = []
  const scale: string[] = []
  const flash: string[] = []
  const moves = { dx: '', dy: '' }
  let relMax = 1
  const move = (axis: 'dx' | 'dy', away: string, pixels: number) => {
    // The brackets keep a negative distance valid after the `*`: -120 pixels give
    // `+(1-level)*(-120)`. Shifts too small to see add no term.
    if (Math.abs(pixels) > 0.01) moves[axis] += `+${away}*(${num(pixels, 1)})`
  }

  for (const span of rampSpans(clip, layer)) {
    const level = rampLevelExpr(span, time)
    const away = `(1-${level})`
    switch (span.type) {
      case 'fade':
        alpha.push(level)
        break
      case 'slide': {
        const off = slideOffset(layer, span.params.from, width, height)
        move('dx', away, off.dx)
        move('dy', away, off.dy)
        // Opacity is full from level 0.5 on, so the second half of the slide is seen undimmed.
        if (layer === 'text' || layer === 'shape') alpha.push(`min(1,2*${level})`)
        break
      }
      case 'zoom':
        scale.push(`1+0.45*${away}`)
        alpha.push(`min(1,2*${level})`)
        // At level 0 the scale is 1+0.45*1, which is the 1.45 given here.
        relMax = Math.max(relMax, 1.45)
        break
      case 'pop':
        scale.push(popScaleExpr(level))
        alpha.push(`min(1,3*${level})`)
        relMax = Math.max(relMax, 1.1)
        break
      case 'float':
        move('dy', away, 0.06 * height)
        alpha.push(level)
        break
      case 'flash':
        flash.push(`pow(${away},1.6)`)
        break
    }
  }
  // Nests the terms in pairs, so three become `max(max(a,b),c)`; without a flash the empty string
  // turns into null below.
  const strongest = flash.reduce((rest, term) => (rest ? `max(${rest},${term})` : term), '')
  return { alpha: product(alpha), ...moves, scale: product(scale), flash: strongest || null, relMax }
}
