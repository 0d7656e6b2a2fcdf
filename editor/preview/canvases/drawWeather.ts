import { ATMOS_LAYERS, atmosWindow, type AtmosLayer } from '../../model/fx/atmosphere'
import { POOL_CORE, TILE_HEIGHT, TILE_WIDTH } from '../../model/fx/patternArt'
import { ATMOS_POOLS, spotlightCentre, spotlightPoolSize } from '../../model/fx/spotlight'
import { clamp } from '../../model/numbers'
import type { AtmosLayerState } from '../stageContract'
import { tilePicture } from './patternPictures'

/** How a canvas of weather is blended over the picture under it. */
type WeatherMode = AtmosLayer['mode'] | 'multiply'

const tilesOf = ({ type }: AtmosLayerState) => (type === 'spotlight' ? [] : ATMOS_LAYERS[type])

export const isVisible = ({ level }: AtmosLayerState) => level > 0.001

/** The blend modes that the layers need, each for a canvas of its own. */
export function weatherModes(layers: readonly AtmosLayerState[]): WeatherMode[] {
  const modes = layers
    .filter(isVisible)
    .flatMap(layer =>
      layer.type === 'spotlight' ? ['multiply' as const] : tilesOf(layer).map(tile => tile.mode),
    )
  return [...new Set(modes)]
}

interface Sheet {
  context: CanvasRenderingContext2D
  width: number
  height: number
  onLoad: () => void
}

function drawTile(
  { context, width, height, onLoad }: Sheet,
  tile: AtmosLayer,
  layer: AtmosLayerState,
): boolean {
  const picture = tilePicture(tile, onLoad)
  if (!picture) return false
  const { x, y } = atmosWindow(tile, layer.clockMs / 1000)
  context.globalAlpha = Math.min(1, tile.opacity * clamp(layer.level, 0, 1))
  const [left, top] = [(-x / TILE_WIDTH) * width, (-y / TILE_HEIGHT) * height]
  context.drawImage(picture, left, top, 2 * width, 2 * height)
  return true
}

/** Darkens the picture but for a pool of light: black lies over it, with a soft hole. */
function drawSpotlight({ context, width, height }: Sheet, layer: AtmosLayerState): boolean {
  const level = clamp(layer.level, 0, 1)
  const darkness = (1 - ATMOS_POOLS.spotlight.floor) * level
  const centre = spotlightCentre(layer.clockMs / 1000)
  const [x, y] = [centre.x * width, centre.y * height]
  const shade = context.createRadialGradient(x, y, 0, x, y, spotlightPoolSize(width, height, level) / 2)
  // The pool fades from its core to its edge, and is as bright as the picture until it has faded by this much.
  shade.addColorStop(1 - darkness * (1 - POOL_CORE), 'rgb(0 0 0 / 0)')
  shade.addColorStop(1, `rgb(0 0 0 / ${darkness})`)
  context.fillStyle = shade
  context.fillRect(0, 0, width, height)
  return true
}

/** Draws all weather of one blend mode. `onLoad` tells when a picture that was missing has come. */
export function drawWeather(
  canvas: HTMLCanvasElement,
  mode: WeatherMode,
  layers: readonly AtmosLayerState[],
  size: { width: number; height: number; ratio: number },
  onLoad: () => void,
): void {
  const context = canvas.getContext('2d')
  if (!context) return
  const width = Math.max(1, Math.round(size.width))
  const height = Math.max(1, Math.round(size.height))
  const pixels = { width: Math.round(width * size.ratio), height: Math.round(height * size.ratio) }
  if (canvas.width !== pixels.width || canvas.height !== pixels.height) Object.assign(canvas, pixels)
  context.setTransform(size.ratio, 0, 0, size.ratio, 0, 0)
  context.clearRect(0, 0, width, height)

  const sheet: Sheet = { context, width, height, onLoad }
  let isFirst = true
  const add = (draw: () => boolean) => {
    context.save()
    if (!isFirst) context.globalCompositeOperation = mode
    if (draw()) isFirst = false
    context.restore()
  }
  for (const layer of layers.filter(isVisible)) {
    for (const tile of tilesOf(layer)) if (tile.mode === mode) add(() => drawTile(sheet, tile, layer))
    if (mode === 'multiply' && layer.type === 'spotlight') add(() => drawSpotlight(sheet, layer))
  }
}
