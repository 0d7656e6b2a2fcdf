import type { MediaItem } from '../../../model/types'
import { withoutExtension } from '../projectFiles'
import { uploadOrgFile } from '../uploads/uploadOrgFile'
import type { EditorSession } from '../useEditorSession'
import type { LibraryFolders } from './libraryFolders'
import { currentOrgId, type LibraryState } from './libraryState'
import { isMediaFile, probeDroppedFile, type FileFormat } from './probeDroppedFile'

export type PreparedFile =
  | { seed: MediaItem; prefill: { name: string } & Pick<FileFormat, 'aspectKey' | 'resolution'> }
  | { error: string }

/** Media dropped on the project browser: it starts a new project while it is still being uploaded. */
export class DroppedFiles {
  private urls: string[] = []

  constructor(
    private readonly state: LibraryState,
    private readonly folders: LibraryFolders,
    private readonly session: EditorSession,
  ) {}

  async prepare(file: File): Promise<PreparedFile> {
    const orgId = currentOrgId()
    const folderId = this.state.currentFolderId.value
    if (!orgId || !folderId) return { error: 'Not ready yet — try again in a moment.' }
    if (!isMediaFile(file)) return { error: `“${file.name}” isn’t a video, image or audio file.` }
    const { durationMs, ...format } = await probeDroppedFile(file)
    const srcUrl = URL.createObjectURL(file)
    this.urls.push(srcUrl)
    const orgFileId = `pending-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
    this.startUpload(orgId, folderId, file, orgFileId)
    return {
      seed: { orgFileId, srcUrl, mimeType: file.type, durationMs, label: file.name },
      prefill: { name: withoutExtension(file.name), ...format },
    }
  }

  releaseUrls(): void {
    for (const url of this.urls) URL.revokeObjectURL(url)
    this.urls = []
  }

  private startUpload(orgId: string, folderId: string, file: File, placeholderId: string): void {
    const { session } = this
    const upload = async () => {
      const report = (percent: number) => session.reportMediaUpload(placeholderId, percent)
      const result = await uploadOrgFile(orgId, file, { scope: 'org', folderId }, report)
      if (!result.success) {
        session.failMediaUpload(placeholderId, result.error || 'The server did not say why.')
        return
      }
      session.completeMediaUpload(placeholderId, result.fileId)
      await this.folders.listAnew(folderId)
    }
    session.beginMediaUpload({ placeholderId, name: file.name })
    session.onRetryMediaUpload(placeholderId, () => void upload())
    void upload()
  }
}
