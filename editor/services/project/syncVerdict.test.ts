/*
 * Checks the chain that decides which copy of a project is newer: content becomes canonical text,
 * text becomes a hash, hashes and times become a verdict, and counts become words for the user.
 * Texts and digests are compared literally, because a verdict compares fresh hashes with
 * remembered ones. The verdict cases share one base state, in which both sides stand at the mark
 * yet hold different content, and each case overrides a few of its fields.
 */
import { expect, test } from 'vitest'
import type { EditorComposition } from '../../model/types'
import { canonicalJson } from './canonicalJson'
import { compositionHash, TextHash } from './compositionHash'
import { compositionStats, describeCompositionChange } from './compositionStats'
import { compareSyncState, type SyncState } from './syncVerdict'

test('canonical text sorts keys by UTF-16 unit and is stable to the byte', () => {
  expect(canonicalJson({ b: 1, a: [3, { d: 4, c: null }], e: undefined })).toBe(
    '{"a":[3,{"c":null,"d":4}],"b":1}',
  )
  // JavaScript lists integer-like keys by number, 9 before 10. As text, "10" comes first because
  // "1" sorts before "9".
  expect(canonicalJson({ 9: 1, 10: 2 })).toBe('{"10":2,"9":1}')
  expect(canonicalJson([-0, 1e21, 1e-7, NaN, undefined, '"\\\n\u0001\ud800é'])).toBe(
    '[0,1e+21,1e-7,null,null,"\\"\\\\\\n\\u0001\\ud800é"]',
  )
})

test('the hash gives the values that stored copies hold', () => {
  // A change in the algorithm would make unchanged work differ from its mark and so look moved.
  expect(new TextHash().add('a').add('bc').digits()).toBe('1a47e90b5d4dbc66941893819274b959')
  expect(compositionHash(null)).toBe('77074ba405da02a0bcd11dcc7bd3bc42')
  expect(compositionHash({} as EditorComposition)).toBe('5465b825b8287d025aca20bb5e74e76b')
  const one = { width: 1, height: 2 } as EditorComposition
  const other = { height: 2, width: 1 } as EditorComposition
  expect(compositionHash(one)).toBe(compositionHash(other))
})

const held = { width: 1 } as EditorComposition
const cloud = { width: 2 } as EditorComposition
const mark = { localHash: 'a', serverHash: 's', serverUpdatedAt: null, savedAtMs: 0 }
const serverUpdatedAt = '2024-01-01T00:00:00.000Z'
const serverAtMs = Date.parse(serverUpdatedAt)

// In the last case the time parses to NaN. Every comparison with NaN is false, so even a huge
// saved time does not make the device newer.
test.each<[string, Partial<SyncState>, string]>([
  ['nothing held', { heldComposition: null }, 'in-sync'],
  ['the same content', { seededComposition: held, heldLocalHash: 'b' }, 'in-sync'],
  ['only the device moved', { heldLocalHash: 'b' }, 'local-ahead'],
  ['only the cloud moved', { serverHash: 't' }, 'cloud-ahead'],
  ['both moved', { heldLocalHash: 'b', serverHash: 't' }, 'diverged'],
  ['neither moved, yet they differ', {}, 'cloud-ahead'],
  ['no mark, 3000 ms later', { mark: null, heldSavedAtMs: serverAtMs + 3000 }, 'cloud-ahead'],
  ['no mark, 3001 ms later', { mark: null, heldSavedAtMs: serverAtMs + 3001 }, 'local-ahead'],
  ['no mark, unreadable time', { mark: null, serverUpdatedAt: 'soon', heldSavedAtMs: 9e15 }, 'cloud-ahead'],
])('%s', (_, change, verdict) => {
  const state: SyncState = {
    heldComposition: held,
    heldLocalHash: 'a',
    heldSavedAtMs: 0,
    mark,
    serverHash: 's',
    serverUpdatedAt,
    seededComposition: cloud,
    ...change,
  }
  // With no override the device's hash equals its mark, so the cloud's differing content wins.
  expect(compareSyncState(state)).toBe(verdict)
})

test('the words for a change count clips, whole seconds and layers', () => {
  const theirs = { clips: 3, tracks: 3, durationMs: 10_000 }
  expect(describeCompositionChange(theirs, theirs)).toBe('')
  expect(describeCompositionChange({ clips: 4, tracks: 4, durationMs: 24_000 }, theirs)).toBe(
    '1 clip more, 14s longer, more layers',
  )
  expect(describeCompositionChange({ clips: 1, tracks: 3, durationMs: 9500 }, theirs)).toBe(
    '2 clips fewer, 1s shorter',
  )
  // 400 ms are too few to mention, while the 500 ms above count as a second.
  expect(describeCompositionChange({ ...theirs, durationMs: 10_400 }, theirs)).toBe('')
  expect(compositionStats(undefined)).toEqual({ clips: 0, tracks: 0, durationMs: 0 })
})
