/*
 * Checks which files count as local uploads, how a size is read from a response, and how bytes are
 * worded. The probe gets its response through the request parameter, so no network is needed.
 */
import { expect, test } from 'vitest'
import type { EditorClip } from '../../model/types'
import { collectLocalUploads, probeRemoteSize } from './localUploads'
import { formatCloudSize } from './storageVerdict'

test('each file of this device is listed once, as the shelf knows it', () => {
  const clip = (orgFileId: string, more: object = {}) =>
    ({ sourceType: 'file', orgFileId, ...more }) as EditorClip
  const shelf = [
    { orgFileId: 'local:a', label: 'Beach', sizeBytes: 5 },
    { orgFileId: 'local:name.mp4:77' }, // exists in this page only
    { orgFileId: 'cloud-file' },
  ]
  // The first local:b is unresolved and sets missing; the second is skipped because the id is
  // already found.
  const clips = [clip('local:a'), clip('local:b', { unresolved: {} }), clip('local:b'), clip('cloud-file')]
  expect(collectLocalUploads(shelf, clips)).toEqual([
    { orgFileId: 'local:a', url: 'tovu-local://a', label: 'Beach', sizeBytes: 5, missing: false },
    { orgFileId: 'local:b', url: 'tovu-local://b', label: 'A clip', missing: true },
  ])
})

// With 206 the content-length covers only the part sent, so an unknown total gives null instead of
// 1.
test.each([
  { status: 206, headers: { 'content-range': 'bytes 0-0/5000' }, size: 5000 },
  { status: 206, headers: { 'content-range': 'bytes 0-0/*', 'content-length': '1' }, size: null },
  { status: 200, headers: { 'content-length': '5000' }, size: 5000 },
  { status: 200, headers: {}, size: null },
  { status: 404, headers: { 'content-length': '9' }, size: null },
])('an answer $status with $headers tells $size', async ({ status, headers, size }) => {
  const answer = () => Promise.resolve(new Response('x', { status, headers: headers as HeadersInit }))
  expect(await probeRemoteSize('tovu-local://a', answer)).toBe(size)
})

// The switch to GB lies at 0.95 GiB, about 1,020,054,732.8 bytes, hence the neighbours 973 MB and
// 1.0 GB.
test.each([
  [NaN, '0 MB'],
  [1, '1 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [10 * 1024 ** 2 - 1, '10.0 MB'],
  [1_020_054_732, '973 MB'],
  [1_020_054_733, '1.0 GB'],
  [1.25 * 1024 ** 3, '1.3 GB'],
  [10.5 * 1024 ** 3, '11 GB'],
])('%d bytes read %s', (bytes, label) => expect(formatCloudSize(bytes)).toBe(label))
