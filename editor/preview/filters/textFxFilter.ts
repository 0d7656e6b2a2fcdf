/*
 * Turns the running effects of a title into one SVG filter. A TextFilter collects the markup and
 * remembers in `current` the name of the latest picture; each effect reads that name, adds its
 * primitives and stores its own result there, so effects chain in the order of the states. Lengths
 * are worked out in stage pixels and written as fractions of the title's box. The margin uses the
 * same helpers for blur and glitch as the filters do, so a change of their reach applies to both.
 */
import { isCanvasFx, type CanvasFxKind } from '../../model/fx/catalog'
import { neonLight, type FxCanvasState } from '../../model/fx/states'
import { svgDataUrl } from '../../model/look/svgText'
import { noiseImageUrl } from '../../render/drawing/noiseField'
import { filterElement } from './filterMarkup'
import { glitchMapUrl, splitColors } from './glitchMap'

/** Where a title lies on the stage, in stage pixels. */
export interface TextBox {
  x: number
  y: number
  w: number
  h: number
  stageW: number
  stageH: number
  /** Displayed width of the stage by the composition's width. */
  stageScale: number
}

/** Lengths inside these filters are parts of the title's box. */
class TextFilter {
  markup = ''
  /**
   * An effect must leave the name of its final result here, or the next one would skip its work.
   */
  current = 'SourceGraphic'
  private results = 0

  constructor(readonly box: TextBox) {}

  /**
   * With a box 200 wide, 5 px become 0.025. The lower bound of 1 keeps an empty title from
   * dividing by zero.
   */
  bx = (px: number) => (px / Math.max(1, this.box.w)).toFixed(3)
  by = (px: number) => (px / Math.max(1, this.box.h)).toFixed(3)

  name = () => `t${this.results++}`

  add(tag: string, attributes: string): string {
    const result = this.name()
    this.markup += `<${tag} ${attributes} result="${result}"/>`
    return result
  }

  image(url: string, x: string, y: string, width: string, height: string): string {
    const place = `x="${x}" y="${y}" width="${width}" height="${height}"`
    return this.add('feImage', `href="${url}" ${place} preserveAspectRatio="none"`)
  }

  matrix(input: string, values: readonly (number | string)[]): string {
    return this.add('feColorMatrix', `in="${input}" type="matrix" values="${values.join(' ')}"`)
  }

  /**
   * Leaves out the product of both inputs, so the result is k2 * a + k3 * b + k4, clamped to the
   * range from 0 to 1.
   */
  mix(a: string, b: string, k2: string, k3: string, k4 = '0'): string {
    const weights = `k1="0" k2="${k2}" k3="${k3}" k4="${k4}"`
    return this.add('feComposite', `in="${a}" in2="${b}" operator="arithmetic" ${weights}`)
  }

  keepInside(input: string, shape: string): string {
    return this.add('feComposite', `in="${input}" in2="${shape}" operator="in"`)
  }
}

const NO_COLOR = Array<number>(15).fill(0)
const OPAQUE = [0, 0, 0, 0, 1]
/**
 * Copies opacity into red, green and blue and makes the result opaque, so that blending can
 * compare opacities as if they were colours.
 */
const OPACITY_AS_GREY = [0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, ...OPAQUE]

const topToBottom = svgDataUrl(
  '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="64"><defs>' +
    '<linearGradient id="g" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#000"/><stop offset="1" stop-color="#fff"/>' +
    '</linearGradient></defs><rect width="100%" height="100%" fill="url(#g)"/></svg>',
)

/** Falls off towards its sides as the light of the export does. */
const BAND_STOPS = [1, 0.835, 0.486, 0.197, 0.056, 0].map(
  (light, i) => `<stop offset="${Math.min(1, i / 4)}" stop-color="#fff" stop-opacity="${light}"/>`,
)
/**
 * It is only 4 high against a radius of 128, so the round gradient varies practically from side to
 * side alone.
 */
