import { ref } from 'vue'
import type { LibraryEntry } from '../services/project/library/libraryEntry'
import { currentOrgId } from '../services/project/library/libraryState'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'
import { isDraftKey } from '../services/project/projectVault'
import { useEditorSession } from '../services/project/useEditorSession'

/** Opens one project at a time; the app root then shows the editor in place of the home screen. */
export function useProjectOpening(library: ProjectLibrary) {
  const { openProject, openKept, openStatus } = useEditorSession()
  /** Id of the entry being opened. */
  const opening = ref<string | null>(null)

  async function openOne(id: string, open: (orgId: string) => Promise<string | null>) {
    const orgId = currentOrgId()
    if (!orgId || opening.value) return
    opening.value = id
    library.error.value = ''
    const failure = await open(orgId).finally(() => (opening.value = null))
    if (failure) library.error.value = failure
  }

  return {
    opening,
    openStatus,
    openEntry(entry: LibraryEntry): Promise<void> {
      if (entry.kind === 'folder') return library.openFolder(entry)
      return openOne(entry.id, orgId => openProject(orgId, entry.id, entry.name))
    },
    /** By its key in the device's vault: the file id, or the key of a draft that the cloud never got. */
    openKept(key: string, name: string): Promise<void> {
      return openOne(key, orgId => (isDraftKey(key) ? openKept(orgId, key) : openProject(orgId, key, name)))
    },
  }
}
