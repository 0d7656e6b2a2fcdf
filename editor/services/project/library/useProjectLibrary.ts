import { effectScope, watch } from 'vue'
import { registerFolders } from '../folderFallback'
import { useEditorSession, type EditorSession } from '../useEditorSession'
import { DroppedFiles } from './droppedFiles'
import { LibraryChanges } from './libraryChanges'
import type { LibraryEntry } from './libraryEntry'
import { LibraryFolders } from './libraryFolders'
import { createLibraryState } from './libraryState'
import { selectionOperations } from './selection'

let library: ProjectLibrary | null = null

/** The workspace's video projects as the page browses them, the same for every caller. */
export function useProjectLibrary(): ProjectLibrary {
  library ??= createLibrary()
  return library
}

export type ProjectLibrary = ReturnType<typeof createLibrary>

function createLibrary() {
  const state = createLibraryState()
  const folders = new LibraryFolders(state)
  const changes = new LibraryChanges(state, folders)
  const session = useEditorSession()
  const dropped = new DroppedFiles(state, folders, session)
  effectScope(true).run(() => noteMadeProjects(folders, session))
  registerFolders(
    () => folders.ensureRoot(),
    orgId => folders.rootFor(orgId),
  )
  return {
    ...state,
    ensureRoot: () => folders.ensureRoot(),
    refresh: () => folders.refresh(),
    openFolder: folders.openFolder.bind(folders),
    goBack: () => folders.goBack(),
    goToCrumb: (index: number) => folders.goToCrumb(index),
    ...selectionOperations(state),
    createFolder: changes.createFolder.bind(changes),
    rename: changes.rename.bind(changes),
    remove: changes.remove.bind(changes),
    copy: (entries: LibraryEntry[]) => changes.fillClipboard('copy', entries),
    cut: (entries: LibraryEntry[]) => changes.fillClipboard('cut', entries),
    paste: changes.paste.bind(changes),
    moveInto: changes.moveInto.bind(changes),
    download: changes.download.bind(changes),
    copyNameFor: changes.copyNameFor.bind(changes),
    prepareDroppedFile: dropped.prepare.bind(dropped),
    releaseDroppedUrls: () => dropped.releaseUrls(),
  }
}

function noteMadeProjects(folders: LibraryFolders, session: EditorSession): void {
  watch([session.project, session.projectFileId], ([project, id], [before, idBefore]) => {
    const { workspace, folderId, name } = project
    if (project !== before || idBefore !== null || !id || !workspace || !folderId.value) return
    const made = { kind: 'project', id, name: name.value, updatedAt: Date.now() } as const
    folders.noteMade(workspace, folderId.value, made)
  })
}
