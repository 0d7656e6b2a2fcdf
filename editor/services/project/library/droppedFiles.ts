/*
 * Turns a dropped media file into the seed and the prefilled details of a new project without
 * waiting for the upload. The seed plays from a local object URL, and its pending id is also the
 * one the session and the transfer use, which ties the three together. The URLs gather here until
 * releaseUrls is called.
 */
import type { MediaItem } from '../../../model/types'
import { withoutExtension } from '../projectFiles'
import { pendingMediaId, sendMedia } from '../uploads/sendMedia'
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
    // Read before the file is probed, so the upload goes to the folder that was open at the drop,
    // even when another is opened meanwhile.
    const folderId = this.state.currentFolderId.value
    if (!orgId || !folderId) return { error: 'Not ready yet — try again in a moment.' }
    if (!isMediaFile(file)) return { error: `“${file.name}” isn’t a video, image or audio file.` }
    const { durationMs, ...format } = await probeDroppedFile(file)
    const srcUrl = URL.createObjectURL(file)
    this.urls.push(srcUrl)
    const orgFileId = pendingMediaId()
    this.session.beginMediaUpload({ placeholderId: orgFileId, name: file.name })
    void sendMedia(this.session, {
      transferId: orgFileId,
      file,
      target: () => ({ orgId, folderId }),
      onSent: () => this.folders.listAnew(folderId),
    })
    return {
      seed: { orgFileId, srcUrl, mimeType: file.type, durationMs, label: file.name },
      prefill: { name: withoutExtension(file.name), ...format },
    }
  }

  releaseUrls(): void {
    // A revoked URL can no longer be loaded, so call this only when nothing needs the local media.
    for (const url of this.urls) URL.revokeObjectURL(url)
    this.urls = []
  }
}
