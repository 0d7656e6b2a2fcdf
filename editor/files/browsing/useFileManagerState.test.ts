/*
 * Drives one browser's state through its public refs and methods, with small listings held in
 * memory. `browse` builds the state in an effect scope of its own and also hands back the refs
 * that went in, so that a test can replace a listing afterwards. The choices a browser stores
 * outlive it, which one test relies on, so the storage is emptied before each test.
 */
import { effectScope, nextTick, shallowRef } from 'vue'
import { beforeEach, expect, test } from 'vitest'
import type { FileManagerFile, FileManagerFolder, FolderMeta } from '../fileRecords'
import { useFileManagerState } from './useFileManagerState'

beforeEach(() => localStorage.clear())

const file = (fileName: string, folder: string | null = null, more: Partial<FileManagerFile> = {}) => ({
  id: `${folder}/${fileName}`,
  fileName,
  fileUrl: '',
  fileSize: 0,
  fileType: null,
  folder,
  ...more,
})

function browse(
  listed: FileManagerFile[],
  topFolders: FileManagerFolder[] = [],
  paths: string[] = [],
  meta: Record<string, FolderMeta> = {},
) {
  const files = shallowRef(listed)
  const realFolderPaths = shallowRef(paths)
  // Outside of a component, the scope owns the computed values and watchers. By its type `run` may
  // give undefined, hence the check below.
  const state = effectScope().run(() =>
    useFileManagerState({
      files,
      folders: shallowRef(topFolders),
      realFolderPaths,
      folderMeta: shallowRef(meta),
    }),
  )
  if (!state) throw new Error('No state')
  const names = () => state.currentFiles.value.map(({ fileName }) => fileName)
  const folders = () => state.currentFolders.value.map(({ name, count }) => `${name} ${count}`)
  return { state, files, realFolderPaths, names, folders }
}

test('files follow the chosen order, which the next browser takes over', () => {
  const listed = [
    file('b.mp4', null, { fileSize: 2, createdAt: '2025-01-02' }),
    file('Take 10.png', null, { fileSize: 9 }),
    file('a.png', null, { fileSize: 2, createdAt: '2025-01-01' }),
    file('take 2.png', null, { fileSize: 1, createdAt: '2025-01-03' }),
  ]
  const { state, names } = browse(listed)
  // Case is ignored and digits compare as numbers, so "take 2" comes before "Take 10".
  expect(names()).toEqual(['a.png', 'b.mp4', 'take 2.png', 'Take 10.png'])
  state.setSort('size')
  // The first call picks size in ascending order, the second turns it around. The two files of
  // size 2 keep their listed order, b.mp4 first, in either direction.
  state.setSort('size')
  expect(names()).toEqual(['Take 10.png', 'b.mp4', 'a.png', 'take 2.png'])
  state.setSort('date')
  // A new field starts ascending again, and a file without a date weighs 0, which puts it first.
  expect(names()).toEqual(['Take 10.png', 'a.png', 'b.mp4', 'take 2.png'])
  state.setSort('type')
  expect(names()).toEqual(['b.mp4', 'a.png', 'take 2.png', 'Take 10.png'])
  state.viewMode.value = 'list'
  // The sidebar was never touched, so its default of true comes back beside the two stored
  // choices.
  const next = browse(listed).state
  expect([next.sortField.value, next.viewMode.value, next.sidebarOpen.value]).toEqual(['type', 'list', true])
})

test('a folder shows what lies in it, and counts what lies below', () => {
  const listed = [
    file('1.png', 'Photo'),
    file('2.png', 'Photo/Raw'),
    file('3.png', 'Photos'),
    file('4.png', 'Photo/Raw/Old', { thumbnailUrl: 't' }),
  ]
  const { state, names, folders } = browse(
    listed,
    [
      { name: 'Photos', count: 1 },
      { name: 'Photo', count: 3 },
    ],
    ['Photo', 'Photo/Raw', 'Photo/Empty', 'Photo/Raw/Old', 'Photos'],
    { 'Photo/Raw': { kind: 'video_project', sizeBytes: 7 } },
  )
  expect(folders()).toEqual(['Photo 3', 'Photos 1'])
  // 2.png and 4.png lie deeper, so they count for the folder but don't peek out of it.
  expect(state.currentFolders.value[0]?.previewFiles).toEqual([{ fileName: '1.png' }])
  state.navigateInto('Photo')
  // "Empty" is known from the folder paths alone; "Raw" counts 2.png and the 4.png in "Old" below
  // it.
  expect([names(), folders()]).toEqual([['1.png'], ['Empty 0', 'Raw 2']])
  expect(state.currentFolders.value[1]).toMatchObject({ kind: 'video_project', previewFiles: undefined })

  state.searchQuery.value = ' 3 '
  // The blanks around the query are trimmed, and no file directly in "Photo" has a 3 in its name.
  expect(names()).toEqual([])
  state.searchGlobal.value = true
  expect(names()).toEqual(['3.png'])
  state.navigateTo([])
  expect(state.searchGlobal.value).toBe(false)
})

test('a folder just made is there until the next listing knows better', async () => {
  const { state, realFolderPaths, folders } = browse([], [{ name: 'A', count: 0 }], ['A'])
  state.addManualFolder('New')
  expect(folders()).toEqual(['A 0', 'New 0'])
  realFolderPaths.value = ['A'] // the cloud has refused it
  // The watcher that forgets noted folders runs with the next flush, not at the assignment.
  await nextTick()
  expect(folders()).toEqual(['A 0'])
})
