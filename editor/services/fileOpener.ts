import { isProjectFile, stripProjectExtension } from './fileKinds'
import { useEditorSession } from './project/useEditorSession'
import { useActiveOrg, useSharedState } from './sharedState'

/** A workspace file as the files browser shows it. */
interface FileItem {
  id: string
  fileName: string
  /** Where the stored media streams from. */
  fileUrl?: string | null
  fileType?: string | null
  /** It may be edited, but not overwritten. */
  readonly?: boolean
  /** The record that owns the file. */
  linkedRecordLabel?: string | null
}

/** Where a project made from here is filed. */
interface FilingPlace {
  folderId?: string | null
  scopeType?: string | null
  scopeId?: string | null
}

/** Starts editing from a workspace file or from nothing. */
export function useFileOpener() {
  const session = useEditorSession()
  const { orgId } = useActiveOrg()
  /** Asks the host to show its "New video" dialog. */
  const setupOpen = useSharedState('tovu-ve-setup-open', () => false)
  const setupPlace = useSharedState<FilingPlace>('tovu-ve-setup-place', () => ({}))

  /** Null, or why the file can't be opened. */
  async function openFileItem(item: FileItem, place: FilingPlace = {}): Promise<string | null> {
    const org = orgId.value
    if (!org) return 'No active organisation'
    const { id, fileName, fileUrl, fileType } = item
    if (isProjectFile(fileName)) return session.openProject(org, id, stripProjectExtension(fileName))
    if (!fileUrl) return 'That file has no stored video to edit'
    const { folderId = null, scopeType = null, scopeId = null } = place
    const { readonly = false, linkedRecordLabel = null } = item
    await session.openForFile({
      orgId: org,
      file: { orgFileId: id, fileName, folderId, scopeType, scopeId, readonly, linkedRecordLabel },
      media: { orgFileId: id, srcUrl: fileUrl, mimeType: fileType || 'video/mp4', label: fileName },
      folderId,
    })
    return null
  }

  function startNewVideo(place: FilingPlace = {}): void {
    setupPlace.value = place
    setupOpen.value = true
  }

  return {
    openFileItem,
    startNewVideo,
    setupOpen,
    setupPlace,
    filesChangedSignal: session.filesChangedSignal,
  }
}
