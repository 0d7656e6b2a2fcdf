/*
 * Turns key presses in the project browser into calls on the library and on the actions the caller
 * passes in. `press` sorts an event into at most one branch, and their order matters: an arrow
 * pressed with Ctrl or Meta ends in the command branch and moves nothing. The selection is read
 * from the library at each press, so no state is kept here between presses.
 */
import { clamp } from '../model/numbers'
import type { LibraryEntry } from '../services/project/library/libraryEntry'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

interface HomeActions {
  open(entry: LibraryEntry): void
  askDelete(entries: LibraryEntry[]): void
  paste(): void
  closeMenu(): void
  /** Tiles side by side. */
  columns(): number
  reveal(entry: LibraryEntry): void
}

/** The keys of the project browser; whatever they don't know keeps its usual effect. */
export function homeKeys(library: ProjectLibrary, actions: HomeActions) {
  const withCommand: Record<string, () => void> = {
    a: () => library.selectAll(),
    c: () => library.copy(library.selected.value),
    x: () => library.cut(library.selected.value),
    v: () => actions.paste(),
  }

  function moveSelection(steps: number, isRange: boolean) {
    const entries = library.entries.value
    const last = library.selected.value.at(-1)
    // With nothing selected the first entry is taken, whatever the direction. Otherwise the steps
    // count from the last one selected: from index 4 of 6 entries, 3 steps down give 7, which is
    // held to 5.
    const from = last ? entries.indexOf(last) + steps : 0
    const next = entries[clamp(from, 0, entries.length - 1)]
    if (!next) return
    library.select(next, isRange ? 'range' : 'replace')
    actions.reveal(next)
  }

  // Zero stands for any other key and is falsy, so `press` can use the result as its test.
  const stepsOf = (key: string) => {
    if (key === 'ArrowRight') return 1
    if (key === 'ArrowLeft') return -1
    if (key === 'ArrowDown') return actions.columns()
    return key === 'ArrowUp' ? -actions.columns() : 0
  }

  return function press(event: KeyboardEvent): void {
    const { key, target } = event
    if (target instanceof Element && target.closest('input, textarea')) return
    const selected = library.selected.value

    if (event.ctrlKey || event.metaKey) {
      const act = withCommand[key.toLowerCase()]
      if (!act) return
      event.preventDefault()
      act()
    } else if (key === 'Enter') {
      const [entry] = selected
      // A focused button answers Enter with its own click, so opening the entry as well would do
      // two things at once.
      const isForButton = target instanceof Element && target.closest('button')
      if (!entry || selected.length > 1 || isForButton) return
      event.preventDefault()
      actions.open(entry)
    } else if (key === 'Backspace' || key === 'Delete') {
      if (selected.length === 0) return
      event.preventDefault()
      actions.askDelete(selected)
    } else if (key === 'Escape') {
      library.clearSelection()
      actions.closeMenu()
    } else if (key === 'ArrowLeft' && !library.atRoot.value && selected.length === 0) {
      void library.goBack()
    } else if (stepsOf(key) && library.entries.value.length > 0) {
      event.preventDefault()
      moveSelection(stepsOf(key), event.shiftKey)
    }
  }
}
