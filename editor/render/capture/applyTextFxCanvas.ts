/*
 * Applies the effects of a title to its rendered picture, pixel by pixel, so that a capture shows
 * them. The effects run one after another, each taking the canvas and corner offset that the one
 * before returned. An effect draws on a new canvas and leaves its input alone, or hands the input
 * back when it would change nothing visible. Some may widen the canvas, so the caller has to place
 * the result by the returned offset.
 */
import { neonLight } from '../../model/fx/states'
import { clamp } from '../../model/numbers'
import { noiseImage } from '../drawing/noiseField'
import type { StageTextFx } from '../drawing/stageFx'
import { paperOf } from './paper'

/** Where a piece of text lies on the picture that is made, and the sizes of that and of the composition. */
interface TextFxGeometry {
  /**
   * Position and size are in pixels of the picture, the same units as canvasW and canvasH.
   */
  x: number
  y: number
  w: number
  h: number
  canvasW: number
  canvasH: number
  compW: number
  compH: number
}

/** A canvas that an effect has changed, and how far its corner has moved. */
interface Changed {
  canvas: HTMLCanvasElement
  dx: number
  dy: number
}

type TextFx = (current: Changed, state: StageTextFx, geometry: TextFxGeometry) => Changed

const paperLike = ({ canvas }: Changed, wider = 0) =>
  paperOf(canvas.ownerDocument, canvas.width + wider, canvas.height, { willReadFrequently: true })

/**
 * Compares a noise picture with a rising threshold and lowers the opacity of pixels whose noise is
 * darker. `level` 1 leaves the text whole and 0 is the far end.
 */
function crumble(
  current: Changed,
  { type, level, strength }: StageTextFx,
  geometry: TextFxGeometry,
): Changed {
  const gone = 1 - level
  if (gone <= 0.0005) return current
  const { canvas, context } = paperLike(current)
  // Smoke fades the sharp text out while a blurred copy fades in. With h 200 and half gone, the
  // blur is 12 × 0.5 = 6 px.
  if (type === 'smoke') {
    context.globalAlpha = 1 - gone
    context.drawImage(current.canvas, 0, 0)
    context.globalAlpha = gone
    context.filter = `blur(${(Math.max(1, 0.06 * geometry.h) * gone).toFixed(2)}px)`
  }
  context.drawImage(current.canvas, 0, 0)

  const noise = noiseImage(geometry.compW, geometry.compH)
  if (!noise) return { ...current, canvas }
  const { context: scratch } = paperLike(current)
  // The noise is laid over the whole composition and shifted by the text's place, so the grain
  // stays put even if an earlier effect has moved the corner.
  scratch.drawImage(noise, -geometry.x - current.dx, -geometry.y, geometry.canvasW, geometry.canvasH)
  const map = scratch.getImageData(0, 0, canvas.width, canvas.height).data
  const image = context.getImageData(0, 0, canvas.width, canvas.height)
  const hardness = 3 + 9 * strength
  // Runs from -0.25 to 1.25, past both ends of the noise, so a dissolve starts whole and ends
  // empty despite its soft edge. Half gone at strength 0.5, the threshold is 0.5 and the hardness
  // 7.5: light 0.4 gives 0, 0.5 gives half and 0.6 gives full opacity.
  const threshold = 1.5 * gone - 0.25
  for (let at = 0; at < map.length; at += 4) {
    const [r = 0, g = 0, b = 0] = map.subarray(at, at + 3)
    const row = Math.floor(at / 4 / canvas.width)
    // Adds 0.225 at the top row and takes away nearly as much at the bottom, so smoke eats the
    // lower part first.
    const slope = type === 'smoke' ? 0.225 - (0.45 * row) / Math.max(1, canvas.height) : 0
    const light = (0.2126 * r + 0.7152 * g + 0.0722 * b) / 255 + slope
    const kept = clamp((light - threshold) * hardness + 0.5, 0, 1)
    image.data[at + 3] = Math.round((image.data[at + 3] ?? 0) * kept)
  }
  context.putImageData(image, 0, 0)
  return { ...current, canvas }
}

