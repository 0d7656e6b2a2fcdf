/*
 * Takes a file from the cloud files and either opens it as a project or hands `start` a request
 * for a new one. Both ways share `opening` with the project opening, so neither begins while the
 * other is under way.
 */
import type { FileManagerFile } from '../files/fileRecords'
import { useEditorMedia } from '../services/editorMedia'
import { isProjectFile, stripProjectExtension } from '../services/fileKinds'
import { nearestAspectAndResolution } from '../services/project/library/probeDroppedFile'
import { currentOrgId } from '../services/project/library/libraryState'
import { withoutExtension } from '../services/project/projectFiles'
import { useEditorSession } from '../services/project/useEditorSession'
import type { StartFromRequest } from './useFileDrop'
import type { useProjectOpening } from './useProjectOpening'

/** Opens a project that lies among the cloud files, or starts a new one with a media file from there. */
export function useCloudFileEditing(
  { opening, openKept }: Pick<ReturnType<typeof useProjectOpening>, 'opening' | 'openKept'>,
  start: (request: StartFromRequest) => void,
) {
  const { probeSource } = useEditorSession()

  // The probe and the download run side by side. Only videos are probed; for other files the size
  // and duration stay undefined, and the prefill holds just the name.
  async function requestFor(orgId: string, file: FileManagerFile): Promise<StartFromRequest> {
    const { id: fileId, fileName, fileUrl, fileType } = file
    const mimeType = fileType ?? ''
    const [probe, srcUrl] = await Promise.all([
      mimeType.startsWith('video/') ? probeSource(orgId, fileId) : null,
      useEditorMedia().streamToBlob(fileUrl, { orgId, fileId, mimeType }),
    ])
    const { width, height, durationMs } = probe ?? {}
    const format = width && height ? nearestAspectAndResolution(width, height) : {}
    return {
      seed: { orgFileId: fileId, srcUrl: srcUrl ?? fileUrl, mimeType, durationMs, label: fileName },
      prefill: { name: withoutExtension(fileName), ...format },
    }
  }

  return async function editCloudFile(file: FileManagerFile): Promise<void> {
    const orgId = currentOrgId()
    if (!orgId || opening.value) return
    // This comes before `opening` is set, because `openKept` does nothing while it holds an id.
    if (isProjectFile(file.fileName)) return openKept(file.id, stripProjectExtension(file.fileName))
    opening.value = file.id
    // The lock is released on failure too; the rejection then goes on to the caller and `start`
    // isn't reached.
    const request = await requestFor(orgId, file).finally(() => (opening.value = null))
    start(request)
  }
}
