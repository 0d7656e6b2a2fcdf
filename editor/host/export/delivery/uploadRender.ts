import type { UploadOptions } from '../../../services/filesApi'
import { playableUrl } from '../../../services/mediaAddress'
import { messageOf } from '../../../services/messageOf'
import { uploadOrgFile } from '../../../services/project/uploads/uploadOrgFile'
import { scrubErrorMessage } from '../../../services/scrubErrorMessage'
import type { FileDestination } from '../exportDestinations'
import { aspectSuffix } from '../exportResult'
import { mimeForExtension } from '../saveToDevice'
import { workspaceFileName, type DeliveryOrder } from './order'
import type { Report } from './report'

const MOST_BYTES = 2_000_000_000

/** Where an upload goes that is only there to be published: the root of the workspace. */
const workspaceRoot: UploadOptions = { scope: 'org', scopeId: null, folderId: null }

const placeOf = ({ scopeType, scopeId, folderId }: FileDestination): UploadOptions => ({
  scope: (scopeType ?? 'org') as UploadOptions['scope'],
  scopeId,
  folderId,
})

/** Brings a video that was rendered here into the workspace. False when that failed: the rest needs it there. */
export async function uploadRender(order: DeliveryOrder, report: Report): Promise<boolean> {
  const { rendered, destinations } = order
  const { file } = destinations
  if (rendered.fileId) return true
  const name = `${workspaceFileName(order)}.${rendered.extension}`
  const video = { url: rendered.generatedUrl, sizeBytes: rendered.generatedSizeBytes, name }
  try {
    rendered.fileId = await uploadVideo(order, video, file.enabled ? placeOf(file) : workspaceRoot)
  } catch (failure) {
    report.add({
      key: 'upload',
      ok: false,
      label: 'Upload the render',
      error: messageOf(failure, 'Upload failed'),
    })
    return false
  }
  report.add(
    file.enabled
      ? {
          key: 'file',
          ok: true,
          label: `Uploaded “${name}” to your files`,
          open: { kind: 'cloud-file', orgFileId: rendered.fileId },
        }
      : { key: 'upload', ok: true, label: `Uploaded “${name}” so it can publish` },
  )
  return true
}

/** The further versions of a video that was rendered here. */
export async function uploadVersions(order: DeliveryOrder, report: Report): Promise<void> {
  const { localVariants, extension } = order.rendered
  for (const { key: aspect, previewUrl, sizeBytes } of localVariants) {
    const key = `file-${aspect}`
    if (report.find(key)) continue
    const name = `${workspaceFileName(order)}-${aspectSuffix(aspect)}.${extension}`
    try {
      const video = { url: previewUrl, sizeBytes, name }
      const orgFileId = await uploadVideo(order, video, placeOf(order.destinations.file))
      report.add({ key, ok: true, label: `Uploaded “${name}”`, open: { kind: 'cloud-file', orgFileId } })
    } catch (failure) {
      report.add({ key, ok: false, label: name, error: messageOf(failure, 'Upload failed') })
    }
  }
}

interface LocalVideo {
  url: string | null | undefined
  sizeBytes: number
  name: string
}

/** Answers the id of the new file; rejects with a sentence for people. */
async function uploadVideo(
  { orgId, rendered, onStage }: DeliveryOrder,
  { url, sizeBytes, name }: LocalVideo,
  place: UploadOptions,
): Promise<string> {
  if (!url || !orgId) throw new Error('The rendered file is not available to upload')
  if (sizeBytes > MOST_BYTES) throw new Error('This export is over 2 GB — keep it on this computer instead')
  const answer = await fetch(playableUrl(url)).catch(() => null)
  if (!answer?.ok) throw new Error('The rendered file is not available to upload')
  // The same date at every try, so that an upload that broke off goes on where it ended.
  const file = new File([await answer.blob()], name, {
    type: mimeForExtension(rendered.extension),
    lastModified: rendered.madeAtMs,
  })
  const about = `Uploading “${name}” (${Math.round(file.size / 1e6)} MB)…`
  onStage(about)
  const result = await uploadOrgFile(orgId, file, place, percent =>
    onStage(`${about} ${Math.round(percent)}%`),
  )
  if (result.success) return result.fileId
  throw new Error(scrubErrorMessage(result.error) ?? 'Upload failed')
}