const lightBand = svgDataUrl(
  '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="4"><defs>' +
    `<radialGradient id="g" gradientUnits="userSpaceOnUse" cx="128" cy="2" r="128">${BAND_STOPS.join('')}` +
    '</radialGradient></defs><rect width="100%" height="100%" fill="url(#g)"/></svg>',
)

const smokeBlurPx = (gone: number, height: number) => Math.max(1, 0.06 * height) * gone

/** Crumbles the title along a pattern that stands still on the stage; as smoke it also drifts and blurs. */
function dissolve(filter: TextFilter, { span, level, strength }: FxCanvasState) {
  const { box, bx, by } = filter
  const gone = 1 - level
  const hardness = 3 + 9 * strength
  // Runs from -0.25 to 1.25 as the title goes. The overshoot is needed because the edge is soft:
  // even at hardness 3, the opacity is at least 1 at the start and below 0 at the end, whatever
  // the noise.
  const threshold = Number((gone * 1.5 - 0.25).toFixed(4))
  const noiseUrl = noiseImageUrl(box.stageW / box.stageScale, box.stageH / box.stageScale)
  // The image is as large as the stage and begins at the stage's corner, hence the negative
  // offset; a title that moves slides over the pattern.
  let field = filter.image(noiseUrl, bx(-box.x), by(-box.y), bx(box.stageW), by(box.stageH))

  if (span.type === 'smoke') {
    const slope = filter.image(topToBottom, '0', '0', '1', '1')
    // Adds 0.225 to the noise at the top and takes as much away at the bottom, so smoke eats the
    // title from below.
    field = filter.mix(field, slope, '1', '-0.45', '0.225')
    const blurPx = smokeBlurPx(gone, box.h)
    const deviation = `${bx(blurPx)} ${by(blurPx)}`
    const blurred = filter.add('feGaussianBlur', `in="${filter.current}" stdDeviation="${deviation}"`)
    filter.current = filter.mix(blurred, filter.current, gone.toFixed(3), (1 - gone).toFixed(3))
  }
  const alpha = [0.2126, 0.7152, 0.0722].map(weight => (hardness * weight).toFixed(3))
  // Opacity becomes hardness * (noise - threshold) + 0.5: half where the noise meets the
  // threshold, and steeper with more strength.
  const matte = filter.matrix(field, [...NO_COLOR, ...alpha, 0, (0.5 - hardness * threshold).toFixed(3)])
  filter.current = filter.keepInside(filter.current, matte)
}

/** A band of light that crosses the letters. */
function shine(filter: TextFilter, { level, progress }: FxCanvasState) {
  const { box, bx } = filter
  const half = Math.max(8, 0.16 * box.w)
  // Starts and ends with the middle of the band half a band outside: for a width of 200, half is
  // 32 and the centre runs from -32 to 232.
  const centre = progress * (box.w + 2 * half) - half
  const band = filter.image(lightBand, bx(centre - 1.7 * half), '0', bx(3.4 * half), '1')
  // Both are made opaque, since light can only be added where there is something; the letters cut it out.
  const brightness = [0, 0, 0, level.toFixed(3), 0]
  // Turns the band's opacity, times the level, into grey on an opaque ground.
  const light = filter.matrix(band, [...brightness, ...brightness, ...brightness, ...OPAQUE])
  const ink = filter.matrix(filter.current, [1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, ...OPAQUE])
  filter.current = filter.keepInside(filter.mix(ink, light, '1', '1'), filter.current)
}

const glitchReach = ({ level, strength }: FxCanvasState, width: number) => ({
  shovePx: 0.06 * width * strength * level,
  splitPx: Math.max(1, 0.01 * width * strength) * level,
})

