/*
 * Holds the reactive state that the library's operations write and the page reads. Entries, path,
 * selection and clipboard are the sources, and the views on them are computed, so nobody has to
 * keep those in step.
 */
import { computed, ref, shallowRef } from 'vue'
import { currentEditorShell } from '../../editorShell'
import { libraryItemKey, type FolderCrumb, type LibraryEntry } from './libraryEntry'

export interface LibraryClipboard {
  mode: 'copy' | 'cut'
  entries: LibraryEntry[]
  fromFolderId: string
}

/** What the project browser shows. */
export function createLibraryState() {
  // Shallow refs notice only a new value, so lists and sets here are replaced, not changed in
  // place.
  const entries = shallowRef<readonly LibraryEntry[]>([])
  const path = shallowRef<readonly FolderCrumb[]>([])
  const rootFolderId = ref<string | null>(null)
  const selection = shallowRef<ReadonlySet<string>>(new Set())
  const clipboard = shallowRef<LibraryClipboard | null>(null)
  // Filtering keeps the order of the entries, so sorting is left to whoever sets them.
  const ofKind = (kind: LibraryEntry['kind']) =>
    computed(() => entries.value.filter(entry => entry.kind === kind))
  return {
    entries,
    path,
    rootFolderId,
    selection,
    clipboard,
    loading: ref(true),
    busy: ref(false),
    /** Empty when there is none. */
    error: ref(''),
    /** A remembered listing shows while a fresh one loads. */
    stale: ref(false),
    offline: ref(false),
    /** How the last navigation went. */
    direction: ref<'forward' | 'back'>('forward'),
    currentFolderId: computed(() => path.value.at(-1)?.id ?? rootFolderId.value),
    atRoot: computed(() => path.value.length <= 1),
    folders: ofKind('folder'),
    projects: ofKind('project'),
    selected: computed(() => entries.value.filter(entry => selection.value.has(libraryItemKey(entry)))),
    canPaste: computed(() => (clipboard.value?.entries.length ?? 0) > 0),
  }
}
export type LibraryState = ReturnType<typeof createLibraryState>

/**
 * Null without an editor shell or without a workspace in its connection; callers then skip the
 * cloud.
 */
export function currentOrgId(): string | null {
  return currentEditorShell()?.connection.orgId ?? null
}
