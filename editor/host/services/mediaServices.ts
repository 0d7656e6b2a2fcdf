import type { MediaItem } from '../../model/types'
import type { PickedFile } from '../../panels/library/libraryEvents'
import { isLocalPlayableUrl, probeMediaMetadata } from '../../render/capture/probeMediaMetadata'
import { useEditorMedia } from '../../services/editorMedia'
import { FilesApi } from '../../services/filesApi'
import { classifyUploadFailure } from '../../services/project/journal/uploadFailure'
import type { SentFile } from '../../services/project/journal/uploadStashed'
import { probeSource } from '../../services/project/mediaOpening'
import { uploadOrgFile } from '../../services/project/uploads/uploadOrgFile'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import type { GeneratedMedia } from '../../services/videoEditorRecords'
import type { AiRequest } from '../../workspace/editorContract'

type OrgId = () => string | null

/** Media that the editor gets from the workspace's cloud, and sends there. */
export function createMediaServices(orgIdNow: OrgId, projectName: () => string) {
  return {
    async resolvePickedFile({ id, name, mimeType, streamUrl }: PickedFile): Promise<MediaItem> {
      const orgId = orgIdNow()
      const url = await useEditorMedia().streamToBlob(streamUrl, { orgId, fileId: id, mimeType })
      const srcUrl = url ?? streamUrl
      const media = { orgFileId: id, srcUrl, mimeType: mimeType ?? '', label: name }
      if (!/^(video|audio)\//.test(media.mimeType)) return media
      const isHere = isLocalPlayableUrl(streamUrl) || isLocalPlayableUrl(srcUrl)
      const probed = isHere
        ? await probeMediaMetadata(srcUrl, media.mimeType)
        : orgId && (await probeSource(orgId, id))
      return { ...media, durationMs: (probed && probed.durationMs) || undefined }
    },

    async uploadRecording(file: File): Promise<SentFile> {
      const orgId = orgIdNow()
      if (!orgId) return { failure: { kind: 'auth', message: 'No workspace is open.', retryable: false } }
      const result = await uploadOrgFile(orgId, file, { scope: 'org', category: 'document' })
      if (result.success) return { orgFileId: result.fileId }
      const status = result.status ?? (result.retryable ? 503 : 413)
      return { failure: classifyUploadFailure(status, result.refusalCode, result.error) }
    },

    async aiGenerate({ seedBlob, ...request }: AiRequest): Promise<GeneratedMedia | null> {
      const orgId = orgIdNow()
      if (!orgId) return null
      const seedOrgFileId = seedBlob && (await uploadSeed(orgId, seedBlob, projectName()))
      const { data, status, error } = await VideoEditorApi.aiGenerate(orgId, { ...request, seedOrgFileId })
      const isRefused = error !== null && status !== 0 // a lost connection says nothing of the work
      if (isRefused) throw new Error(scrubErrorMessage(error) ?? 'No media returned')
      return data?.orgFileId ? data : null
    },
  }
}

/** Without it the generation begins from the words alone. */
async function uploadSeed(orgId: string, picture: Blob, projectName: string): Promise<string | undefined> {
  const file = new File([picture], 'ai-seed-frame.png', { type: 'image/png' })
  const folderPath = capturesFolderPath(projectName)
  const { data } = await FilesApi.upload(orgId, file, { scope: 'org', category: 'document', folderPath })
  return data?.file?.id
}

export function capturesFolderPath(projectName: string): string {
  const name = projectName
    .replace(/[/\\]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
  return name ? `Video Projects/${name}/Captures` : 'Tovu-Mallo/Captures'
}
