import { num } from '../numbers'
import type { AtmosKind } from './catalog'
import { dotFieldSvg, streakFieldSvg, TILE_HEIGHT, TILE_WIDTH } from './patternArt'

/** Each answers its picture: a 960 × 540 tile, twice across and twice down. */
export const ATMOS_TILES = {
  'snow-far': () => dotFieldSvg(11, 110, 1.2, 3, 0.55),
  'snow-mid': () => dotFieldSvg(22, 60, 3, 5.5, 0.8),
  'snow-near': () => dotFieldSvg(33, 26, 6, 11, 0.95),
  'rain-far': () => streakFieldSvg(41, 120, 26, 52, 0.16, 1.4, 0.5),
  'rain-near': () => streakFieldSvg(42, 55, 60, 120, 0.16, 2.6, 0.75),
  'fog-a': () => dotFieldSvg(51, 14, 170, 300, 0.13),
  'fog-b': () => dotFieldSvg(52, 9, 220, 380, 0.1),
  bokeh: () => dotFieldSvg(61, 22, 18, 56, 0.55),
} as const
type AtmosField = keyof typeof ATMOS_TILES

/** A pattern drifting over the picture. */
export interface AtmosLayer {
  field: AtmosField
  /** Tile widths and heights per second that the marks travel. */
  vx: number
  vy: number
  /** A sideways sway in tile widths, and its period in seconds. */
  swayX?: number
  swayS?: number
  mode: 'screen'
  opacity: number
  /** Factors for red, green and blue. */
  tint?: readonly [number, number, number]
}

const layer = (field: AtmosField, vx: number, vy: number, opacity: number, more: Partial<AtmosLayer> = {}) =>
  ({ field, vx, vy, mode: 'screen', opacity, ...more }) satisfies AtmosLayer

/** In drawing order. */
export const ATMOS_LAYERS: Readonly<Record<Exclude<AtmosKind, 'spotlight'>, readonly AtmosLayer[]>> = {
  snow: [
    layer('snow-far', 0.015, 0.085, 0.85, { swayX: 0.019, swayS: 12.6 }),
    layer('snow-mid', 0.027, 0.178, 0.9, { swayX: 0.035, swayS: 9 }),
    layer('snow-near', 0.044, 0.311, 1, { swayX: 0.062, swayS: 7 }),
  ],
  rain: [layer('rain-far', 0.156, 1.667, 0.65), layer('rain-near', 0.24, 2.593, 0.85)],
  fog: [layer('fog-a', 0.019, 0.007, 0.9), layer('fog-b', -0.011, -0.006, 0.75)],
  bokeh: [layer('bokeh', 0.021, -0.13, 0.9, { swayX: 0.027, swayS: 7.9, tint: [1, 0.72, 0.36] })],
}

/** How far the marks of a layer have travelled, within one tile. */
export function atmosLayerOffset(
  { vx, vy, swayX, swayS }: AtmosLayer,
  seconds: number,
): { x: number; y: number } {
  const sway = swayX && swayS ? swayX * Math.sin((2 * Math.PI * seconds) / swayS) : 0
  const within = (value: number, size: number) => ((value % size) + size) % size
  return {
    x: within((vx * seconds + sway) * TILE_WIDTH, TILE_WIDTH),
    y: within(vy * seconds * TILE_HEIGHT, TILE_HEIGHT),
  }
}

export function atmosLayerOffsetExpr(
  { vx, vy, swayX, swayS }: AtmosLayer,
  time: string,
): { x: string; y: string } {
  const sway = swayX && swayS ? `+${num(swayX, 6)}*sin(2*PI*${time}/${num(swayS, 6)})` : ''
  const [w, h] = [TILE_WIDTH, TILE_HEIGHT]
  return {
    x: `mod(mod((${num(vx, 6)}*${time}${sway})*${w},${w})+${w},${w})`,
    y: `mod(mod(${num(vy, 6)}*${time}*${h},${h})+${h},${h})`,
  }
}

/**
 * The corner of the window that shows a layer in its tile picture. Marks travel against the window, so it
 * lies one tile less the offset: snow and rain fall, and bokeh rises.
 */
export function atmosWindow(layer: AtmosLayer, seconds: number): { x: number; y: number } {
  const { x, y } = atmosLayerOffset(layer, seconds)
  return { x: TILE_WIDTH - x, y: TILE_HEIGHT - y }
}

export function atmosWindowExpr(layer: AtmosLayer, time: string): { x: string; y: string } {
  const { x, y } = atmosLayerOffsetExpr(layer, time)
  return { x: `${TILE_WIDTH}-${x}`, y: `${TILE_HEIGHT}-${y}` }
}
