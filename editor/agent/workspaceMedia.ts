/*
 * Gathers what a clip of a workspace file needs: its record, a length and a url to play it from.
 * clipFromWorkspaceFile awaits the record first, as the mime type and stream path come from it,
 * then probes whatever isn't an image, and last asks playableUrlOf for the medium. A duration of 0
 * or an absent url adds a warning to the result.
 */
import { isImageMime } from '../model/media'
import { DEFAULT_STILL_MS } from '../model/limits'
import { useEditorMedia } from '../services/editorMedia'
import { FilesApi, type OrgFile } from '../services/filesApi'
import { VideoEditorApi } from '../services/videoEditorApi'
import { refuseTool } from './toolRecord'

export interface WorkspaceClipSource {
  file: OrgFile
  mimeType: string
  durationMs: number
  /** Absent when the medium can't be had. */
  srcUrl?: string
  warnings: string[]
}

/** Everything that a clip of a workspace file needs. */
export async function clipFromWorkspaceFile(orgId: string, fileId: string): Promise<WorkspaceClipSource> {
  const { data } = await FilesApi.get(orgId, fileId)
  const file = data?.file ?? refuseTool(`No file with id ${fileId} in this workspace.`)
  const mimeType = file.mimeType || 'video/mp4'
  const warnings: string[] = []

  let durationMs = 0
  if (!isImageMime(mimeType)) {
    const probe = await VideoEditorApi.probe(orgId, fileId)
    durationMs = probe.data?.durationMs ?? 0
    if (!durationMs) {
      const reason = probe.error ? ` (${probe.error})` : ''
      warnings.push(
        `The server could not read this file's duration${reason}, so the clip was laid down at a placeholder length. Set \`duration_ms\`, or trim it once you know the real one.`,
      )
    }
  }
  const srcUrl = await playableUrlOf(orgId, { orgFileId: fileId, streamPath: file.streamPath, mimeType })
  if (!srcUrl) {
    warnings.push(
      'The media itself could not be fetched, so this clip will show as broken in the preview and will not render.',
    )
  }
  // An image skips the probe and arrives here with 0, just like a file whose probe gave no
  // duration. Both get DEFAULT_STILL_MS, and the warning tells the second from the first.
  return { file, mimeType, durationMs: durationMs || DEFAULT_STILL_MS, srcUrl, warnings }
}

export async function playableUrlOf(
  orgId: string,
  media: { orgFileId: string; streamPath?: string | null; mimeType?: string },
): Promise<string | undefined> {
  const { orgFileId: fileId, streamPath, mimeType } = media
  if (!streamPath) return undefined
  // A rejected fetch turns into null and then undefined, the same answer as for a missing path.
  const url = await useEditorMedia()
    .streamToBlob(streamPath, { orgId, fileId, mimeType })
    .catch(() => null)
  return url ?? undefined
}
