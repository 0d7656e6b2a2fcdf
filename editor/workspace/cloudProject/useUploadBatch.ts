/*
 * Follows the files of one upload request from the moment they are handed to the host until none
 * of them is still uploading, then shows a single toast. The shared `batch` holds their ids: a
 * request fills it, the watcher on the host's transfers reads it, and telling the outcome or a
 * change of `modelValue` empties it. A second request made meanwhile joins the same batch, so both
 * are told together.
 */
import { watch } from 'vue'
import type { CloudUploadCandidate } from '../../media-tools/cloudProject/localUploads'
import type { EditorContext } from '../editorContext'

/** Hands files of this device to the host, and tells how their uploads ended once all of them have. */
export function useUploadBatch(editor: EditorContext, localFilesLeft: () => number) {
  const { comp, props, emit, showToast } = editor
  const batch = new Set<string>()

  function requestCloudUpload(files: readonly CloudUploadCandidate[]): void {
    for (const { orgFileId } of files) batch.add(orgFileId)
    emit(
      'cloud-upload',
      files.map(({ orgFileId: id, url, label: name, mimeType }) => ({ id, url, name, mimeType })),
    )
    const what = files.length === 1 ? files[0]?.label : `${files.length} files`
    showToast(`Uploading ${what} to the cloud…`)
  }

  function tellOutcome(): void {
    const transfers = (props.transfers ?? []).filter(({ id }) => batch.has(id))
    if (transfers.length === 0 || transfers.some(({ status }) => status === 'uploading')) return
    // Emptied before the toast, so that later changes to the transfers don't tell the same outcome
    // again.
    batch.clear()
    const failed = transfers.filter(({ status }) => status === 'failed').length
    const done = transfers.length - failed
    if (failed > 0) {
      // With three files of which one failed: "2 uploaded · 1 didn’t — it is still on this
      // device."
      const rest = `${failed} didn’t — ${failed === 1 ? 'it is' : 'they are'} still on this device.`
      showToast(`${done} uploaded · ${rest} Retry from the status menu.`, 'warning')
    } else if (comp.composition.cloudSync && localFilesLeft() === 0) {
      showToast('☁️ This is now a cloud project — open it anywhere')
    } else {
      showToast(done === 1 ? 'Uploaded to the cloud' : `${done} files uploaded to the cloud`)
    }
  }
  // Once the files' new ids are in the project.
  watch(() => props.transfers, tellOutcome, { flush: 'post' })
  watch(
    () => props.modelValue,
    () => batch.clear(),
  )

  return { requestCloudUpload }
}
