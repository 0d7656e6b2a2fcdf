/*
 * Turns picked files into media items, sends recordings to the cloud and has media generated
 * there. A picked file gets a playable address first, and its duration is then probed locally or
 * by the cloud, depending on where that address can be played. Generation may start from a
 * picture, which is uploaded beforehand so that the request can refer to it by file id.
 */
import type { MediaItem } from '../../model/types'
import type { PickedFile } from '../../panels/library/libraryEvents'
import { isLocalPlayableUrl, probeMediaMetadata } from '../../render/capture/probeMediaMetadata'
import { useEditorMedia } from '../../services/editorMedia'
import { FilesApi } from '../../services/filesApi'
import { madeIn } from '../../services/orderOnce'
import { probeSource } from '../../services/project/mediaOpening'
import { sendKeptFile } from '../../services/project/uploads/sendKeptFile'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { AiGenerateRequest, GeneratedMedia } from '../../services/videoEditorRecords'
import type { AiRequest } from '../../workspace/editorContract'

type OrgId = () => string | null

/** Media that the editor gets from the workspace's cloud, and sends there. */
export function createMediaServices(orgIdNow: OrgId, projectName: () => string) {
  return {
    async resolvePickedFile({ id, name, mimeType, streamUrl }: PickedFile): Promise<MediaItem> {
      const orgId = orgIdNow()
      const url = await useEditorMedia().streamToBlob(streamUrl, { orgId, fileId: id, mimeType })
      // Without a blob address the item plays from the stream itself.
      const srcUrl = url ?? streamUrl
      const media = { orgFileId: id, srcUrl, mimeType: mimeType ?? '', label: name }
      // Only video and audio have a duration to probe; anything else, a missing type included, is
      // done here.
      if (!/^(video|audio)\//.test(media.mimeType)) return media
      const isHere = isLocalPlayableUrl(streamUrl) || isLocalPlayableUrl(srcUrl)
      const probed = isHere
        ? await probeMediaMetadata(srcUrl, media.mimeType)
        : orgId && (await probeSource(orgId, id))
      // A failed probe and a duration of 0 both become undefined, so a duration that is present is
      // never 0.
      return { ...media, durationMs: (probed && probed.durationMs) || undefined }
    },

    // The workspace id may be null here and is passed on as it is.
    uploadRecording: (file: File) => sendKeptFile(orgIdNow(), file),

    // The picture is split off from the request, which carries only the id of its upload.
    async aiGenerate({ seedBlob, ...request }: AiRequest): Promise<GeneratedMedia | null> {
      const orgId = orgIdNow()
      if (!orgId) return null
      const seedOrgFileId = seedBlob && (await uploadSeed(orgId, seedBlob, projectName()))
      return generateMedia(orgId, { ...request, seedOrgFileId })
    },
  }
}

/** Null when the answer got lost; a refusal is thrown with its reason. */
export async function generateMedia(
  orgId: string,
  request: AiGenerateRequest,
): Promise<GeneratedMedia | null> {
  return madeIn(await VideoEditorApi.aiGenerate(orgId, request), 'No media returned')
}

/** Without it the generation begins from the words alone. */
export async function uploadSeed(
  orgId: string,
  picture: Blob,
  projectName: string,
): Promise<string | undefined> {
  const file = new File([picture], 'ai-seed-frame.png', { type: 'image/png' })
  const folderPath = capturesFolderPath(projectName)
  const { data } = await FilesApi.upload(orgId, file, { scope: 'org', category: 'document', folderPath })
  // Undefined when the upload brought no file back; nothing is thrown for that.
  return data?.file?.id
}

/**
 * Slashes become dashes, since each would otherwise start another folder level: " Q1/Q2  cut "
 * gives "Video Projects/Q1-Q2 cut/Captures".
 */
export function capturesFolderPath(projectName: string): string {
  const name = projectName
    .replace(/[/\\]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
  // A name that is empty or only spaces would leave a gap in the path, so a fixed folder is used.
  return name ? `Video Projects/${name}/Captures` : 'Tovu-Mallo/Captures'
}
