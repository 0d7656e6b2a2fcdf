/*
 * Runs the template flow in a full editor with a stubbed `TemplatesApi`, and looks at what is left
 * of the project, the shelf and the gallery afterwards. Success must replace all of the project,
 * while a refusal must change nothing but the gallery's error. The last test takes the two ways of
 * filling a slot, in the gallery before a template is applied and on the timeline after it.
 */
import { expect, test, vi } from 'vitest'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { FillableSlot, TemplateSummary } from '../../services/videoEditorRecords'
import { editorWith, video } from '../testing/openEditor'
import type { TemplatesApi } from './templatesApi'
import { useTemplates } from './useTemplates'

const template = { id: 't', name: 'Opener' } as TemplateSummary
/**
 * An open slot of three seconds: it has a `slot` but no file.
 */
const hole = {
  id: 'h',
  trackId: 'm',
  sourceType: 'file',
  startMs: 0,
  durationMs: 3000,
  slot: { key: 'slot-1', kind: 'media', label: 'View' },
}
const composition = {
  width: 1080,
  height: 1920,
  fps: 30,
  tracks: [{ id: 'm', kind: 'video', label: 'Video', isMain: true }],
  clips: [hole, { ...hole, id: 'f', startMs: 3000, slot: undefined, orgFileId: 'film' }],
}

/**
 * `api` is spread last and so overrides the default answers; `lengthMs` is the length that a
 * picked file turns out to have.
 */
function open(api: Partial<TemplatesApi> = {}, lengthMs = 2500) {
  const templatesApi = {
    list: vi.fn(() => Promise.resolve({ org: [template], catalog: [], canPublishPlatform: false })),
    use: vi.fn(() => Promise.resolve({ composition, mediaUrls: { film: 'https://cloud.test/film' } })),
    ...api,
  } as unknown as TemplatesApi
  const resolvePickedFile = () => Promise.resolve(video('walk', lengthMs))
  const opened = editorWith({ templatesApi, resolvePickedFile })
  return { ...opened, templatesApi, templates: opened.run(() => useTemplates(opened.editor)) }
}

const picked = [{ id: 'walk', name: 'walk', sizeBytes: 1, streamUrl: '/walk' }]

test('a template takes the place of the whole project, the media list included', async () => {
  const { templates, templatesApi, comp, editor, events, toasts } = open()
  editor.shelf.add(video('old'))
  await templates.openGallery()
  const fills = { 'slot-1': video('walk') }
  // Of the media just the id is sent on. The blank text for `a` is dropped, and ` Hi ` is trimmed
  // to `Hi`.
  await templates.applyChosenTemplate({ template, fills, textFills: { a: ' ', b: ' Hi ' } })
  expect(templatesApi.use).toHaveBeenCalledWith(
    't',
    { 'slot-1': { orgFileId: 'walk' }, b: { text: 'Hi' } },
    false,
  )
  expect(comp.clipById('f')?.srcUrl).toBe('https://cloud.test/film')
  // `old` went with the replaced project, and the open slot has no file to contribute.
  expect(editor.shelf.items.value.map(({ orgFileId }) => orgFileId)).toEqual(['film'])
  expect(templates.gallery.value.isOpen).toBe(false)
  expect(events).toContainEqual(['save-now'])
  // The stub returns the same composition whatever the fills are, so its slot is still open.
  expect(toasts).toEqual(['Template ready — 1 slot to fill (the dashed blocks)'])

  // Whoever tries one after another leaves no copies behind, until there is work in it.
  const again = () => templates.applyChosenTemplate({ template, fills: {}, textFills: {} })
  // Nothing was changed since the template came in, so the project counts as untouched; the
  // removed clip below makes it count as worked on.
  await again()
  expect(templatesApi.use).toHaveBeenLastCalledWith('t', {}, true)
  comp.removeClip('f')
  await again()
  expect(templatesApi.use).toHaveBeenLastCalledWith('t', {}, false)
})

test('a gallery that was opened while the session had ended is listed once it is renewed', async () => {
  const { templates, templatesApi } = open()
  // Holds for a single call; the list that follows the renewal gets the default answer again.
  vi.mocked(templatesApi.list).mockResolvedValueOnce(null)
  await templates.openGallery()
  expect(templates.gallery.value.error).toBe('Couldn’t load templates — try again.')
  useEditorSession().noteSessionRenewed()
  // The renewal starts the listing without handing back a promise, so the test has to poll for it.
  await vi.waitFor(() => expect(templates.listing.value?.org).toEqual([template]))
  expect(templates.gallery.value.error).toBe('')
})

test('a refused template leaves the project and the gallery as they are', async () => {
  const { templates, comp, templatesApi } = open({ use: () => Promise.reject(new Error('No room')) })
  const before = comp.snapshotForSave()
  await templates.openGallery()
  const request = { template, fills: {}, textFills: {} }
  await templates.applyChosenTemplate(request)
  expect(templates.gallery.value).toMatchObject({ isOpen: true, isBusy: false, error: 'No room' })
  // Swapped on the object the editor already holds, so the second attempt meets the other way to
  // fail: no rejection but null, which carries no reason and gets a general message.
  templatesApi.use = () => Promise.resolve(null)
  await templates.applyChosenTemplate(request)
  expect(templates.gallery.value.error).toBe('Couldn’t apply the template — try again.')
  expect(comp.snapshotForSave()).toEqual(before)
})

// 2500 ms falls short of the 3000 ms slot and is refused; 0 stands for an unknown length and is
// let through.
test.each([
  { lengthMs: 2500, told: '“View” needs a clip at least 3.0s long' },
  { lengthMs: 0, told: '🎉 All slots filled' }, // a length that nobody knows is no obstacle
])('footage of $lengthMs ms for a slot of 3 s: $told', async ({ lengthMs, told }) => {
  const { templates, comp, toasts } = open({}, lengthMs)
  const setFill = vi.fn()
  // The target must be chosen before `fillSlot`. With a gallery slot the file is handed to
  // `setFill`, which is not called when the footage is too short.
  templates.pickFor({ gallery: { ...(hole.slot as FillableSlot), durationMs: 3000 } })
  await templates.fillSlot(picked, setFill)
  expect(setFill).toHaveBeenCalledTimes(lengthMs ? 0 : 1)

  comp.loadComposition(composition)
  // Now the target is a clip on the timeline, so success shows as a closed slot in the
  // composition.
  templates.pickForClip('h')
  await templates.fillSlot(picked, setFill)
  // The last toast is the one from the timeline round, whatever the gallery round has told before.
  expect(toasts.at(-1)).toContain(told)
  expect(comp.openSlots).toHaveLength(lengthMs ? 1 : 0)
})
