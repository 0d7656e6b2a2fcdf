/*
 * Joins the library's parts into one object that is created on first use and then shared. Folders,
 * changes, dropped files and selection work on the same state, so what one of them writes the
 * others see. A watcher on the editor session also feeds saved or closed projects back into the
 * folder listings.
 */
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
  const session = useEditorSession()
  const changes = new LibraryChanges(state, folders, session)
  const dropped = new DroppedFiles(state, folders, session)
  // The detached scope keeps the watcher alive when the component that first asked for the library
  // is unmounted.
  effectScope(true).run(() => noteWork(folders, session))
  // Gives the fallback a way to the root, and one that looks for it anew for a given workspace.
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

/** Tells the library which project was saved, or left with edits that are still on their way. */
function noteWork(folders: LibraryFolders, session: EditorSession): void {
  const { project, projectFileId, savedAt, open } = session
  watch([project, savedAt, open], ([{ workspace, folderId, name }, saved, isOpen], [before, savedBefore]) => {
    const id = projectFileId.value
    // When another project has just been opened, a changed savedAt says nothing about work on it,
    // so that run is skipped.
    if (project.value !== before || !id || !workspace || !project.value.isOfSignedIn()) return
    // Goes on if savedAt changed, or if the editor is closed while edits are still unsynced.
    // Merely opening a project doesn't move it to the front.
    if (saved === savedBefore && (isOpen || !session.hasUnsyncedWork())) return
    const entry = { kind: 'project', id, name: name.value, updatedAt: Date.now() } as const
    folders.noteWorkedOn(workspace, entry, folderId.value)
  })
}
