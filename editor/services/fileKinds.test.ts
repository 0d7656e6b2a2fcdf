/*
 * Runs tables of names, types, sizes and messages through the helpers for file kinds, accept lists
 * and error texts, and compares each answer with an exact value. No state passes from one case to
 * the next.
 */
import { expect, test } from 'vitest'
import * as kinds from './fileKinds'
import { matchesFileTypes } from './fileTypes'
import { scrubErrorMessage } from './scrubErrorMessage'

// Only what follows the last dot counts. "ends." has nothing after its dot and so no extension,
// while ".env" is all extension.
test.each([
  ['archive.tar.gz', 'gz'],
  ['README', ''],
  ['ends.', ''],
  ['.env', 'env'],
])('the extension of %s is "%s"', (name, extension) => {
  expect(kinds.fileExtension(name)).toBe(extension)
})

test('a file is known by its type or its name', () => {
  expect(kinds.isImageFile('Photo.JPG')).toBe(true)
  expect(kinds.isVideoFile('clip.mp4', 'application/octet-stream')).toBe(true)
  // The bare name fails because m4a is not among the browsed audio extensions; here the type alone
  // decides.
  expect([kinds.isAudioFile('song.m4a', 'audio/mp4'), kinds.isAudioFile('song.m4a')]).toEqual([true, false])
  expect([kinds.isHeicMime('image/HEIC'), kinds.isHeicMime('image/avif')]).toEqual([true, false])
  expect(['a.TMVX', 'a.tvpx', 'a.tmvx.bak'].map(kinds.isProjectFile)).toEqual([true, true, false])
  expect(['a.b.TMVX', 'a.tmvx.bak'].map(kinds.stripProjectExtension)).toEqual(['a.b', 'a.tmvx.bak'])
  expect(['.env', 'a.tsx', 'a.xyz'].map(kinds.codeLanguage)).toEqual(['ini', 'tsx', 'plaintext'])
})

// 1280 / 1024 is 1.25, which rounds to 1.3; 1_048_576 is the first size that reads in MB.
test.each([
  [0, ''],
  [1023, '1023 B'],
  [1280, '1.3 KB'],
  [1_048_576, '1.0 MB'],
  [5 * 1024 ** 3, '5.0 GB'],
])('%i bytes read "%s"', (bytes, label) => {
  expect(kinds.formatFileSize(bytes)).toBe(label)
})

test.each([
  { fileName: 'Clip.MP4', accept: ['.mp4'], fits: true },
  { fileName: 'Clip.MP4', accept: ['video/*'], fits: false },
  { fileName: 'x', fileType: 'Video/MP4', accept: [' video/* '], fits: true },
  { fileName: 'x', fileType: 'Video/MP4', accept: ['audio/mpeg', 'video/mp4'], fits: true },
  { fileName: 'x', accept: ['', ' '], fits: false },
  { fileName: 'x', accept: [], fits: true },
])('$fileName $fileType for $accept: $fits', ({ accept, fits, ...file }) => {
  expect(matchesFileTypes(file, accept)).toBe(fits)
})

test.each([
  ['NoSuchKey: x', true],
  ['nosuchkey: x', false],
  ['the AMAZON answered', true],
  ['awsome', false],
  ['Disk full', false],
])('%s is scrubbed: %s', (text, isScrubbed) => {
  expect(scrubErrorMessage(new Error(text))).toBe(
    isScrubbed ? 'Something went wrong on our side. Please try again.' : text,
  )
})
