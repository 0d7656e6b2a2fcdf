import { NO_LENGTH_LIMIT } from '../../model/media'
import { sourceTimeAt } from '../../model/timing/speed'
import type { EditorClip } from '../../model/types'
import { MIN_TILE_WIDTH } from '../geometry/scale'

export const THUMB_TILE_PX = 72

export type ShownSource = Pick<
  EditorClip,
  'inMs' | 'durationMs' | 'speed' | 'speedCurve' | 'reversed' | 'srcDurationMs'
>

export interface ThumbTile {
  index: number
  left: number
  width: number
  /** The part of the source in the middle of the tile, from 0 to 1. */
  position: number
}

export function stripWidth(durationMs: number, pxPerSec: number): number {
  return Math.max((durationMs / 1000) * pxPerSec, MIN_TILE_WIDTH)
}

/** Where in its source a clip is at one of its own times; `otherwise` without a known source length. */
export function sourcePosition(source: ShownSource, clipMs: number, otherwise: number): number {
  const { inMs, srcDurationMs = 0 } = source
  if (srcDurationMs <= 0 || srcDurationMs === NO_LENGTH_LIMIT) return otherwise
  return (inMs + sourceTimeAt(source, clipMs)) / srcDurationMs
}

/** The tiles of a strip that lie between two of its pixels. */
export function thumbTiles(
  source: ShownSource,
  pxPerSec: number,
  width: number,
  fromX: number,
  toX: number,
): ThumbTile[] {
  const count = Math.max(1, Math.ceil(width / THUMB_TILE_PX))
  const first = Math.max(0, Math.floor(fromX / THUMB_TILE_PX))
  const last = Math.min(count, Math.ceil(toX / THUMB_TILE_PX))
  const tiles: ThumbTile[] = []
  for (let index = first; index < last; index++) {
    const left = index * THUMB_TILE_PX
    const tileWidth = Math.min(THUMB_TILE_PX, width - left)
    const centre = left + tileWidth / 2
    const position = sourcePosition(source, (centre / pxPerSec) * 1000, centre / width)
    tiles.push({ index, left, width: tileWidth, position })
  }
  return tiles
}

/** The index of the fraction nearest to a position; of equals the first. */
export function nearestFrame(fractions: readonly number[], position: number): number {
  let nearest = 0
  for (const [i, fraction] of fractions.entries()) {
    if (Math.abs(fraction - position) < Math.abs((fractions[nearest] ?? Infinity) - position)) nearest = i
  }
  return nearest
}
