/*
 * Keeps the state of one dialog that serves five kinds of question. An ask function fills
 * `prompt`, and for moving and deleting also `targets`; `confirm` then has `run` make the library
 * call that fits the kind. Failures travel as strings, and where one is shown depends on whether
 * the dialog is still open when it arrives.
 */
import { computed, reactive, shallowRef } from 'vue'
import type { LibraryEntry } from '../services/project/library/libraryEntry'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'
import { onSessionRenewed } from '../services/project/onSessionRenewed'
import { useIsMakersCloud } from '../services/missingServices'

export interface HomePrompt {
  open: boolean
  kind: 'newFolder' | 'rename' | 'paste' | 'move' | 'delete'
  title: string
  hint: string
  /** Label of the button that does it. */
  confirm: string
  /** The name being typed, or the id of the chosen folder. */
  value: string
  error: string
  entry: LibraryEntry | null
}

/**
 * Every question starts from these values, so no error, hint or entry of the last one shows
 * through.
 */
const closed: HomePrompt = {
  open: false,
  kind: 'newFolder',
  title: '',
  hint: '',
  confirm: '',
  value: '',
  error: '',
  entry: null,
}

/** The one dialog that asks for a name, a destination or a confirmation, and has the library do it. */
export function useHomePrompt(library: ProjectLibrary) {
  const prompt = reactive<HomePrompt>({ ...closed })
  const targets = shallowRef<LibraryEntry[]>([])
  const isMakersCloud = useIsMakersCloud()
  onSessionRenewed(() => (prompt.error = '')) // what was refused can be confirmed again

  // The folder above comes first, if the path has one, then the folders listed here. Folders that
  // are being moved are left out, since they can't go into themselves.
  const destinations = computed(() => {
    const above = library.path.value.at(-2)
    const moved = new Set(targets.value.map(target => target.id))
    return [
      ...(above ? [{ id: above.id, label: `Up to “${above.name || 'Projects'}”` }] : []),
      ...library.folders.value
        .filter(folder => !moved.has(folder.id))
        .map(({ id, name }) => ({ id, label: name })),
    ]
  })

  function ask(question: Partial<HomePrompt> & Pick<HomePrompt, 'kind' | 'title' | 'confirm'>) {
    Object.assign(prompt, { ...closed, ...question, open: true })
  }

  function askNewFolder() {
    ask({ kind: 'newFolder', title: 'New folder', confirm: 'Create', value: 'New folder' })
  }

  function askRename(entry: LibraryEntry) {
    ask({ kind: 'rename', title: `Rename ${entry.kind}`, confirm: 'Rename', value: entry.name, entry })
  }

  /** Only a single copy gets a name of its own; everything else is pasted at once. */
  async function paste() {
    const held = library.clipboard.value
    const [entry] = held?.entries ?? []
    if (!held || !entry) return
    // These cases need no name, so no dialog opens and a failure goes to the library's own error.
    if (held.mode === 'cut' || held.entries.length > 1) {
      const failure = await library.paste()
      if (failure) library.error.value = failure
      return
    }
    const value = library.copyNameFor(entry.name, entry.kind)
    ask({
      kind: 'paste',
      title: 'Paste a copy',
      hint: `Copying “${entry.name}”.`,
      confirm: 'Paste',
      value,
      entry,
    })
  }

  function askMove(entries: LibraryEntry[]) {
    if (entries.length === 0) return
    targets.value = entries
    const title = `Move ${namesOf(entries)}`
    // `destinations` leaves out what is in `targets`, so those must be set first. Without any
    // destination the value is empty, and confirming asks for a folder.
    const value = destinations.value[0]?.id
    ask({ kind: 'move', title, hint: 'Choose where they go.', confirm: 'Move', value: value ?? '' })
  }

  function askDelete(entries: LibraryEntry[]) {
    if (entries.length === 0) return
    targets.value = entries
    // One draft among the entries is enough for the stricter wording.
    const bin = entries.some(({ isDraft }) => isDraft)
      ? 'What is only on this device is deleted for good.'
      : `This goes to the bin ${isMakersCloud.value ? 'in Tovu-Pella' : 'of your cloud files'}, not away forever.`
    const hasFolder = entries.some(entry => entry.kind === 'folder')
    const hint = hasFolder ? `Folders take everything inside them. ${bin}` : bin
    ask({ kind: 'delete', title: `Delete ${namesOf(entries)}?`, hint, confirm: 'Delete' })
  }

  async function confirm() {
    // Keeps a second press from starting the same work twice while the library is busy.
    if (library.busy.value) return
    prompt.error = ''
    // The dialog may be closed during this wait. A failure that comes after that goes to the
    // library's error, because nobody would see it in the prompt.
    const failure = await run()
    if (!failure) prompt.open = false
    else if (prompt.open) prompt.error = failure
    else library.error.value = failure
  }

  // Null means success and closes the dialog; a string is the message to show.
  async function run(): Promise<string | null> {
    const { kind, value, entry } = prompt
    if (kind === 'newFolder') return library.createFolder(value)
    if (kind === 'rename') return entry && library.rename(entry, value)
    if (kind === 'paste') return library.paste(value)
    if (kind === 'delete') return library.remove(targets.value)
    return value ? library.moveInto(targets.value, value) : 'Pick a folder first.'
  }

  return { prompt, destinations, askNewFolder, askRename, askMove, askDelete, paste, confirm }
}

function namesOf(entries: LibraryEntry[]): string {
  // One entry gives its name in quotes, three give “3 items”.
  return entries.length === 1 ? `“${entries[0]?.name}”` : `${entries.length} items`
}
