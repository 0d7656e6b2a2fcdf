import { nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import type { EditorComposition } from '../model/types'
import type { EditorProps } from './editorContract'
import { useMediaHealth } from './health/useMediaHealth'
import { editorWith, fakeTimers, installShell, settle, video } from './testing/openEditor'
import { useProjectLife } from './useProjectLife'

async function open(given: EditorProps) {
  fakeTimers()
  installShell({})
  const opened = editorWith(given)
  const { editor, run, events } = opened
  // Runs inside the editor's scope, so that the watchers and the closing on dispose end with the
  // test.
  const life = run(() => {
    const health = useMediaHealth(editor)
    const retryPendingUploads = () => Promise.resolve()
    const onShown = () => Promise.resolve()
    useProjectLife(editor, {
      health,
      retryPendingUploads,
      recoverRecordings: async () => {},
      onShown,
      onClosing: () => {},
    })
    return { health }
  })
  // Opening goes on after several awaits; without this the first events would not be there yet.
  await settle()
  return { ...opened, ...life, names: () => events.map(([name]) => name) }
}

/**
 * Fills a second, separate store and takes its snapshot, so the test opens a project just as a
 * save would have handed it over.
 */
function saved(fill: (comp: ReturnType<typeof editorWith>['comp']) => void): EditorComposition {
  const { comp } = editorWith()
  fill(comp)
  return comp.snapshotForSave().composition
}

test('a new project is saved at once; an edit just before closing is saved too', async () => {
  const { comp, props, names, events } = await open({ seedMedia: [video('one')] })
  expect(names()).toEqual(['changed'])
  vi.advanceTimersByTime(5000)
  expect(names()).toEqual(['changed'])

  comp.addTextClip('title', 0)
  await nextTick()
  // The edit is only 100 ms old when the project closes, and it must still be reported before
  // `closed`.
  vi.advanceTimersByTime(100)
  props.modelValue = false
  await settle()
  expect(names()).toEqual(['changed', 'changed', 'closed'])
  // The message carries just the new text clip, while the order names both it and the seeded
  // video.
  expect(events[1]).toMatchObject(['changed', { clips: [{ sourceType: 'text' }], order: { length: 2 } }])
})

test('a saved project is not saved for being opened, and edits are handed over without a pause', async () => {
  const initialComposition = saved(comp => comp.init([video('one')]))
  const { comp, names } = await open({ initialComposition, mediaUrls: { one: 'blob:one' } })
  vi.advanceTimersByTime(5000)
  expect(names()).toEqual([])
  for (let edit = 0; edit < 10; edit++) {
    comp.addTextClip('title', edit * 5000)
    await nextTick()
    vi.advanceTimersByTime(100)
  }
  // Ten edits 100 ms apart span one second and give five messages, so reports keep coming, about
  // every 200 ms, while the edits go on.
  expect(names()).toEqual(Array(5).fill('changed'))
})

test('clips without media are listed; finished uploads reach clips, shelf and undo steps', async () => {
  const initialComposition = saved(comp => {
    comp.init([video('pending-1'), video('pending-2'), video('lost'), video('local:take.webm:1200')])
    // Without their own URLs the clips depend on `mediaUrls`, which knows only the two pending
    // ones.
    for (const clip of comp.composition.clips) delete clip.srcUrl
  })
  const done = (id: string, orgFileId: string) =>
    ({ id, name: id, percent: 100, status: 'done', error: null, orgFileId }) as const
  const { comp, editor, props, health } = await open({
    initialComposition,
    mediaUrls: { 'pending-1': 'blob:1', 'pending-2': 'blob:2' },
  })
  // “lost” is the third clip, behind two of 3000 ms each, hence 00:06.0.
  expect(health.attention.value).toMatchObject([
    { label: 'lost', at: '00:06.0', kind: 'missing' },
    { kind: 'stand-in' },
  ])
  comp.restoreSource('lost', 'blob:found')
  await settle()
  expect(health.attention.value).toMatchObject([{ kind: 'stand-in' }])
  // Removed before the uploads finish, so that the undo below shows whether the new ids also
  // reached the stored steps: the clip must return as `file-1`, not `pending-1`.
  comp.removeClip(comp.composition.clips[0]?.id ?? '')
  props.transfers = [done('pending-1', 'file-1'), done('pending-2', 'file-2')]
  await settle()
  comp.undo()
  const ids = (of: readonly { orgFileId?: string }[]) => of.map(({ orgFileId }) => orgFileId).slice(0, 2)
  expect(ids(comp.composition.clips)).toEqual(['file-1', 'file-2'])
  expect(ids(editor.shelf.items.value)).toEqual(['file-1', 'file-2'])
})
