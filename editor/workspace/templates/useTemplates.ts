/*
 * Connects the editor to a template service: it lists templates, starts the project from one,
 * fills places that wait for media and saves the project as a template. The dialogs read the refs
 * returned here. The service comes from `props.templatesApi`; without it the list stays empty, and
 * applying or saving does nothing. Filling takes two steps: `pickFor` remembers the place and
 * opens the picker, then `fillSlot` loads the picked file and hands it to the gallery or to a
 * clip. The busy flags keep a second apply or save from starting while one runs.
 */
import { ref, shallowRef, watch } from 'vue'
import { countText } from '../../model/countText'
import { isImageMime } from '../../model/media'
import { lengthLabel } from '../../model/time'
import type { MediaItem } from '../../model/types'
import type { TemplateUseRequest } from '../../media-tools/templates/EditorTemplateGallery.vue'
import { messageOf } from '../../services/messageOf'
import type { PickedFile } from '../../services/pickedFile'
import { onSessionRenewed } from '../../services/project/onSessionRenewed'
import type {
  FillableSlot,
  SaveTemplateRequest,
  TemplateListing,
  TemplateSummary,
  TemplateUse,
} from '../../services/videoEditorRecords'
import type { EditorContext } from '../editorContext'
import { mediaOf, shelfOfLoaded } from '../mediaShelf'
import { fillOpenSlot } from './fillOpenSlot'

/** A place that waits for a file: in the gallery's chosen template, or in the project itself. */
type PendingSlot = { gallery: FillableSlot } | { clipId: string; label: string }

/** Puts a file, or nothing, into a slot of the gallery. */
type SetFill = (slotKey: string, media: MediaItem | null) => void

export type EditorTemplates = ReturnType<typeof useTemplates>

