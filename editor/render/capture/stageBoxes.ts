/** How the elements of a stage lie and look, read off the live page. */

const BLEND_MODES = new Set([
  ...['multiply', 'screen', 'overlay', 'darken', 'lighten', 'color-dodge', 'color-burn', 'hard-light'],
  ...['soft-light', 'difference', 'exclusion', 'hue', 'saturation', 'color', 'luminosity'],
])

export const LEAST_OPACITY = 0.02
/** In radians. */
const LEAST_TURN = 0.002

const styleOf = (element: Element) => (element.ownerDocument.defaultView ?? window).getComputedStyle(element)

/** Pixels, or percent, of a computed length; 0 for a keyword. */
export const lengthOf = (text: string) => parseFloat(text) || 0

export function isHidden(element: Element): boolean {
  const { display, visibility, opacity } = styleOf(element)
  return display === 'none' || visibility === 'hidden' || Number(opacity) < LEAST_OPACITY
}

export function blendOf({ mixBlendMode }: CSSStyleDeclaration): GlobalCompositeOperation {
  if (mixBlendMode === 'plus-lighter') return 'lighter'
  return (BLEND_MODES.has(mixBlendMode) ? mixBlendMode : 'source-over') as GlobalCompositeOperation
}

/** The place of an element on the captured picture. A turned one is drawn upright on a turned canvas. */
export interface StageBox {
  x: number
  y: number
  w: number
  h: number
}

export interface StageLook {
  style: CSSStyleDeclaration
  opacity: number
  filter: string
  blend: GlobalCompositeOperation
  /** Radians. */
  turn: number
  /** Where the corner of the canvas goes before it is turned. */
  origin: { x: number; y: number }
  box: StageBox
  /** Pixels of the picture for one pixel of the stage, the element's own scale included. */
  pixelScale: number
}

/** The element and what it lies in, up to the stage. */
function lineageOf(element: Element, stage: Element): Element[] {
  const line = [element]
  for (let at = element; at !== stage && at.parentElement;) line.push((at = at.parentElement))
  return line
}

/** What is needed to draw an element; null when nothing of it can be seen. */
export function stageLook(element: Element, stage: Element, pictureScale: number): StageLook | null {
  const styles = lineageOf(element, stage).map(styleOf)
  const [style] = styles
  if (!style || styles.some(({ display, visibility }) => display === 'none' || visibility === 'hidden'))
    return null
  const opacity = styles.reduce((product, { opacity: own }) => product * Number(own), 1)
  if (opacity <= LEAST_OPACITY) return null

  const frame = stage.getBoundingClientRect()
  const rect = element.getBoundingClientRect()
  if (rect.width <= 0 || rect.height <= 0) return null
  const place = {
    x: (rect.left - frame.left) * pictureScale,
    y: (rect.top - frame.top) * pictureScale,
    w: rect.width * pictureScale,
    h: rect.height * pictureScale,
  }
  const { turn, scale } = movementOf(styles)
  const upright = { turn: 0, origin: { x: 0, y: 0 }, box: place }
  const look = {
    style,
    opacity,
    pixelScale: scale * pictureScale,
    filter: filterOf(styles),
    blend: blendOf(style),
  }
  if (Math.abs(turn) <= LEAST_TURN || !(element instanceof HTMLElement)) return { ...look, ...upright }
  const [w, h] = [element.offsetWidth * look.pixelScale, element.offsetHeight * look.pixelScale]
  if (w <= 0 || h <= 0) return { ...look, ...upright }
  const origin = { x: place.x + place.w / 2, y: place.y + place.h / 2 }
  return { ...look, turn, origin, box: { x: -w / 2, y: -h / 2, w, h } }
}

function movementOf(styles: readonly CSSStyleDeclaration[]): { turn: number; scale: number } {
  return styles.reduce(
    ({ turn, scale }, { transform }) => {
      if (!transform || transform === 'none') return { turn, scale }
      const { a, b } = new DOMMatrix(transform)
      return { turn: turn + Math.atan2(b, a), scale: scale * Math.hypot(a, b) }
    },
    { turn: 0, scale: 1 },
  )
}

/** Nearest first. Running text effects are left out: captures draw those themselves. */
function filterOf(styles: readonly CSSStyleDeclaration[]): string {
  return styles
    .map(({ filter }) => (filter === 'none' ? '' : filter.replace(/url\("?#epvtfx-[^)]*\)\s*/g, '')))
    .filter(Boolean)
    .join(' ')
}
