/*
 * Pins down the small helpers around previews: kinds, colours, badges, size texts, free names and
 * zip listings. Tables of names cover the cases where a name and a type disagree, and the archive
 * is built in memory and read through a function that stands where range requests would.
 */
import { zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { fileBadge, fileColor, fileKind } from '../icons/fileKind'
import { bundleSizeText } from '../views/bundleSizeText'
import { uniqueFileName, uniqueFolderName } from '../views/uniqueNames'
import { downloadName, infoLine, previewKind } from './previewKind'
import { zipEntries } from './zipEntries'

// Only the last ending counts, in either case. For 'clip.bin' the type decides the kind, while
// colour and badge are given the name alone.
test.each([
  { name: 'archive.tar.gz', kind: 'archive', color: '#8D6E63', badge: 'GZ' },
  { name: 'REPORT.PDF', kind: 'lines', color: '#EA4335', badge: 'PDF' },
  { name: 'README', kind: 'generic', color: '#90A4AE', badge: '' },
  { name: 'layout.sketch', kind: 'design', color: '#A259FF', badge: '' },
  { name: 'clip.bin', type: 'Video/MP4', kind: 'video', color: '#90A4AE', badge: 'BIN' },
  { name: 'intro.tmvx', kind: 'generic', color: '#90A4AE', badge: 'TMVX' },
])('$name is drawn as $kind', ({ name, type, kind, color, badge }) => {
  expect([fileKind(name, type), fileColor(name), fileBadge(name)]).toEqual([kind, color, badge])
})

// The type counts for pictures only: 'photo' gains '.png', but 'clip' stays 'other' despite
// 'video/mp4'. The plus signs in 'a.c++' are no word characters, so it has no extension.
test.each([
  { fileName: 'photo', fileType: 'image/png', kind: 'image', saved: 'photo.png' },
  { fileName: 'clip.MP4', fileType: null, kind: 'video', saved: 'clip.MP4' },
  { fileName: 'clip', fileType: 'video/mp4', kind: 'other', saved: 'clip' },
  { fileName: 'a.c++', fileType: null, kind: 'other', saved: 'a.c++' },
])('$fileName of type $fileType is shown as $kind', ({ kind, saved, ...file }) => {
  expect([previewKind(file), downloadName(file)]).toEqual([kind, saved])
})

test('sizes are told in their own steps', () => {
  expect(infoLine({ fileName: 'a.pdf', fileSize: 1_258_291 })).toBe('PDF · 1.2 MB')
  expect(infoLine({ fileName: 'a', fileSize: 3 * 1024 ** 3 })).toBe('3072.0 MB')
  // Here 1536 bytes, 1.5 KB, round to a whole 2, and gigabytes have a step of their own, unlike in
  // `infoLine`.
  expect([1536, 5_452_595, 3 * 1024 ** 3, 0].map(bundleSizeText)).toEqual([
    '2 KB',
    '5.2 MB',
    '3.00 GB',
    'Video project',
  ])
})

test('names that are taken get a number', () => {
  const taken = ['report.pdf', 'report (1).pdf', 'notes', '.env']
  // 'Report.PDF' collides with 'report.pdf' whatever the case, and (1) is taken too, so it gets
  // (2) and keeps its spelling. '.env' has no stem, so its number goes to the end.
  expect(['Report.PDF', 'notes', '.env', 'new'].map(name => uniqueFileName(name, taken))).toEqual([
    'Report (2).PDF',
    'notes (1)',
    '.env (1)',
    'new',
  ])
  // Folders take an underscore and, unlike files, tell upper from lower case.
  expect(uniqueFolderName('Clips', ['Clips', 'Clips_1'])).toBe('Clips_2')
  expect(uniqueFolderName('clips', ['Clips'])).toBe('clips')
})

test('an archive is listed from its directory alone', async () => {
  // One file is compressed and one stored. The 'ü' takes two bytes, so counting letters instead of
  // bytes would misplace the next entry.
  const archive = zipSync({
    'a/': new Uint8Array(),
    'a/ü.txt': new Uint8Array(200_000),
    'b.bin': [new Uint8Array(9), { level: 0 }],
  })
  const read = async (start: number, length: number) => {
    return archive.slice(start, start + length)
  }
  expect(await zipEntries(read, archive.length)).toEqual([
    { name: 'a/', dir: true },
    { name: 'a/ü.txt', dir: false },
    { name: 'b.bin', dir: false },
  ])
  // A hundred zero bytes hold no end mark, so the search runs out.
  await expect(zipEntries(async () => new Uint8Array(100), 100)).rejects.toThrow('not a zip archive')
})
