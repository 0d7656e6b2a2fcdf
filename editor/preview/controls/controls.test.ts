/*
 * Checks the boxes of `aspectGuides` as text: key, left, top, width and height, rounded to one
 * decimal.
 */
import { expect, test } from 'vitest'
import type { AspectKey } from '../../model/types'
import { aspectGuides } from './aspectGuides'

// A square in 1080×1920 is 56.25% high and starts at 21.875%; a format of the frame's own shape
// yields no box.
test.each<{ size: [number, number]; keys: AspectKey[]; boxes: string[] }>([
  { size: [1920, 1080], keys: ['9:16', '16:9'], boxes: ['9:16 34.2 0.0 31.6 100.0'] },
  { size: [1080, 1920], keys: ['1:1'], boxes: ['1:1 0.0 21.9 100.0 56.3'] },
  { size: [1080, 1080], keys: ['1:1'], boxes: [] },
])('guides of $keys in $size', ({ size: [width, height], keys, boxes }) => {
  const guides = aspectGuides({ width, height }, keys)
  const round = (percent: string) => parseFloat(percent).toFixed(1)
  expect(guides.map(({ key, style }) => [key, ...Object.values(style).map(round)].join(' '))).toEqual(boxes)
})
