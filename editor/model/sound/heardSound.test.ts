/*
 * Runs one edit per row and asks whether the sound between 4 and 6 seconds survived it. The three
 * outcomes are the same sound, the same with something added, and sound that is gone or moved.
 */
import { expect, test } from 'vitest'
import type { CompositionStore } from '../store'
import { compWith, linkedPair } from '../testing/sampleComp'
import { rememberSound } from './heardSound'

const SAME = { isKept: true, isUnchanged: true }
const MORE = { isKept: true, isUnchanged: false }
const OTHER = { isKept: false, isUnchanged: false }

test.each<[what: string, found: typeof SAME, edit: (comp: CompositionStore) => unknown]>([
  ['a split', SAME, comp => comp.splitAtPlayhead(5000, 'A1')],
  ['a title', SAME, comp => comp.addTextClip('title', 4000)],
  ['an upload', SAME, comp => comp.swapMediaId('film-1', 'new')],
  ['a trim after it', SAME, comp => comp.trimLinked('A1', 'end', -1000)],
  ['more sound', MORE, comp => comp.updateClip('B1', { muted: false })],
  ['a cut before it', OTHER, comp => comp.removeRanges([{ startMs: 0, endMs: 500 }])],
  ['another speed', OTHER, comp => comp.setClipSpeed('A1', 1.5)],
  ['other footage', OTHER, comp => comp.resolveClipSource('A1', { orgFileId: 'x', srcUrl: 'https://x' })],
  ['switching its layer off', OTHER, comp => comp.toggleTrackDisabled('A')],
])('the sound of a moment after %s', (_, found, edit) => {
  // Lies inside the moment but is silent until the row 'more sound' unmutes it.
  const more = { id: 'B1', startMs: 4500, durationMs: 500, muted: true }
  const comp = compWith([...linkedPair('1', 0, 10_000), more])
  // Muted, `M1` is not among the heard clips and cannot stand in for `A1`.
  comp.updateClip('M1', { muted: true })
  // Has to come before the edit, as it takes down what is heard now.
  const { isKept, isUnchanged } = rememberSound(comp)
  edit(comp)
  const moment = [{ startMs: 4000, endMs: 6000 }]
  expect({ isKept: isKept(moment), isUnchanged: isUnchanged(moment) }).toEqual(found)
})
