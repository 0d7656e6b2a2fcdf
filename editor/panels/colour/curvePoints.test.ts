/*
 * Checks how points of a tone curve are added and dragged: where the new or moved point lands, and
 * that a drag leaves the other points alone.
 */
import { expect, test } from 'vitest'
import { evalCurve } from '../../model/look/toneCurve'
import { addPoint, movePoint } from './curvePoints'

const bent = [
  { x: 0, y: 0 },
  { x: 0.4, y: 0.7 },
  { x: 1, y: 1 },
]

test('an added point lies on the curve; one at a point is that point', () => {
  const { points, index } = addPoint(bent, 0.7)
  expect(points).toHaveLength(4)
  expect(points[index]?.y).toBeCloseTo(evalCurve(bent, 0.7))
  // There is already a point at 0.4, so the count stays 3 and its index comes back.
  expect(addPoint(bent, 0.4)).toMatchObject({ index: 1, points: { length: 3 } })
})

// Positions are first held within 0 to 1, then 0.02 away from the neighbours: 0.99 becomes 0.98,
// and -1 becomes 0.02.
test.each([
  { index: 0, to: { x: 0.5, y: 2 }, at: { x: 0, y: 1 } }, // ends move up and down only
  { index: 1, to: { x: 0.99, y: 0.5 }, at: { x: 0.98, y: 0.5 } },
  { index: 1, to: { x: -1, y: -1 }, at: { x: 0.02, y: 0 } },
])('point $index dragged to $to', ({ index, to, at }) => {
  const moved = movePoint(bent, index, to)
  expect(moved[index]).toEqual(at)
  expect(moved.filter((_, i) => i !== index)).toEqual(bent.filter((_, i) => i !== index))
})

test('between neighbours that are too near, the right one decides', () => {
  const tight = [
    { x: 0, y: 0 },
    { x: 0.5, y: 0 },
    { x: 0.515, y: 0 },
    { x: 0.53, y: 0 },
    { x: 1, y: 1 },
  ]
  // The left neighbour asks for at least 0.52, the right one for at most 0.51; the right limit is
  // applied last.
  expect(movePoint(tight, 2, { x: 0.52, y: 0 })[2]?.x).toBeCloseTo(0.51)
})
