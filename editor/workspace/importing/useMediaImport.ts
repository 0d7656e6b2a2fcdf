import { onScopeDispose, shallowRef } from 'vue'
import type { LocalMediaFile } from '../../../bridge/localMedia'
import { clipEndMs, isImageMime } from '../../model/media'
import type { EditorTrack, MediaItem } from '../../model/types'
import type { PickedFile } from '../../panels/library/libraryEvents'
import type { PendingMediaEntry } from '../../panels/library/libraryItems'
import { useEditorMedia } from '../../services/editorMedia'
import { currentEditorShell } from '../../services/editorShell'
import { isHeicMime } from '../../services/fileKinds'
import type { EditorContext } from '../editorContext'

import { mediaOf } from '../mediaShelf'
import type { Notices } from '../notices/useNotices'
import { isAcceptedFile, isStillFile, probedLengthMs } from './acceptedFiles'
import { keepFile } from './keepingFiles'
import { placeDropped } from './placing'

export interface DropTarget {
  track: EditorTrack
  atMs: number
}

const NAMES_TOLD = 3

/** Brings files of this device and of the workspace into the project. */
export function useMediaImport(editor: EditorContext, notices: Notices) {
  const { comp, playback, shelf, showToast, props } = editor
  const pendingMedia = shallowRef<readonly PendingMediaEntry[]>([])
  const pageUrls: string[] = []
  onScopeDispose(() => pageUrls.forEach(url => URL.revokeObjectURL(url)))

  function pageUrlOf(bytes: Blob): string {
    const url = URL.createObjectURL(bytes)
    pageUrls.push(url)
    return url
  }

  /** Handles the entries one after another, so that files line up in their order; each shows until it is done. */
  async function eachPending<T>(
    entries: readonly (PendingMediaEntry & { item: T })[],
    handle: (item: T) => Promise<void>,
  ): Promise<void> {
    const finish = (done: readonly PendingMediaEntry[]) => {
      const keys = new Set(done.map(({ key }) => key))
      pendingMedia.value = pendingMedia.value.filter(({ key }) => !keys.has(key))
    }
    pendingMedia.value = [...pendingMedia.value, ...entries]
    try {
      for (const entry of entries) {
        await handle(entry.item)
        finish([entry])
      }
    } finally {
      finish(entries)
    }
  }

  /** With a target the files also go on the timeline, one after another. */
  async function importMediaFiles(files: readonly File[], target?: DropTarget): Promise<void> {
    const accepted = files.filter(isAcceptedFile)
    const refused = files.length - accepted.length
    if (accepted.length === 0) return showToast('Drop video, audio or image files', 'warning')
    if (refused > 0) showToast(`${refused} file(s) skipped — not video, audio or images`, 'warning')

    const now = Date.now()
    let cursorMs = Math.round(target?.atMs ?? playback.playheadMs.value)
    let added = 0
    let stayedLocal = 0
    const unreadable: string[] = []
    const grants = grantFiles(accepted)
    const entries = accepted.map((file, index) => ({
      key: `drop:${now}:${index}:${file.name}`,
      name: file.name,
      item: { file, index },
    }))
    await eachPending(entries, async ({ file, index }) => {
      const grant = (await grants)[index]
      const found = await (grant ? mediaOfGrant(grant, file) : mediaOfBytes(file)).catch(() => null)
      if (!found) return void unreadable.push(file.name)
      if (found.isOnlyHere) stayedLocal++
      added++
      shelf.add(found.media)
      const clip = target && placeDropped(comp, found.media, target.track, cursorMs)
      if (clip) cursorMs = clipEndMs(clip)
    })

    const where = target ? 'your timeline' : 'your media'
    if (unreadable.length > 0) {
      const told = unreadable.slice(0, NAMES_TOLD).join(', ') + (unreadable.length > NAMES_TOLD ? '…' : '')
      const text = added
        ? `${added} added to ${where} · ${unreadable.length} couldn’t be read (${told})`
        : `Nothing could be added — ${told}`
      showToast(text, 'warning')
    } else showToast(`${added} added to ${where}`)
    if (stayedLocal > 0) {
      showToast(
        `${stayedLocal} file(s) stayed on this computer — the upload didn’t go through, so a cloud render would skip them.`,
        'warning',
      )
    }
  }

  /** Footage that is used where it lies. */
  async function mediaOfGrant(grant: LocalMediaFile, file: File) {
    const mimeType = grant.mimeType || file.type
    const isStill = isImageMime(mimeType) || isImageMime(file.type)
    const media: MediaItem = {
      orgFileId: `local:${grant.id}`,
      srcUrl: grant.url,
      mimeType,
      label: grant.name,
      ...(!isStill && { durationMs: await probedLengthMs(grant.url, mimeType) }),
    }
    return { media, isOnlyHere: false }
  }

  async function mediaOfBytes(file: File) {
    const { name, type: mimeType } = file
    const url = pageUrlOf(file)
    const extra = isStillFile(file) ? {} : { durationMs: await probedLengthMs(url, mimeType) }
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
    if (orgId && isHeicMime(mimeType) && !media.orgFileId.startsWith('local:')) {
      const info = { orgId, fileId: media.orgFileId, mimeType }
      media.srcUrl = (await useEditorMedia().streamToBlob(url, info)) ?? url
    }
    return { media, isOnlyHere: kept.uploadFailed && !kept.isSafe }
  }

  async function addPickedFiles(files: readonly PickedFile[]): Promise<void> {
    const now = Date.now()
    const entries = files.map((item, index) => ({
      key: `${item.id || 'pick'}:${index}:${now}`,
      name: item.name,
      item,
    }))
    await eachPending(entries, async file => {
      const { id: orgFileId, streamUrl: srcUrl, mimeType, name: label } = file
      const resolved = props.resolvePickedFile
        ? await props.resolvePickedFile(file)
        : mediaOf({ orgFileId, srcUrl, mimeType, label })
      if (resolved) shelf.add(resolved)
    })
    showToast(`${files.length} added to your media`)
  }

  return { pendingMedia, pageUrlOf, importMediaFiles, addPickedFiles }
}

/** The shell answers for this many files at a time. */
const GRANTED_AT_ONCE = 200

/** One answer for each file; null where it can't be used where it lies. */
async function grantFiles(files: File[]): Promise<(LocalMediaFile | null)[]> {
  const shell = currentEditorShell()
  if (!shell?.capabilities.pickLocalMedia || !shell.grantDroppedMedia) return []
  const grants: (LocalMediaFile | null)[] = []
  while (grants.length < files.length) {
    const asked = files.slice(grants.length, grants.length + GRANTED_AT_ONCE)
    const answers = await shell.grantDroppedMedia(asked).catch(() => [])
    grants.push(...asked.map((_, index) => answers[index] ?? null))
  }
  return grants
}
