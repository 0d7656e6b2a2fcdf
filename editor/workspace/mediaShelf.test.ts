/*
 * Checks in a full editor that the shelf follows the clips of the composition, also when undo or
 * pasting brings them in. `settle` is awaited before the shelf is read, because it learns of new
 * clips through a watcher.
 */
import { expect, test } from 'vitest'
import { editorWith, settle, video } from './testing/openEditor'

test('a removed file is on the shelf again when undo brings its clips back', async () => {
  const { comp, editor } = editorWith()
  const { shelf } = editor
  shelf.add(video('beach'))
  shelf.add(video('harbour'))
  const clip = comp.addFileClip(comp.addTrack('video')?.id ?? '', video('beach'))
  const onShelf = () => shelf.items.value.map(({ orgFileId }) => orgFileId)

  comp.removeClip(clip?.id ?? '')
  shelf.remove('beach')
  await settle()
  expect(onShelf()).toEqual(['harbour'])

  comp.undo()
  await settle()
  // A returning file is appended, so `beach` now stands behind `harbour` although it was added
  // first.
  expect(onShelf()).toEqual(['harbour', 'beach'])
})

test('a clip that was copied in another project brings its file, and music has a list of its own', async () => {
  const first = editorWith()
  // The `music:` prefix of the id is what keeps the second clip off the shelf, not its audio type.
  const footage = [video('beach'), { ...video('music:calm'), mimeType: 'audio/mpeg' }]
  const clips = footage.map(media => first.comp.addFileClip(first.comp.mainTrack?.id ?? '', media))
  first.comp.setSelection(clips.map(({ id }) => id))
  first.comp.copySelection()

  const { comp, editor } = editorWith()
  comp.pasteClips(0)
  await settle()
  expect(editor.shelf.items.value).toMatchObject([{ orgFileId: 'beach', label: 'beach', durationMs: 3000 }])
})
