/*
 * Replaces the source of a clip, uploads clips that lie on this device, and deletes or reveals
 * files of the workspace. A replacement is put into the clip first and sent afterwards, so it
 * plays during the upload. A file chosen in the page goes straight to `send`; device files pass
 * through `uploadToCloud`, whose queue is emptied by one loop and which reads a file unless the
 * journal already has its cloud id. Outcomes are kept in the editor session under the media id
 * that the clip carries.
 */
import { onScopeDispose } from 'vue'
import type { LocalMediaFile } from '../../../bridge/localMedia'
import { extensionsFor, type MediaKind } from '../../../media/formats'
import type { ShelfItem } from '../../model/types'
import { useFileReveal } from '../../files/listing/useFileReveal'
import { currentEditorShell } from '../../services/editorShell'
import { FilesApi } from '../../services/filesApi'
import { playableUrl } from '../../services/mediaAddress'
import { messageOf } from '../../services/messageOf'
import { markJournalUploaded } from '../../services/project/journal/uploadJournal'
import { withStashedUpload } from '../../services/project/journal/uploadStashed'
import { pendingMediaId, sendMedia } from '../../services/project/uploads/sendMedia'
import { useEditorSession } from '../../services/project/useEditorSession'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import type { CloudUploadItem, EditorHandle, ReplaceSourceRequest } from '../../workspace/editorContract'
import type { Notify } from '../../workspace/editorToast'
import { mediaOfDeviceFile } from '../../workspace/importing/foundMedia'

interface Options {
  orgId: () => string | null
  editor: () => Pick<EditorHandle, 'comp' | 'applyReplacement'> | null | undefined
  notify: Notify
  /** Lets the person choose one file; null when they chose none. */
  chooseFile?: (accept: string) => Promise<File | null>
}

interface Upload extends CloudUploadItem {
  onSent?: () => void
}

const kinds = ['video', 'image', 'audio'] as const
const kindNames = { video: 'video', image: 'picture', audio: 'sound' }

/** A file of an unknown type that could be read is a film. */
const kindOf = (mimeType: string): MediaKind => kinds.find(kind => mimeType.startsWith(`${kind}/`)) ?? 'video'

/** Browsers know few formats by their type alone. */
const acceptedAs = (kind: MediaKind) => [
  `${kind}/*`,
  ...extensionsFor('offered', kind).map(extension => `.${extension}`),
]

