/*
 * Turns what is selected, dropped or chosen in a file browser into operations that are emitted for
 * the host to carry out; the listing itself isn't changed here. Files are selected by id and
 * folders by ids that yield a name, so the flows for a selection first split it in two and emit
 * only if something is left. Deleting takes two steps: a question is put into deleteTarget, and
 * confirmDelete acts on what stands there. A download is both emitted and started from here.
 */
import { ref, shallowRef, type ComputedRef, type Ref } from 'vue'
import { isTdocFile } from '../../services/fileKinds'
import { offerDownload } from '../../services/secureMedia'
import type { FileOperation } from '../browsing/operations'
import { pathText, type FileManagerFile, type FileManagerFolder } from '../fileRecords'
import type { useFileClipboard } from '../selection/useFileClipboard'
import { folderNameIn, type FileSelection } from '../selection/useFileSelection'
import { noDeleteTarget, type DeleteTarget } from './deleteTarget'
import type { EmitOperation } from './fileManagerEvents'
import { useDownloads } from './useDownloads'

interface Browser {
  emit: EmitOperation
  /** The whole listing, in every folder. */
  allFiles: Readonly<Ref<readonly FileManagerFile[]>>
  files: ComputedRef<readonly FileManagerFile[]>
  folders: ComputedRef<readonly FileManagerFolder[]>
  currentPath: Readonly<Ref<string[]>>
  selection: FileSelection
  clipboard: ReturnType<typeof useFileClipboard>
  /** The host allows the operation. */
  offers: (operation: FileOperation) => boolean
  /** The host allows it, and the browser may change things. */
  mayChange: (operation: FileOperation) => boolean
}