/** Starting the project from a template, filling its places, and making templates of projects. */
export function useTemplates(editor: EditorContext) {
  const { comp, playback, shelf, props, emit, showToast } = editor
  const gallery = ref({ isOpen: false, isLoading: false, isBusy: false, error: '' })
  const saving = ref({ isOpen: false, isBusy: false, error: '' })
  // Null means not loaded yet or failed to load; a list is replaced as a whole, which is what a
  // shallow ref notices.
  const listing = shallowRef<TemplateListing | null>(null)
  const pendingSlot = shallowRef<PendingSlot | null>(null)
  const isPicking = ref(false)
  const isLoadingPick = ref(false)

  // ---- The gallery ----

  async function openGallery(): Promise<void> {
    gallery.value.isOpen = true
    gallery.value.error = ''
    if (!props.templatesApi) return
    gallery.value.isLoading = true
    // A rejected request becomes null, so the loading flag is still cleared and the check below
    // can show the error. Opening the gallery again asks again, and a failure then drops the
    // earlier list as well.
    listing.value = await props.templatesApi.list().catch(() => null)
    gallery.value.isLoading = false
    if (!listing.value) gallery.value.error = 'Couldn’t load templates — try again.'
  }
  // Asks again only for an open gallery that has no list; one that is closed or already filled is
  // left alone.
  onSessionRenewed(() => gallery.value.isOpen && !listing.value && openGallery())

  /** The project began with a template since it was opened; with nothing to undo, it is still just that. */
  let isAsApplied = false

  async function applyChosenTemplate({ template, fills, textFills }: TemplateUseRequest): Promise<void> {
    if (!props.templatesApi || gallery.value.isBusy) return
    gallery.value.isBusy = true
    gallery.value.error = ''
    // Read before the request, so an edit made during the wait does not count. The first use sends
    // false; a second use straight after it sends true, and false again once there is an edit to
    // undo.
    const isUntouched = isAsApplied && !comp.canUndo
    try {
      const filled = await props.templatesApi.use(template.id, fillsOf(fills, textFills), isUntouched)
      // The `finally` below still runs on this return, so the gallery is not left busy.
      if (!filled) return failApplying()
      // The order matters: the shelf is built from what the store has just loaded, and the save is
      // asked for only when both hold the new project.
      comp.loadComposition(filled.composition, filled.mediaUrls)
      shelf.set(shelfOfLoaded(comp))
      isAsApplied = true
      gallery.value.isOpen = false
      playback.seek(0)
      emit('save-now')
      tellOpenSlots(comp.openSlots.length)
    } catch (error) {
      // The empty fallback lets `failApplying` put in its own sentence when the error has no
      // message.
      failApplying(messageOf(error, ''))
    } finally {
      gallery.value.isBusy = false
    }
  }

  function failApplying(reason = ''): void {
    gallery.value.error = reason || 'Couldn’t apply the template — try again.'
  }

  function tellOpenSlots(count: number): void {
    const news = `Template ready — ${countText(count, 'slot')} to fill (the dashed blocks)`
    showToast(count === 0 ? '🎬 Template ready' : news)
  }

  async function publish({ id, name }: TemplateSummary): Promise<void> {
    // Without a service the answer is undefined, so there is neither a toast nor a reload.
    if (await props.templatesApi?.publish(id)) await reloadAfter(`Published “${name}”`)
  }
  async function remove({ id, name }: TemplateSummary): Promise<void> {
    if (await props.templatesApi?.remove(id)) await reloadAfter(`Deleted “${name}”`)
  }
  async function reloadAfter(news: string): Promise<void> {
    showToast(news)
    // If the reload fails, the list from before stays on show instead of an empty gallery.
    listing.value = (await props.templatesApi?.list().catch(() => null)) ?? listing.value
  }

  // ---- Filling places ----

  function pickFor(slot: PendingSlot): void {
    pendingSlot.value = slot
    isPicking.value = true
  }
  function pickForClip(clipId: string): void {
    pickFor({ clipId, label: comp.clipById(clipId)?.slot?.label || 'slot' })
  }

  // Takes the first picked file only; an empty pick changes nothing. After a failed load or a
  // refusal the pending place is kept, so the next pick goes to the same one. Only a successful
  // fill clears it.
  async function fillSlot([file]: PickedFile[], setFill: SetFill | undefined): Promise<void> {
    const slot = pendingSlot.value
    if (!file || !slot) return
    isLoadingPick.value = true
    const media = await mediaOfPicked(file).catch(() => null)
    isLoadingPick.value = false
    if (!media) return showToast('Couldn’t load that file', 'warning')
    // Both ways of filling answer null when the file was taken, or else the sentence to show as a
    // warning.
    const refusal =
      'gallery' in slot ? fillInGallery(slot.gallery, media, setFill) : fillClip(slot.clipId, media)
    if (refusal) return showToast(refusal, 'warning')
    pendingSlot.value = null
  }

  async function mediaOfPicked(file: PickedFile): Promise<MediaItem | null> {
    // A resolver from the host takes precedence. Otherwise the file's own fields are renamed to
    // those of a media item, and no duration is passed along.
    if (props.resolvePickedFile) return props.resolvePickedFile(file)
    const { id: orgFileId, streamUrl: srcUrl, mimeType, name: label } = file
    return mediaOf({ orgFileId, srcUrl, mimeType, label })
  }

  function fillInGallery(slot: FillableSlot, media: MediaItem, setFill?: SetFill): string | null {
    const { durationMs: neededMs = 0, label, key } = slot
    // Only a known length can be refused. For a place of 3000 ms a clip of 2000 ms is too short
    // and one of 3000 ms fits; images and media without a duration pass, as does anything where
    // the place states no length.
    if (!isImageMime(media.mimeType) && media.durationMs && media.durationMs < neededMs) {
      return `“${label}” needs a clip at least ${lengthLabel(neededMs)} long`
    }
    setFill?.(key, media)
    return null
  }

  function fillClip(clipId: string, media: MediaItem): string | null {
    const refusal = fillOpenSlot(editor, clipId, media)
    // Only media that found its place in the clip joins the shelf; a refused file leaves no trace
    // there.
    if (!refusal) shelf.add(media)
    return refusal
  }

  // ---- Saving the project as a template ----

  function openSaving(): void {
    saving.value.isOpen = true
  }

  async function saveProjectAsTemplate(request: SaveTemplateRequest): Promise<void> {
    if (!props.templatesApi || saving.value.isBusy) return
    saving.value.isBusy = true
    saving.value.error = ''
    try {
      emit('save-now')
      const answer = await props.templatesApi.save(request)
      // An answer that is not ok keeps the dialog open with the service's own reason if it gave
      // one; a rejected request ends in the `catch` with the general sentence.
      if (!answer.ok) {
        saving.value.error = answer.error || 'Couldn’t save the template — try again.'
        return
      }
      saving.value.isOpen = false
      showToast(`🔖 “${request.name}” saved — its preview renders in the background`)
    } catch {
      saving.value.error = 'Couldn’t save the template — try again.'
    } finally {
      saving.value.isBusy = false
    }
  }

  /** The dialogs are loaded for whoever opens one of them. */
  const isWanted = ref(false)
  // This only ever turns `isWanted` on, so closing a dialog does not unload it.
  watch(
    () => gallery.value.isOpen || saving.value.isOpen || isPicking.value,
    isOpen => isOpen && (isWanted.value = true),
  )

  return {
    isWanted,
    gallery,
    saving,
    listing,
    pendingSlot,
    isPicking,
    isLoadingPick,
    openGallery,
    applyChosenTemplate,
    publish,
    remove,
    pickFor,
    pickForClip,
    fillSlot,
    openSaving,
    saveProjectAsTemplate,
  }
}

/** Blank words leave their place as it is. */
function fillsOf(media: Record<string, MediaItem>, texts: Record<string, string>): TemplateUse['fills'] {
  // Only the file's id is sent, not the whole media item. A text of “ Hi ” becomes `{ text: 'Hi'
  // }`, and one of spaces adds no key. Texts come second, so under a shared key the words would
  // replace the file.
  const fills: TemplateUse['fills'] = {}
  for (const [key, { orgFileId }] of Object.entries(media)) fills[key] = { orgFileId }
  for (const [key, text] of Object.entries(texts)) {
    if (text.trim()) fills[key] = { text: text.trim() }
  }
  return fills
}