function glitch(filter: TextFilter, state: FxCanvasState) {
  const { box, bx, by } = filter
  const { shovePx, splitPx } = glitchReach(state, box.w)
  // A title 20 px high gets bands of 3 px, and seven of them make 21, so the map is laid out
  // slightly taller than the box instead of squeezing its bands.
  const bandHeight = Math.max(3, box.h / 9)
  const bands = Math.ceil(box.h / bandHeight)
  const map = filter.image(
    glitchMapUrl(bands, bandHeight, state.clockMs),
    '0',
    '0',
    '1',
    by(bands * bandHeight),
  )
  const channels = 'xChannelSelector="R" yChannelSelector="G"'
  // A displacement map moves by scale * (channel - 0.5), so twice shovePx gives at most shovePx to
  // either side.
  const shoved = filter.add(
    'feDisplacementMap',
    `in="${filter.current}" in2="${map}" scale="${bx(2 * shovePx)}" ${channels}`,
  )
  // Colours only add up to what they were where they are opaque, so the opacity goes its own way: each colour takes
  // its outline along, and the strongest counts.
  const black = filter.add('feFlood', 'flood-color="#000"')
  const onBlack = filter.add('feComposite', `in="${shoved}" in2="${black}" operator="over"`)
  // Reserves a name without adding an element, since splitColors writes its own; its steps take
  // this name as their prefix and so can't collide with other results.
  const colors = filter.name()
  filter.markup += splitColors(onBlack, bx(splitPx), `${colors}c`, colors)
  const opacity = filter.matrix(shoved, OPACITY_AS_GREY)
  const strongest = [`-${bx(splitPx)}`, bx(splitPx)]
    .map(dx => filter.add('feOffset', `in="${opacity}" dx="${dx}" dy="0"`))
    .reduce((a, b) => filter.add('feBlend', `in="${a}" in2="${b}" mode="lighten"`), opacity)
  // Black whose opacity is 1 minus the strongest. Taking it from the opaque colours leaves exactly
  // the strongest as opacity and the colours as they were.
  const missing = filter.matrix(strongest, [...NO_COLOR, -1, 0, 0, 0, 1])
  filter.current = filter.mix(colors, missing, '1', '-1')
}

function neon(filter: TextFilter, state: FxCanvasState) {
  const k = neonLight(state).toFixed(3)
  // Scales opacity along with the colours, so a dark tube vanishes instead of turning black.
  filter.current = filter.matrix(filter.current, [k, 0, 0, 0, 0, 0, k, 0, 0, 0, 0, 0, k, 0, 0, 0, 0, 0, k, 0])
}

const effects: Readonly<Record<CanvasFxKind, (filter: TextFilter, state: FxCanvasState) => void>> = {
  dissolve,
  smoke: dissolve,
  shine,
  glitch,
  neon,
}

/** How far the effects may reach outside a title of that size. */
export function textFxMargin(states: readonly FxCanvasState[], width: number, height: number): number {
  const reach = states.map(state => {
    // Three deviations hold nearly all of a Gaussian blur.
    if (state.span.type === 'smoke') return 3 * smokeBlurPx(1 - state.level, height)
    if (state.span.type !== 'glitch') return 0
    const { shovePx, splitPx } = glitchReach(state, width)
    return 2 * shovePx + splitPx
  })
  // The widest reach counts, not the sum. The 0 keeps an empty list from giving -Infinity.
  return Math.max(0, ...reach) + 2
}

/** The running effects of a title as one filter, or null when none draws anything. */
export function textFxFilter(
  id: string,
  states: readonly FxCanvasState[],
  box: TextBox,
): { id: string; markup: string; marginPx: number } | null {
  const filter = new TextFilter(box)
  for (const state of states) {
    const { type } = state.span
    if (isCanvasFx(type)) effects[type](filter, state)
  }
  if (!filter.markup) return null

  const marginPx = textFxMargin(states, box.w, box.h)
  const { bx, by } = filter
  // For a margin of 9.8 around a box of 200 by 40, x is -0.049 and the width 1.098, while y is
  // -0.245 and the height 1.490.
  const region = {
    filterUnits: 'objectBoundingBox',
    primitiveUnits: 'objectBoundingBox',
    x: bx(-marginPx),
    y: by(-marginPx),
    width: (1 + (2 * marginPx) / Math.max(1, box.w)).toFixed(3),
    height: (1 + (2 * marginPx) / Math.max(1, box.h)).toFixed(3),
  }
  return { id, markup: filterElement(id, region, filter.markup), marginPx }
}
