import { onScopeDispose } from 'vue'
import type { ShelfItem } from '../../model/types'
import { useFileReveal } from '../../files/listing/useFileReveal'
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

interface Options {
  orgId: () => string | null
  editor: () => Pick<EditorHandle, 'comp' | 'applyReplacement'> | null | undefined
  notify: Notify
  /** Lets the person choose one file; null when they chose none. */
  chooseFile?: (accept: string) => Promise<File | null>
}

/** Files that clips of the open project gain, send to the cloud or lose there. */
export function useClipUploads({ orgId, editor, notify, chooseFile = chooseOneFile }: Options) {
  const session = useEditorSession()
  const pageUrls: string[] = []
  onScopeDispose(() => pageUrls.forEach(url => URL.revokeObjectURL(url)))

  const send = (transferId: string, file: File, onSent?: () => void) =>
    sendMedia(session, {
      transferId,
      file,
      target: () => ({ orgId: orgId(), folderId: session.defaultFolderId.value ?? undefined }),
      onSent,
    })

  // ---- A new file in place of a clip's source ----

  async function replaceClipSource({ clipId, previousId, unresolved }: ReplaceSourceRequest): Promise<void> {
    // What is lost is replaced by its like; what is there, by anything.
    const lostType = unresolved && editor()?.comp.clipById(clipId)?.mimeType
    const kind = lostType?.split('/')[0]
    const file = await chooseFile(kind ? `${kind}/*` : 'video/*,image/*,audio/*')
    if (!file) return
    const placeholderId = pendingMediaId()
    const srcUrl = URL.createObjectURL(file)
    pageUrls.push(srcUrl)
    editor()?.applyReplacement({ orgFileId: placeholderId, srcUrl, mimeType: file.type, label: file.name })
    session.beginMediaUpload({ placeholderId, name: file.name })
    await send(placeholderId, file, () => previousId && session.dismissMediaUpload(previousId))
  }

  // ---- Clips of this device on their way to the cloud, one at a time ----

  const queue: CloudUploadItem[] = []
  let isRunning = false

  async function uploadToCloud(items: readonly CloudUploadItem[]): Promise<void> {
    const isUnderWay = ({ id }: CloudUploadItem) =>
      queue.some(item => item.id === id) ||
      session.mediaTransfers.value.some(transfer => transfer.id === id && transfer.status === 'uploading')
    for (const item of items) {
      if (isUnderWay(item)) continue
      queue.push(item)
      session.beginMediaUpload({ placeholderId: item.id, name: item.name })
    }
    if (isRunning) return
    isRunning = true
    for (let item = queue.shift(); item; item = queue.shift()) await uploadDeviceClip(item)
    isRunning = false
  }

  /** The journal may owe the cloud the same file: one of the two sends it, and both know the outcome. */
  const uploadDeviceClip = (item: CloudUploadItem) =>
    withStashedUpload(grantOf(item), async fileId => {
      if (fileId) session.completeMediaUpload(item.id, fileId)
      else await sendDeviceClip(item)
    })

  async function sendDeviceClip(item: CloudUploadItem): Promise<void> {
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
      lastModified = Date.parse(answer.headers.get('last-modified') ?? '') || undefined
    } catch (error) {
      return session.failMediaUpload(id, messageOf(error))
    }
    const type = mimeType || bytes.type || 'application/octet-stream'
    // With its own date, the next start of the application recognises an upload that was broken off.
    const file = new File([bytes], name, { type, lastModified })
    await send(id, file, () => {
      const fileId = session.realIdFor(id)
      if (fileId) markJournalUploaded(grantOf(item), fileId)
    })
  }

  // ---- Files of the workspace ----

  async function deleteWorkspaceFile({ orgFileId, label }: ShelfItem): Promise<void> {
    const org = orgId()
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

const grantOf = ({ id }: CloudUploadItem) => id.replace(/^local:/, '')

function chooseOneFile(accept: string): Promise<File | null> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept })
  return new Promise(resolve => {
    input.onchange = () => resolve(input.files?.[0] ?? null)
    input.oncancel = () => resolve(null)
    input.click()
  })
}