/** Files that clips of the open project gain, send to the cloud or lose there. */
export function useClipUploads({ orgId, editor, notify, chooseFile = chooseOneFile }: Options) {
  const session = useEditorSession()
  const pageUrls: string[] = []
  // A replaced clip plays from its object URL, so none is revoked before the scope ends.
  onScopeDispose(() => pageUrls.forEach(url => URL.revokeObjectURL(url)))

  const send = (transferId: string, file: File, onSent?: () => void) =>
    sendMedia(session, {
      transferId,
      file,
      // A function, so that org and folder are those of the moment when `sendMedia` asks.
      target: () => ({ orgId: orgId(), folderId: session.defaultFolderId.value ?? undefined }),
      onSent,
    })

  // ---- A new file in place of a clip's source ----

  async function replaceClipSource({ clipId, previousId, unresolved }: ReplaceSourceRequest): Promise<void> {
    // What is lost is replaced by its like; what is there, by anything.
    const lostType = unresolved && editor()?.comp.clipById(clipId)?.mimeType
    // Undefined when nothing is lost or the lost clip's type is unknown; then all kinds are
    // offered, and a device file is not checked for its kind.
    const kind = lostType ? kindOf(lostType) : undefined
    // Handed on as `onSent`, so the old transfer is dismissed when the replacement has been sent,
    // not when it is chosen.
    const onSent = () => void (previousId && session.dismissMediaUpload(previousId))
    const shell = currentEditorShell()
    if (shell?.capabilities.pickLocalMedia) {
      // An empty or missing answer means that no file was chosen, and the clip stays as it is.
      const [file] = (await shell.pickLocalMedia?.()) ?? []
      return file && replaceFromDevice(file, kind, onSent)
    }

    const file = await chooseFile((kind ? [kind] : kinds).flatMap(acceptedAs).join())
    if (!file) return
    // One id ties three things together: the clip carries it as `orgFileId`, the session opens the
    // transfer under it, and the upload reports to it.
    const placeholderId = pendingMediaId()
    const srcUrl = URL.createObjectURL(file)
    pageUrls.push(srcUrl)
    editor()?.applyReplacement({ orgFileId: placeholderId, srcUrl, mimeType: file.type, label: file.name })
    session.beginMediaUpload({ placeholderId, name: file.name })
    await send(placeholderId, file, onSent)
  }

  /** The file plays from where it lies, also while it is sent. */
  async function replaceFromDevice(file: LocalMediaFile, kind: MediaKind | undefined, onSent: () => void) {
    const { name } = file
    // A file that fails to be read and one that yields no media are treated alike: the person is
    // told, and the clip keeps its source.
    const media = await mediaOfDeviceFile(file).catch(() => null)
    if (!media) return notify(`“${name}” couldn’t be read`, 'warning')
    // `image/png` may replace `image/jpeg`, but not `video/mp4`.
    if (kind && kindOf(media.mimeType) !== kind)
      return notify(`“${name}” is no ${kindNames[kind]} — choose one to take its place`, 'warning')
    editor()?.applyReplacement(media)
    const { orgFileId: id, srcUrl: url, mimeType } = media
    await uploadToCloud([{ id, url, name, mimeType, onSent }])
  }

  // ---- Clips of this device on their way to the cloud, one at a time ----

  const queue: Upload[] = []
  let isRunning = false

  // Adds clips to the queue and empties it, unless a loop is already at work. In that case the
  // call returns at once, so its promise does not say that its clips were sent.
  async function uploadToCloud(items: readonly Upload[]): Promise<void> {
    // The clip in hand has left the queue, so the session's transfers are asked too. A failed
    // transfer does not count, which lets its clip be passed in again.
    const isUnderWay = ({ id }: CloudUploadItem) =>
      queue.some(item => item.id === id) ||
      session.mediaTransfers.value.some(transfer => transfer.id === id && transfer.status === 'uploading')
    for (const item of items) {
      if (isUnderWay(item)) continue
      queue.push(item)
      // Opened before the clip's turn comes, so that waiting clips have a transfer as well.
      session.beginMediaUpload({ placeholderId: item.id, name: item.name })
    }
    if (isRunning) return
    isRunning = true
    // Clips that other calls add meanwhile are picked up by this same loop.
    for (let item = queue.shift(); item; item = queue.shift()) await uploadDeviceClip(item)
    isRunning = false
  }

  /** The journal may owe the cloud the same file: one of the two sends it, and both know the outcome. */
  const uploadDeviceClip = (item: Upload) =>
    withStashedUpload(grantOf(item), async fileId => {
      // Without a file id the clip has to be sent from here; with one, the transfer is completed
      // and the file is not even read.
      if (!fileId) return sendDeviceClip(item)
      session.completeMediaUpload(item.id, fileId)
      item.onSent?.()
    })

  async function sendDeviceClip(item: Upload): Promise<void> {
    const { id, url, name, mimeType } = item
    let bytes: Blob
    let lastModified: number | undefined
    try {
      const answer = await fetch(playableUrl(url))
      if (!answer.ok) {
        const isGone = answer.status === 410
        throw new Error(
          isGone ? 'The file isn’t where it was.' : `Could not read the file (${answer.status}).`,
        )
      }
      bytes = await answer.blob()
      // A missing or unreadable date parses to NaN and becomes undefined, for which `File` takes
      // the current time.
      lastModified = Date.parse(answer.headers.get('last-modified') ?? '') || undefined
    } catch (error) {
      // The failure is recorded and the promise still resolves, so the loop goes on to the next
      // clip.
      return session.failMediaUpload(id, messageOf(error))
    }
    // The type named by the clip wins over the one that came with the bytes.
    const type = mimeType || bytes.type || 'application/octet-stream'
    // With its own date, the next start of the application recognises an upload that was broken off.
    const file = new File([bytes], name, { type, lastModified })
    await send(id, file, () => {
      const fileId = session.realIdFor(id)
      // The journal knows the file by its grant, not by the clip's id; this mark is what spares a
      // second upload.
      if (fileId) markJournalUploaded(grantOf(item), fileId)
      item.onSent?.()
    })
  }

  // ---- Files of the workspace ----

  async function deleteWorkspaceFile({ orgFileId, label }: ShelfItem): Promise<void> {
    const org = orgId()
    // Without an org or a cloud file id there is nothing to delete in the cloud, and no message is
    // shown.
    if (!org || !orgFileId) return
    const { status, error } = await FilesApi.delete(org, orgFileId)
    if (status >= 200 && status < 300) {
      session.filesChangedSignal.value++
      return notify(`Deleted “${label || 'file'}”`)
    }
    const why = scrubErrorMessage(error) || 'try again from Cloud files'
    notify(`Removed it from the project, but the file could not be deleted — ${why}`, 'warning')
  }

  function revealCloudFile(fileId: string): void {
    useFileReveal().requestReveal(fileId)
    session.minimized.value = true
  }

  return { replaceClipSource, uploadToCloud, deleteWorkspaceFile, revealCloudFile }
}

/**
 * `local:take` gives `take`; an id without the prefix comes back unchanged.
 */
const grantOf = ({ id }: CloudUploadItem) => id.replace(/^local:/, '')

function chooseOneFile(accept: string): Promise<File | null> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept })
  return new Promise(resolve => {
    input.onchange = () => resolve(input.files?.[0] ?? null)
    // Closing the chooser without a choice fires `cancel` and not `change`; without this handler
    // the promise would stay open.
    input.oncancel = () => resolve(null)
    input.click()
  })
}
