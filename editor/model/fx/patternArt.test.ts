/*
 * Checks the generated patterns through their SVG text and numbers: seeded chance repeats, marks
 * wrap across tile edges, layer offsets stay inside one tile, and sizes follow the frame.
 */
import { expect, test } from 'vitest'
import { ATMOS_LAYERS, ATMOS_TILES, atmosLayerOffset } from './atmosphere'
import { dotFieldSvg, noiseFieldSvg } from './patternArt'
import { seededRandom } from './random'
import { spotlightPoolSize } from './spotlight'

test('the same seed draws the same marks', () => {
  const random = seededRandom(1)
  // Another generator sequence would move the marks in the seeded pictures, so exact values are
  // pinned.
  expect([random(), random()]).toEqual([0.6270739405881613, 0.002735721180215478])
  expect(dotFieldSvg(11, 110, 1.2, 3, 0.55)).toBe(ATMOS_TILES['snow-far']())
})

test('tiles have no seams: what reaches over one edge comes back at the opposite one', () => {
  const marks = [...ATMOS_TILES['fog-a']().matchAll(/cx="([-\d.]+)" cy="([-\d.]+)" r="([-\d.]+)"/g)]
  const places = new Set(marks.map(([, x, y, r]) => `${Number(x).toFixed(1)} ${y} ${r}`))
  // Centres are rounded to one decimal; the 0.1 skips discs that barely touch the edge and may
  // have no copy.
  const overLeft = marks.filter(([, x, , r]) => Number(x) >= 0 && Number(x) < Number(r) - 0.1)
  expect(overLeft.length).toBeGreaterThan(0)
  for (const [, x, y, r] of overLeft) expect(places).toContain(`${(Number(x) + 960).toFixed(1)} ${y} ${r}`)
})

test('offsets stay within a tile, backwards too', () => {
  for (const layer of Object.values(ATMOS_LAYERS).flat()) {
    expect(atmosLayerOffset(layer, 0)).toEqual({ x: 0, y: 0 })
    const { x, y } = atmosLayerOffset(layer, 1234.5)
    // A one-tile window starting below 960 by 540 still fits the doubled picture.
    expect(x >= 0 && x < 960 && y >= 0 && y < 540, layer.field).toBe(true)
  }
})

test('sizes follow the frame', () => {
  expect([0, 1].map(amount => spotlightPoolSize(1920, 1080, amount))).toEqual([590, 842])
  const discs = (width: number, height: number) => noiseFieldSvg(width, height).split('<circle').length - 1
  // Area is held at 0.05 here, so 90, 180 and 420 discs become 4.5, rounded to 5, then 9 and 21.
  expect(discs(100, 100)).toBe(5 + 9 + 21)
  expect(discs(1920, 1080)).toBe(187 + 373 + 871)
})