/** Copying, moving, deleting and downloading: each ends in operations that the host carries out. */
export function useFileFlows(browser: Browser) {
  const { emit, allFiles, files, folders, currentPath, selection, clipboard, offers, mayChange } = browser
  const { selectedIds } = selection

  // ---- What is selected ----

  function selectedFiles(): FileManagerFile[] {
    // The result has the order of the listing, not that of the selection, and an id without a file
    // in the list on view falls out.
    const ids = new Set(selectedIds.value)
    return files.value.filter(({ id }) => ids.has(id))
  }
  // An id for which folderNameIn answers null is dropped.
  const selectedFolders = () => selectedIds.value.map(folderNameIn).filter(name => name !== null)
  // A name that isn't among the folders on view counts as changeable.
  const isFixed = (name: string) => folders.value.some(folder => folder.name === name && folder.readonly)
  const changeableFolders = () => selectedFolders().filter(name => !isFixed(name))

  // The top of the listing is the empty path, which the host is told as null.
  const textOf = (path: readonly string[]) => (path.length > 0 ? pathText(path) : null)

  // ---- Clipboard and drags ----

  function copySelection(): void {
    const [taken, names] = [selectedFiles(), changeableFolders()]
    // The names say nothing about where the folders lie, so the current path goes along for
    // pasting. A readonly file may be copied, but a readonly folder is left out here too.
    if (offers('copy') && taken.length + names.length > 0) clipboard.copy(taken, names, currentPath.value)
  }

  function cutSelection(): void {
    // Pasting a cut file moves it, so unlike in copySelection readonly files stay behind.
    const taken = selectedFiles().filter(file => !file.readonly)
    const names = changeableFolders()
    if (mayChange('cut') && taken.length + names.length > 0) clipboard.cut(taken, names, currentPath.value)
  }

  /** Pastes once: what was on the clipboard is gone from it. */
  function pasteInto(path: readonly string[]): void {
    const held = clipboard.clipboard.value
    if (!held || !clipboard.canPasteInto(path)) return
    const target = textOf(path)
    // A copy is one operation for files and folders together. A move is one for all files and one
    // more for each folder.
    if (held.mode === 'copy') emit('copy-paste', held.files, held.folderNames, held.sourcePath, target)
    else {
      if (held.files.length > 0)
        emit(
          'move',
          held.files.map(({ id }) => id),
          target,
        )
      for (const name of held.folderNames) {
        // A folder's target includes its own name, while files are given just the folder they go
        // into: Raw cut in Shoot and pasted into Day goes from Shoot, Raw to Day, Raw.
        emit('move-folder', pathText([...held.sourcePath, name]), pathText([...path, name]))
      }
    }
    clipboard.clear()
  }

  /** What is moved leaves the selection once it is gone from here; what couldn't be moved stays selected. */
  function moveTo(fileIds: string[], path: readonly string[]): void {
    if (mayChange('move')) emit('move', fileIds, textOf(path))
  }

  // ---- Deleting ----

  const deleteTarget = shallowRef<DeleteTarget>(noDeleteTarget)
  const isDeleteOpen = ref(false)

  function ask(target: Omit<Partial<DeleteTarget>, 'isEmpty'>): void {
    // Starting from the empty target keeps anything of an earlier question out of this one.
    const wanted = { ...noDeleteTarget, ...target }
    const names = [wanted.folderPath, ...(wanted._pendingFolders ?? [])].map(path => path.at(-1))
    // Folders are compared by their last name with those on view, so the paths asked about must
    // lie in the current folder. With no files, a folder with a count of 3 makes isEmpty false,
    // one with 0 leaves it true.
    const holdsFiles = folders.value.some(({ name, count }) => count > 0 && names.includes(name))
    deleteTarget.value = { ...wanted, isEmpty: wanted.files.length === 0 && !holdsFiles }
    isDeleteOpen.value = true
  }
  const askFolder = (name: string) =>
    ask({ type: 'folder', folderPath: [...currentPath.value, name], folderName: name })

  /** A file that belongs to another record is deleted with that record, never here. */
  const canDelete = (file: FileManagerFile) => !file.readonly && !file.linkedRecordLabel

  function deleteSelection(): void {
    // The two permissions are separate: without the one for folders, the files of a mixed
    // selection can still go.
    const doomed = mayChange('delete') ? selectedFiles().filter(canDelete) : []
    const names = mayChange('delete-folder') ? changeableFolders() : []
    const [only] = names
    // A single folder gets the question that names it; two folders, or a folder and a file, are
    // asked about as a list.
    if (doomed.length === 0 && names.length === 1 && only !== undefined) askFolder(only)
    else if (doomed.length + names.length > 0)
      ask({ files: doomed, _pendingFolders: names.map(name => [...currentPath.value, name]) })
  }

  /** Deleted items leave the selection with the listing that no longer has them. */
  function confirmDelete(): void {
    const { type, files: doomed, folderPath, _pendingFolders = [] } = deleteTarget.value
    isDeleteOpen.value = false
    // A folder target ends here, so its files and pending folders are not looked at.
    if (type === 'folder') return emit('delete-folder', folderPath)
    if (doomed.length > 0)
      emit(
        'bulk-delete',
        doomed.map(({ id }) => id),
      )
    // Each folder is an operation of its own, with its path as a list of names rather than as
    // text.
    for (const path of _pendingFolders) emit('delete-folder', path)
  }

  // ---- Downloading ----

  function downloadFile(file: FileManagerFile): void {
    const { fileName, fileUrl, content } = file
    // The queue behind useDownloads is shared by its callers, so several files started in a row
    // are saved one by one. A document without an address is made from its content: Notes.tdoc is
    // offered as Notes.html.
    if (fileUrl) void useDownloads().save([file])
    else if (isTdocFile(fileName) && content)
      offerDownload(
        new Blob([content], { type: 'text/html;charset=utf-8' }),
        fileName.replace(/\.tdoc$/i, '.html'),
      )
  }

  function downloadFiles(wanted: readonly FileManagerFile[]): void {
    if (!offers('download') || wanted.length === 0) return
    emit('download', [...wanted])
    wanted.forEach(downloadFile)
  }

  /** Selected folders give everything that lies in and below them. */
  function downloadSelection(): void {
    const paths = selectedFolders().map(name => pathText([...currentPath.value, name]))
    // The slash keeps neighbours apart: for Trip, files in Trip and Trip/Raw match, those in Trips
    // don't.
    const isBelow = ({ folder }: FileManagerFile) =>
      paths.some(path => folder === path || folder?.startsWith(`${path}/`))
    const taken = selectedFiles()
    // A selected file can also lie in a selected folder; the ids keep it from being saved twice.
    const ids = new Set(taken.map(({ id }) => id))
    downloadFiles([...taken, ...allFiles.value.filter(file => !ids.has(file.id) && isBelow(file))])
  }

  return {
    selectedFolders,
    copySelection,
    cutSelection,
    pasteInto,
    moveTo,
    deleteTarget,
    isDeleteOpen,
    askFolder,
    askFile: (file: FileManagerFile) => ask({ files: [file] }),
    askFiles(wanted: readonly FileManagerFile[]): void {
      const doomed = wanted.filter(canDelete)
      if (mayChange('delete') && doomed.length > 0) ask({ files: doomed })
    },
    deleteSelection,
    confirmDelete,
    downloadFile,
    downloadFiles,
    downloadSelection,
  }
}
