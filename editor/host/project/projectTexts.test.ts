/*
 * Table tests for small pure helpers: version names, export frame sizes, opening progress and the
 * swapping of placeholder ids.
 */
import { expect, test } from 'vitest'
import type { SaveSnapshot } from '../../model/types'
import { presetFrameSize } from '../export/exportSettings'
import { openingPercent } from './newVideo'
import { resolvePlaceholderIds } from './placeholderIds'
import { nextVersionName } from './versionName'

// Case, a dash and outer spaces are normalised, and a leading zero is dropped: "v07" counts as 7
// and gives "v8".
test.each([
  ['Intro', 'Intro v2'],
  ['Intro v3', 'Intro v4'],
  [' Intro - V9 ', 'Intro v10'],
  ['Cut v07', 'Cut v8'],
])('a copy of "%s" is called "%s"', (name, copy) => expect(nextVersionName(name)).toBe(copy))

// The resolution is the shorter side: 4:5 at 720 gives 720 × 900. An unknown key is sized as 16:9.
test.each([
  ['16:9', 480, 854, 480],
  ['9:16', 1440, 1440, 2560],
  ['4:5', 720, 720, 900],
  ['21:9', 2160, 5120, 2160],
  ['unknown', 720, 1280, 720],
])('%s at %i is %i × %i', (key, resolution, width, height) => {
  expect(presetFrameSize(key, resolution)).toEqual({ width, height })
})

test('an opening never looks finished', () => {
  expect(
    [null, { done: 3, total: 0 }, { done: 1, total: 3 }, { done: 9, total: 9 }].map(openingPercent),
  ).toEqual([0, 0, 33, 97])
})

test('finished uploads are saved under their real ids, wherever they are named', () => {
  // The quoted id inside the text, the object key and the id with a further ":1200" must all stay
  // as they are.
  const snapshot = (done: string, key: string) =>
    ({
      composition: {
        clips: [{ orgFileId: done }, { orgFileId: 'local:running' }, { text: 'say "pending-1-a"' }],
        heights: { [key]: 1 },
      },
      mediaRefs: [{ orgFileId: done }, { orgFileId: 'local:name:1200' }],
    }) as unknown as SaveSnapshot
  const realIdFor = (id: string) => ({ 'pending-1-a': 'file-1', 'local:name': 'wrong' })[id]
  const given = snapshot('pending-1-a', 'pending-1-a')
  expect(resolvePlaceholderIds(given, realIdFor)).toEqual(snapshot('file-1', 'pending-1-a'))
  const settled = snapshot('file-1', 'x')
  // With nothing to replace, the very same object comes back, not an equal copy.
  expect(resolvePlaceholderIds(settled, realIdFor)).toBe(settled)
})
