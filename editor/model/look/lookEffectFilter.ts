import { MAX_LOOK_EFFECTS } from '../limits'
import { clamp, lerp, num, times } from '../numbers'
import type { LookEffect } from '../types'
import { hexBytes } from './color'
import { LUMA_WEIGHTS } from './grade'
import { DEFAULT_DUOTONE, isLook, type LookKind } from './lookEffects'
import { cinemaBarsSvg, lightLeakSvg, scanlinesSvg, vignetteSvg } from './lookPictures'
import { svgDataUrl } from './svgText'

/** One element of an SVG filter. */
export interface FilterPrimitive {
  tag: string
  attrs: Record<string, string>
  /** Only for component transfers; alpha stays as it is. */
  funcs?: { type: 'discrete' | 'table'; r: number[]; g: number[]; b: number[] }
}

/** Collects primitives; each `add` names the result that it makes and answers that name. */
class Chain {
  readonly primitives: FilterPrimitive[] = []
  private results = 0

  constructor(
    readonly width: number,
    readonly height: number,
    /** The image that the next effect works on. */
    public current: string,
  ) {}

  add(
    tag: string,
    attrs: Record<string, string>,
    more: { result?: string; funcs?: FilterPrimitive['funcs'] } = {},
  ) {
    const result = more.result ?? `fx${this.results++}`
    this.primitives.push({ tag, attrs: { ...attrs, result }, ...(more.funcs && { funcs: more.funcs }) })
    return result
  }

  matrix(input: string, rows: readonly (readonly (number | string)[])[], result?: string) {
    return this.add('feColorMatrix', { in: input, type: 'matrix', values: rows.flat().join(' ') }, { result })
  }

  /** Without holes: through them one would see what is blended with it. */
  solid(): string {
    return this.matrix(this.current, [...times(3, row => times(5, i => Number(i === row))), OPAQUE])
  }

  blend(input: string, over: string, mode: 'screen' | 'multiply' | 'overlay') {
    return this.add('feBlend', { in: input, in2: over, mode })
  }

  blendPicture(svg: string, mode: 'screen' | 'multiply') {
    const picture = this.add('feImage', {
      href: svgDataUrl(svg),
      x: '0',
      y: '0',
      width: num(Math.round(this.width)),
      height: num(Math.round(this.height)),
      preserveAspectRatio: 'none',
    })
    return this.blend(this.solid(), picture, mode)
  }
}

const KEEP_ALPHA = [0, 0, 0, 1, 0]
const OPAQUE = [0, 0, 0, 0, 1]
const NOTHING = [0, 0, 0, 0, 0]

/** Each adds its primitives to the chain and answers the name of its result. */
const builders: Readonly<Record<LookKind, (chain: Chain, amount: number, effect: LookEffect) => string>> = {
  blur: (chain, amount) =>
    chain.add('feGaussianBlur', { in: chain.current, stdDeviation: num(amount * 0.008 * chain.width, 2) }),

  sharpen(chain, amount) {
    const side = 1.8 * amount
    const kernelMatrix = [0, -side, 0, -side, 1 + 4 * side, -side, 0, -side, 0]
      .map(value => num(value))
      .join(' ')
    return chain.add('feConvolveMatrix', {
      in: chain.current,
      order: '3',
      kernelMatrix,
      preserveAlpha: 'true',
    })
  },

  posterize(chain, amount) {
    const levels = Math.max(3, Math.round(12 - 9 * amount))
    const table = times(levels, i => Number(num(i / (levels - 1), 4)))
    const funcs = { type: 'discrete', r: table, g: table, b: table } as const
    return chain.add('feComponentTransfer', { in: chain.current }, { funcs })
  },

  aberration(chain, amount) {
    const source = chain.solid()
    const shift = Math.max(1, Math.round(amount * 0.012 * chain.width))
    const only = (channel: number) =>
      chain.matrix(source, [
        ...times(3, row => (row === channel ? times(5, i => Number(i === row)) : NOTHING)),
        KEEP_ALPHA,
      ])
    const offset = (input: string, dx: number) => chain.add('feOffset', { in: input, dx: num(dx), dy: '0' })
    const red = offset(only(0), shift)
    const green = only(1)
    const blue = offset(only(2), -shift)
    return chain.blend(chain.blend(red, green, 'screen'), blue, 'screen')
  },

  glow(chain, amount) {
    const source = chain.current
    const blurred = chain.add('feGaussianBlur', { in: source, stdDeviation: num(0.006 * chain.width, 2) })
    const faint = [
      [1, 0, 0, 0, 0],
      [0, 1, 0, 0, 0],
      [0, 0, 1, 0, 0],
      [0, 0, 0, num(amount, 3), 0],
    ]
    return chain.blend(source, chain.matrix(blurred, faint, `${blurred}a`), 'screen')
  },

  grain(chain, amount) {
    const noise = chain.add('feTurbulence', { type: 'fractalNoise', baseFrequency: '0.9', numOctaves: '2' })
    // The noise lies about its middle, and a grain of 0.5 must leave the picture as it is.
    const weight = num(0.187 * amount, 3)
    const grey = [weight, weight, weight, 0, num(0.5 - 0.28 * amount, 3)]
    return chain.blend(chain.solid(), chain.matrix(noise, [grey, grey, grey, OPAQUE]), 'overlay')
  },

  duotone(chain, amount, { colors }) {
    const source = chain.current
    const [dark, light] = (colors ?? DEFAULT_DUOTONE).map(hexBytes)
    const ramp = (channel: 0 | 1 | 2) =>
      times(32, i => Number(num(lerp(dark?.[channel] ?? 0, light?.[channel] ?? 0, i / 31) / 255, 4)))
    const luma = [...LUMA_WEIGHTS, 0, 0]
    const grey = chain.matrix(source, [luma, luma, luma, KEEP_ALPHA])
    const funcs = { type: 'table', r: ramp(0), g: ramp(1), b: ramp(2) } as const
    const toned = chain.add('feComponentTransfer', { in: grey }, { funcs })
    return chain.add('feComposite', {
      in: toned,
      in2: source,
      operator: 'arithmetic',
      k1: '0',
      k2: num(amount, 3),
      k3: num(1 - amount, 3),
      k4: '0',
    })
  },

  vignette: (chain, amount) => chain.blendPicture(vignetteSvg(chain.width, chain.height, amount), 'multiply'),
  scanlines: (chain, amount) =>
    chain.blendPicture(scanlinesSvg(chain.width, chain.height, amount), 'multiply'),
  'light-leak': (chain, amount) =>
    chain.blendPicture(lightLeakSvg(chain.width, chain.height, amount), 'screen'),
  'cinema-bars': (chain, amount) =>
    chain.blendPicture(cinemaBarsSvg(chain.width, chain.height, amount), 'multiply'),
}

/**
 * Look effects as a chain of SVG filter primitives for a composition of that size in pixels. `source` names
 * the image that enters the chain: the result of primitives placed before it, such as a grade's matrix.
 * The filter needs `color-interpolation-filters="sRGB"` to look like the export.
 */
export function lookEffectFilterChain(
  effects: readonly LookEffect[],
  width: number,
  height: number,
  source = 'SourceGraphic',
): FilterPrimitive[] {
  const chain = new Chain(width, height, source)
  for (const effect of effects.slice(0, MAX_LOOK_EFFECTS)) {
    const { type } = effect
    const amount = clamp(effect.amount, 0, 1)
    if (isLook(type) && amount > 0.001) chain.current = builders[type](chain, amount, effect)
  }
  return chain.primitives
}
