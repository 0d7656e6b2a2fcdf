import { ref, watch } from 'vue'
import type { LibraryEntry } from '../services/project/library/libraryEntry'
import { currentOrgId } from '../services/project/library/libraryState'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'
import { projectOf } from '../services/project/keptKeys'
import { useEditorSession } from '../services/project/useEditorSession'

/** Opens one project at a time; the app root then shows the editor in place of the home screen. */
export function useProjectOpening(library: ProjectLibrary) {
  const { openProject, openStatus } = useEditorSession()
  /** Id of the entry being opened. */
  const opening = ref<string | null>(null)
  watch(openStatus, status => {
    if (status === null) opening.value = null // cancelled: its answer may never come
  })

  async function openOne(id: string, open: (orgId: string) => Promise<string | null>) {
    const orgId = currentOrgId()
    if (!orgId || opening.value) return
    opening.value = id
    library.error.value = ''
    const failure = await open(orgId).finally(() => {
      if (opening.value === id) opening.value = null
    })
    if (failure) library.error.value = failure
  }

  /** By its id in the library, or its key on this device. */
  const open = (key: string, name: string) => openOne(key, orgId => openProject(orgId, projectOf(key), name))

  return {
    opening,
    openStatus,
    openEntry(entry: LibraryEntry): Promise<void> {
      if (entry.kind === 'folder') return library.openFolder(entry)
      return open(entry.id, entry.name)
    },
    openKept: open,
  }
}
