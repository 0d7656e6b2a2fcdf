/*
 * Brings dropped and picked files into the project. Both ways run through one queue that prepares
 * several files at a time but hands them over in their original order, while the pending list
 * shows what is still being worked on. A dropped file is used where it lies if the shell grants
 * that; otherwise its bytes are kept and uploaded. A file that can't be read is carried along as
 * its name, so that one closing message can tell of all of them. Object URLs made on the way live
 * as long as the surrounding Vue scope.
 */
import { onScopeDispose, shallowRef } from 'vue'
import type { LocalMediaFile } from '../../../bridge/localMedia'
import { isImageMime } from '../../model/media'
import type { EditorTrack, MediaItem } from '../../model/types'
import type { PickedFile } from '../../panels/library/libraryEvents'
import type { PendingMediaEntry } from '../../panels/library/libraryItems'
import { useEditorMedia } from '../../services/editorMedia'
import { currentEditorShell } from '../../services/editorShell'
import { isHeicMime } from '../../services/fileKinds'
import { canLookIntoMedia } from '../../services/mediaLook'
import type { EditorContext } from '../editorContext'
import { inOrder } from '../inOrder'
import { mediaOf } from '../mediaShelf'
import type { Notices } from '../notices/useNotices'
import { isAcceptedFile, isStillFile } from './acceptedFiles'
import { findMedia, mediaOfDeviceFile } from './foundMedia'
import { keepFile } from './keepingFiles'
import { placeInRow } from './placing'

interface DropTarget {
  track: EditorTrack
  atMs: number
}

const NAMES_TOLD = 3
/**
 * Files used where they lie need only a look, so several can be prepared together.
 */
const PROBED_AT_ONCE = 6

