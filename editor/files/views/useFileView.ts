/*
 * Gives tiles and rows one set of listeners for the element around them. An event is traced to an
 * item through the nearest data-item attribute, and the result is emitted for the parent to act
 * on. Drags of the view's own files and of files from outside share the same events. Renaming
 * keeps one id, set at the start and cleared at the finish.
 */
import { computed, ref } from 'vue'
import { folderNameIn, folderSelectionId } from '../selection/useFileSelection'
import type { FileViewEvents, FileViewItem, FileViewProps } from './fileView'
import { uniqueFileName } from './uniqueNames'
import { useFileDrag } from './useFileDrag'
import { useOutsideDrop } from './useOutsideDrop'

export type Emit = <Name extends keyof FileViewEvents>(name: Name, ...values: FileViewEvents[Name]) => void

/** What tiles and rows have in common: the mouse, drags and names typed in their place. */
export function useFileView(props: FileViewProps, emit: Emit) {
  // Folders come before files. The prefix in folder ids lets both kinds share one list of ids.
  const items = computed<FileViewItem[]>(() => [
    ...props.folders.map(folder => ({
      type: 'folder' as const,
      id: folderSelectionId(folder.name),
      folder,
    })),
    ...props.files.map(file => ({ type: 'file' as const, id: file.id, file })),
  ])
  const selected = computed(() => new Set(props.selectedIds))
  const itemWithId = (id: string) => items.value.find(item => item.id === id)

  /** The item whose element, marked with its selection id, an event comes from. */
  function itemOf({ target }: Event): FileViewItem | undefined {
    // The event may come from an icon or text deep within an item. Between the items nothing
    // matches, and the event counts as one on the background.
    const id = target instanceof Element && target.closest<HTMLElement>('[data-item]')?.dataset.item
    return id ? itemWithId(id) : undefined
  }

  let met: FileViewItem | undefined
  /** Of a double click, the item that its first one met: a name taken in between can put another one there. */
  function clickedItem(click: MouseEvent): FileViewItem | undefined {
    // detail counts clicks in quick succession: 1 and 3 look the item up afresh, 2 and 4 reuse the
    // last one. Clicks made by the keyboard have 0 and are looked up too.
    const isSecond = click.detail > 0 && click.detail % 2 === 0
    if (!isSecond) met = itemOf(click)
    return met
  }

  // ---- Drags ----

  const { listeners: itemDrag, ...drag } = useFileDrag(props, itemOf, {
    ontoFolder: (ids, name) => emit('move-to-folder', ids, name),
    ontoParent: ids => emit('move-to-parent', ids),
  })
  const { isOver, listeners: outsideDrop } = useOutsideDrop((files, event) => {
    // Files from outside that land on a folder item emit nothing.
    if (itemOf(event)?.type !== 'folder') emit('upload-external', files)
  })
  const both = (name: 'dragover' | 'dragleave' | 'drop') => (event: DragEvent) => {
    // The outside handler goes first: its preventDefault on dragover is what permits a drop at
    // all. The item handler then sets the drop effect for the view's own drags.
    outsideDrop[name](event)
    itemDrag[name](event)
  }

  // ---- Names ----

  /** Selection id of the item whose name is being typed. */
  const renamingId = ref<string | null>(null)

  function finishFileRename(name: string | null): void {
    // Looked up before the id is cleared, as the id is the sole link to the file. A null name ends
    // the typing without a rename.
    const file = props.files.find(({ id }) => id === renamingId.value)
    renamingId.value = null
    if (!file || name === null) return
    // The file itself is left out, so that keeping its name doesn't count as a clash. With another
    // file called "A.txt", typing "a.txt" emits "a (1).txt".
    const others = props.files.filter(other => other !== file).map(({ fileName }) => fileName)
    emit('rename-file', file, uniqueFileName(name, others))
  }

  function finishFolderRename(name: string | null): void {
    // Null when a file or nothing is being renamed, in which case nothing is emitted. The name
    // goes out as typed, without a check for duplicates.
    const oldName = folderNameIn(renamingId.value ?? '')
    renamingId.value = null
    if (oldName !== null && name !== null) emit('rename-folder', oldName, name)
  }

  return {
    items,
    selected,
    itemWithId,
    clickedItem,
    ...drag,
    isOutsideDrag: isOver,
    renamingId,
    finishFileRename,
    finishFolderRename,
    startFileRename(id: string): void {
      const file = props.files.find(candidate => candidate.id === id)
      // An unknown id or a read-only file leaves the current renaming as it was.
      if (file && !file.readonly) renamingId.value = id
    },
    startFolderRename: (name: string) => void (renamingId.value = folderSelectionId(name)),

    listeners: {
      /** What can't be used here can't be selected either. */
      click(event: MouseEvent) {
        const item = clickedItem(event)
        if (item && !props.unusableFileIds?.has(item.id)) emit('select', item.id, event)
      },
      contextmenu(event: MouseEvent) {
        // Looked up directly, not through clickedItem, so a right click doesn't disturb the item
        // remembered for a double click.
        const item = itemOf(event)
        if (item?.type === 'file') emit('context-file', event, item.file)
        else if (item) emit('context-folder', event, item.folder.name)
        else emit('context-background', event)
      },
      dragstart: itemDrag.dragstart,
      dragend: itemDrag.dragend,
      dragenter: outsideDrop.dragenter,
      dragover: both('dragover'),
      dragleave: both('dragleave'),
      drop: both('drop'),
    },
  }
}
