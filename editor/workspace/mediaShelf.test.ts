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
  expect(onShelf()).toEqual(['harbour', 'beach'])
})