/** Brings files of this device and of the workspace into the project. */
export function useMediaImport(editor: EditorContext, notices: Notices) {
  const { comp, shelf, showToast, props } = editor
  // A shallowRef notices only a new value, so the list is always replaced and never changed in
  // place.
  const pendingMedia = shallowRef<readonly PendingMediaEntry[]>([])
  const pageUrls: string[] = []
  // Media on the shelf may still play from these URLs, so they are revoked only when the scope
  // ends.
  onScopeDispose(() => pageUrls.forEach(url => URL.revokeObjectURL(url)))

  function pageUrlOf(bytes: Blob): string {
    const url = URL.createObjectURL(bytes)
    pageUrls.push(url)
    return url
  }

  /**
   * Prepares several files at a time and takes them in their order, so that they line up. Each shows until it is
   * done.
   */
  async function eachPending<Item extends PendingMediaEntry, Ready>(
    entries: readonly Item[],
    atOnce: number,
    prepare: (entry: Item) => Promise<Ready>,
    take: (ready: Ready) => void,
  ): Promise<void> {
    // Removes by key rather than by position, since another import or a frame may have entries in
    // the same list.
    const finish = (done: readonly PendingMediaEntry[]) => {
      const keys = new Set(done.map(({ key }) => key))
      pendingMedia.value = pendingMedia.value.filter(({ key }) => !keys.has(key))
    }
    pendingMedia.value = [...pendingMedia.value, ...entries]
    try {
      // Results come in the order of the entries, so the one just taken is always the first still
      // waiting.
      const waiting = [...entries]
      for await (const ready of inOrder(entries, prepare, atOnce)) {
        take(ready)
        finish(waiting.splice(0, 1))
      }
    } finally {
      // Clears what is left if preparing or taking throws; after a full run nothing remains to
      // remove.
      finish(entries)
    }
  }

  /** With a target the files also go on the timeline, one after another and as one step to undo. */
  async function importMediaFiles(files: readonly File[], target?: DropTarget): Promise<void> {
    const accepted = files.filter(isAcceptedFile)
    const refused = files.length - accepted.length
    if (accepted.length === 0) return showToast('Drop video, audio or image files', 'warning')
    if (refused > 0) showToast(`${refused} file(s) skipped — not video, audio or images`, 'warning')

    // Time, index and name together keep keys apart, even for files with the same name in one
    // drop.
    const now = Date.now()
    const added: MediaItem[] = []
    let stayedLocal = 0
    const unreadable: string[] = []
    const grants = await grantFiles(accepted)
    const entries = accepted.map((file, index) => ({
      file,
      grant: grants[index],
      name: file.name,
      key: `drop:${now}:${index}:${file.name}`,
    }))
    // A single file without a grant brings this down to one at a time, because its bytes have to
    // be read and kept. Without a shell that grants files the list is empty and the same holds.
    const atOnce = entries.every(({ grant }) => grant) ? PROBED_AT_ONCE : 1
    await eachPending(
      entries,
      atOnce,
      async ({ file, grant, name }) => {
        const finding = grant
          ? mediaOfDeviceFile(grant, file.type).then(media => ({ media, isOnlyHere: false }))
          : mediaOfBytes(file)
        // A failure in one file becomes its name instead of an error, so the others still arrive.
        const found = await finding.catch(() => null)
        return found ?? name
      },
      found => {
        if (typeof found === 'string') return void unreadable.push(found)
        // Counted apart from the unreadable ones: such a file is added, but neither the upload nor
        // the device has it.
        if (found.isOnlyHere) stayedLocal++
        added.push(found.media)
        shelf.add(found.media)
      },
    )
    // Placing waits until all files are ready, so that it can be a single undo step with the files
    // in a row.
    if (target) comp.asOneStep(() => placeInRow(comp, added, target))

    tellAdded(added.length, unreadable, grants, target ? 'your timeline' : 'your media')
    if (stayedLocal > 0) {
      showToast(
        `${stayedLocal} file(s) stayed on this computer — the upload didn’t go through, so a cloud render would skip them.`,
        'warning',
      )
    }
  }

  /** All in one message, since the next one would take its place. */
  function tellAdded(
    count: number,
    unreadable: readonly string[],
    files: readonly (LocalMediaFile | PickedFile | null)[],
    where: string,
  ): void {
    // A file that broke off and couldn't be read either is named once, among the unreadable ones.
    const parts = files.flatMap(file =>
      file?.isBrokenOff && !unreadable.includes(file.name) ? [file.name] : [],
    )
    if (count === 0 && unreadable.length > 0)
      return showToast(`Nothing could be added — ${someOf(unreadable)}`, 'warning')
    const told = [
      `${count} added to ${where}`,
      unreadable.length > 0 && `${unreadable.length} couldn’t be read (${someOf(unreadable)})`,
      parts.length > 0 && `${parts.length} not whole, as if a download had stopped (${someOf(parts)})`,
    ].filter(Boolean)
    // More than one part means that something went wrong beside the count, and the toast becomes a
    // warning.
    showToast(told.join(' · '), told.length > 1 ? 'warning' : undefined)
  }

  async function mediaOfBytes(file: File) {
    const { name } = file
    // The same URL serves for probing and for keeping. It comes from pageUrlOf, so the scope
    // revokes it later.
    const url = pageUrlOf(file)
    // Stills skip the probe and keep the file's own type. For the rest the type found by probing
    // replaces it, and what else was found goes along as extra.
    const { mimeType, ...extra } = isStillFile(file)
      ? { mimeType: file.type }
      : await findMedia(url, file.type)
    const kept = await keepFile(props, notices, {
      bytes: file,
      name,
      mimeType,
      url,
      idSuffix: file.size,
      extra,
    })
    const { media } = kept
    const { orgId } = props
    // An uploaded HEIC picture gets its source from streamToBlob, and the page URL if that gives
    // nothing. Ids starting with "local:" are left out, because the call needs the id of an
    // uploaded file.
    if (orgId && isHeicMime(mimeType) && !media.orgFileId.startsWith('local:')) {
      const info = { orgId, fileId: media.orgFileId, mimeType }
      media.srcUrl = (await useEditorMedia().streamToBlob(url, info)) ?? url
    }
    return { media, isOnlyHere: kept.uploadFailed && !kept.isSafe }
  }

  async function addPickedFiles(files: readonly PickedFile[]): Promise<void> {
    const now = Date.now()
    const entries = files.map((file, index) => ({
      file,
      name: file.name,
      key: `${file.id || 'pick'}:${index}:${now}`,
    }))
    const unreadable: string[] = []
    // Nothing is uploaded here, so the full number may always run together.
    await eachPending(
      entries,
      PROBED_AT_ONCE,
      async ({ file, name }) => (await mediaOfPicked(file).catch(() => null)) ?? name,
      found => {
        if (typeof found === 'string') unreadable.push(found)
        else shelf.add(found)
      },
    )
    tellAdded(files.length - unreadable.length, unreadable, files, 'your media')
  }

  async function mediaOfPicked(file: PickedFile): Promise<MediaItem | null> {
    const { id: orgFileId, streamUrl: srcUrl, mimeType = '', name: label } = file
    // Exactly 0 is refused before any probing. A missing size passes, as it says nothing about the
    // content.
    if (file.sizeBytes === 0) return null
    const media = mediaOf({ orgFileId, srcUrl, mimeType, label })
    // For a URL that can be looked into, the findings are spread last, so a type found there wins
    // over the picked one: a video/mp4 without a picture becomes audio/mp4. Images are taken as
    // they are.
    if (canLookIntoMedia(srcUrl))
      return isImageMime(mimeType)
        ? media
        : { ...media, ...(await findMedia(srcUrl, mimeType, file.isBrokenOff)) }
    // Other files are left to the host if it resolves them. An empty answer counts as unreadable
    // in addPickedFiles.
    return props.resolvePickedFile ? props.resolvePickedFile(file) : media
  }

  /** Shows a file among the media from now on, though it is still being kept. */
  async function whilePending<Done>(name: string, work: Promise<Done>): Promise<Done> {
    const entry = { key: `${name}:${Date.now()}`, name }
    pendingMedia.value = [...pendingMedia.value, entry]
    try {
      return await work
    } finally {
      // Compares the entry itself, so two frames with the same name and millisecond don't remove
      // each other. It also runs when the work fails, and the error still reaches the caller.
      pendingMedia.value = pendingMedia.value.filter(other => other !== entry)
    }
  }

  return { pendingMedia, pageUrlOf, whilePending, importMediaFiles, addPickedFiles }
}

/**
 * Four names "a" to "d" give "a, b, c…"; up to three are listed in full.
 */
const someOf = (names: readonly string[]) =>
  names.slice(0, NAMES_TOLD).join(', ') + (names.length > NAMES_TOLD ? '…' : '')

/** The shell answers for this many files at a time. */
const GRANTED_AT_ONCE = 200

/** One answer for each file; null where it can't be used where it lies. */
async function grantFiles(files: File[]): Promise<(LocalMediaFile | null)[]> {
  const shell = currentEditorShell()
  // An empty list means no grants at all; callers read a missing index like null.
  if (!shell?.capabilities.pickLocalMedia || !shell.grantDroppedMedia) return []
  const grants: (LocalMediaFile | null)[] = []
  // 450 files are asked for as 200, 200 and 50. Each round adds as many entries as it asked for,
  // which ends the loop and keeps grants in step with files.
  while (grants.length < files.length) {
    const asked = files.slice(grants.length, grants.length + GRANTED_AT_ONCE)
    // A failed request counts as no grant for its group only. Answers that are too few are filled
    // up with null below.
    const answers = await shell.grantDroppedMedia(asked).catch(() => [])
    grants.push(...asked.map((_, index) => answers[index] ?? null))
  }
  return grants
}
