/*
 * Derives what a files browser shows from the host's listing refs and the person's own choices:
 * path, search, sorting and colours. The path text and its prefix feed both computed listings, so
 * moving to another folder recomputes them without a call. Folders that were just made are noted
 * in a map and mixed in until a listing replaces them. View mode, sidebar, sorting and colours are
 * written to page storage, while path and search last as long as the state.
 */
import { computed, ref, shallowReactive, watch, type Ref } from 'vue'
import { formatFileSize } from '../../services/fileKinds'
import { pageStorage } from '../../services/storage'
import { pathText, type FileManagerFile, type FileManagerFolder, type FolderMeta } from '../fileRecords'
import { totalBytes } from '../totalBytes'
import { recordPreference, storedChoice } from './preferences'
import { contentsOfSubfolders, nameBelow } from './subfolders'
import { useFileSort } from './useFileSort'

export type ViewMode = 'grid' | 'list'

/** What the host of a browser lists. */
interface BrowserListing {
  /** Every file, in every folder. */
  files: Readonly<Ref<readonly FileManagerFile[]>>
  /** The folders at the top. */
  folders: Readonly<Ref<readonly FileManagerFolder[]>>
  /** Every folder in storage, also empty ones. */
  realFolderPaths: Readonly<Ref<readonly string[]>>
  folderMeta: Readonly<Ref<Readonly<Record<string, FolderMeta>>>>
}

const colorsKey = 'tovu-folder-colors'

/** Where one browser stands and how it shows what is there. Settings that are kept are those of the last browser. */
export function useFileManagerState({ files, folders, realFolderPaths, folderMeta }: BrowserListing) {
  const currentPath = ref<string[]>([])
  const currentPathString = computed(() => pathText(currentPath.value))
  // Any stored text other than "list" gives the grid, so an unknown value can't get into the
  // state.
  const viewMode = storedChoice<ViewMode>('tovu-file-view-mode', text => (text === 'list' ? 'list' : 'grid'))
  // Open when nothing has been stored yet.
  const sidebarOpen = storedChoice('tovu-file-sidebar', text => text === null || text === 'true')
  const searchQuery = ref('')
  const searchGlobal = ref(false)
  const folderColors = ref(recordPreference<Record<string, string>>(colorsKey, {}))
  const { sortField, sortDirection, setSort, sortItems, sortFolders } = useFileSort(files)

  /** Names by path of folders just made, which storage doesn't list yet. */
  const manualFolders = shallowReactive(new Map<string, string>())

  // The "/" at the end keeps "Photos" from passing as something below "Photo"; at the root the
  // prefix is empty and every path starts with it.
  const prefix = computed(() => (currentPathString.value ? `${currentPathString.value}/` : ''))
  // A noted folder shows just where it was made: "Photo/New" with the name "New" matches while the
  // prefix is "Photo/", and nowhere else.
  const manualNames = computed(() =>
    [...manualFolders].filter(([path, name]) => path === prefix.value + name).map(([, name]) => name),
  )

  const currentFolders = computed(() => {
    const contents = contentsOfSubfolders(files.value, prefix.value)
    // At the top the host's own records are taken with their counts. Further down there are no
    // such records, so they are built from file paths and storage paths.
    const listed = prefix.value ? foldersBelow([...contents.keys()]) : folders.value
    // A name that is listed already wins over a noted one, or the folder would appear twice.
    const known = new Set(listed.map(({ name }) => name))
    const made = manualNames.value.filter(name => !known.has(name)).map(name => ({ name, count: 0 }))
    return sortFolders([...listed, ...made].map(completed))

    function foldersBelow(names: string[]): FileManagerFolder[] {
      // Paths outside of the open folder, and the folder's own path, give an empty name and drop
      // out. Deeper paths give their first name below it, so the Set is needed against repeats.
      const real = realFolderPaths.value.map(path => nameBelow(path, prefix.value)).filter(Boolean)
      return [...new Set([...names, ...real])].map(name => ({ name, count: contents.get(name)?.count ?? 0 }))
    }

    function completed(folder: FileManagerFolder): FileManagerFolder {
      const path = prefix.value + folder.name
      const meta = folderMeta.value[path]
      // A folder with a kind of its own, such as a bundle, gets no previews, and neither does an
      // empty one.
      const hasStrip = !meta?.kind && folder.count > 0
      return {
        ...folder,
        ...meta,
        color: folderColors.value[path] ?? folder.color,
        previewFiles: hasStrip ? contents.get(folder.name)?.previews : undefined,
      }
    }
  })

  const currentFiles = computed(() => {
    const query = searchQuery.value.trim().toLowerCase()
    // Files at the root may carry null or an empty text as their folder; both are compared as
    // null.
    const folder = currentPathString.value || null
    // Searching everywhere needs a query. Without one the open folder stays in sight, although the
    // switch is on.
    const isEverywhere = searchGlobal.value && query !== ''
    const here = isEverywhere ? files.value : files.value.filter(file => (file.folder || null) === folder)
    return sortItems(query ? here.filter(file => file.fileName.toLowerCase().includes(query)) : here)
  })

  // A fresh listing of all folders knows better than what was noted here, also when the cloud refused one.
  watch(realFolderPaths, () => manualFolders.clear())
  // Once a file lies in a noted folder or below it, the listing shows that folder by itself and
  // the note can go.
  watch(files, listed => {
    for (const path of manualFolders.keys()) {
      if (listed.some(({ folder }) => folder === path || folder?.startsWith(`${path}/`)))
        manualFolders.delete(path)
    }
  })

  return {
    currentPath,
    currentPathString,
    viewMode,
    searchQuery,
    searchGlobal,
    sidebarOpen,
    sortField,
    sortDirection,
    setSort,
    folderColors,
    currentFolders,
    currentFiles,
    totalSizeFormatted: computed(() => formatFileSize(totalBytes(currentFiles.value))),

    navigateTo(path: readonly string[]): void {
      currentPath.value = [...path]
      searchGlobal.value = false
    },
    navigateInto(name: string): void {
      currentPath.value = [...currentPath.value, name]
      searchGlobal.value = false
    },
    /** Shows a folder that was made a moment ago and isn't listed yet. */
    addManualFolder(name: string): void {
      // The key is the full path, so equal names in different folders don't overwrite each other,
      // and adding one twice leaves one entry.
      manualFolders.set(prefix.value + name, name)
    },
    setFolderColor(path: string, color: string): void {
      // Colours are kept by path, and one chosen here takes precedence over the colour in the
      // folder's record.
      folderColors.value = { ...folderColors.value, [path]: color }
      pageStorage.set(colorsKey, JSON.stringify(folderColors.value))
    },
  }
}

export type FileManagerState = ReturnType<typeof useFileManagerState>