function shine(current: Changed, { level, progress }: StageTextFx, { w }: TextFxGeometry): Changed {
  const { canvas, context } = paperLike(current)
  context.drawImage(current.canvas, 0, 0)
  const image = context.getImageData(0, 0, canvas.width, canvas.height)
  const half = Math.max(8, 0.16 * w)
  // The band starts and ends outside the text. With w 200, half is 32 and the centre goes from -32
  // through 100 to 232.
  const centre = progress * (w + 2 * half) - half
  for (let at = 0; at < image.data.length; at += 4) {
    const column = (at / 4) % canvas.width
    const light = level * 255 * Math.exp(-(((column - centre) / half) ** 2))
    // Opacity is left alone, so clear pixels stay clear; image data caps sums above 255 by itself.
    for (let channel = at; channel < at + 3; channel++)
      image.data[channel] = (image.data[channel] ?? 0) + light
  }
  context.putImageData(image, 0, 0)
  return { ...current, canvas }
}

function glitch(current: Changed, state: StageTextFx, { w, h }: TextFxGeometry): Changed {
  const { level, progress, strength, clockMs, mode } = state
  const amount = mode === 'ramp' ? 1 - progress : level
  const reach = 0.06 * w * strength * amount
  const split = Math.max(1, 0.01 * w * strength) * amount
  // Shifts below half a pixel would hardly show, so the work is skipped.
  if (reach < 0.5 && split < 0.5) return current

  // The pattern changes 18 times a second and depends on the clock alone, so the same moment gives
  // the same picture.
  const step = Math.floor((clockMs / 1000) * 18)
  const bandHeight = Math.max(3, h / 9)
  // Margin for the farthest shift plus the colour split, with a pixel to spare for rounding. A
  // reach of 12 and a split of 2 give 15 on each side.
  const room = Math.ceil(reach + split) + 1
  const { context: original } = paperLike(current)
  original.drawImage(current.canvas, 0, 0)
  const { width, height } = current.canvas
  const source = original.getImageData(0, 0, width, height).data
  const { canvas, context } = paperLike(current, 2 * room)
  const image = context.createImageData(canvas.width, height)
  const { data } = image
  const opacityAt = (place: number) => source[place + 3] ?? 0
  for (let y = 0; y < height; y++) {
    const shift = reach * Math.sin(Math.floor(y / bandHeight) * 12.9898 + step * 4.1414)
    const placeOf = (column: number) => 4 * (y * width + clamp(Math.round(column), 0, width - 1))
    for (let x = 0; x < canvas.width; x++) {
      const from = x - room + shift
      const [red, green, blue] = [placeOf(from + split), placeOf(from), placeOf(from - split)]
      // Each colour takes its own outline along.
      const opacity = Math.max(opacityAt(red), opacityAt(green), opacityAt(blue))
      // Keeps the divisions below from being 0 / 0 where all three samples are clear.
      const strongest = Math.max(1, opacity)
      const at = 4 * (y * canvas.width + x)
      // Each colour is weighted by the opacity of its own sample: red 200 at opacity 128 beside a
      // strongest of 255 becomes about 100.
      data[at] = ((source[red] ?? 0) * opacityAt(red)) / strongest
      data[at + 1] = ((source[green + 1] ?? 0) * opacityAt(green)) / strongest
      data[at + 2] = ((source[blue + 2] ?? 0) * opacityAt(blue)) / strongest
      data[at + 3] = opacity
    }
  }
  context.putImageData(image, 0, 0)
  // The canvas grew by `room` on the left, so its corner moves that far left, on top of earlier
  // moves.
  return { ...current, canvas, dx: current.dx - room }
}

function neon(current: Changed, state: StageTextFx): Changed {
  const alpha = neonLight(state)
  if (alpha >= 0.999) return current
  const { canvas, context } = paperLike(current)
  context.globalAlpha = alpha
  context.drawImage(current.canvas, 0, 0)
  return { ...current, canvas }
}

const effects: Readonly<Record<StageTextFx['type'], TextFx>> = {
  dissolve: crumble,
  smoke: crumble,
  shine,
  glitch,
  neon,
}

/** Puts the running effects of a title on its picture, as an export would. */
export function applyTextFxCanvas(
  canvas: HTMLCanvasElement,
  states: readonly StageTextFx[],
  geometry: TextFxGeometry,
): Changed {
  const unchanged = { canvas, dx: 0, dy: 0 }
  // Order matters, as each effect reads the pixels of the one before. Without states the caller
  // gets its own canvas back, not a copy.
  return states.reduce<Changed>((current, state) => effects[state.type](current, state, geometry), unchanged)
}
