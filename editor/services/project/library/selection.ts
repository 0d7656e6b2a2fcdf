/*
 * Turns clicks into a new set of selected keys, which replaces the old one so that the shallow ref
 * notices.
 */
import { toggled } from '../../../model/toggled'
import { libraryItemKey, type LibraryEntry } from './libraryEntry'
import type { LibraryState } from './libraryState'

type SelectMode = 'replace' | 'toggle' | 'range'

export function selectionOperations({ entries, selection }: LibraryState) {
  const selectKeys = (keys: Iterable<string>) => void (selection.value = new Set(keys))
  return {
    isSelected: (entry: LibraryEntry) => selection.value.has(libraryItemKey(entry)),
    select: (entry: LibraryEntry, mode: SelectMode = 'replace') =>
      selectKeys(
        selectionAfter(entries.value.map(libraryItemKey), selection.value, libraryItemKey(entry), mode),
      ),
    selectKeys,
    clearSelection: () => selectKeys([]),
    selectAll: () => selectKeys(entries.value.map(libraryItemKey)),
  }
}

function selectionAfter(
  listed: string[],
  selected: ReadonlySet<string>,
  key: string,
  mode: SelectMode,
): Iterable<string> {
  if (mode === 'toggle') return toggled([...selected], key)
  // The range starts at the first selected entry in list order, not the one clicked last. With A,
  // B, C, D listed and B selected, a range to D gives B, C, D, and one to A gives A, B. With
  // nothing selected it picks just the target.
  const anchor = listed.findIndex(other => selected.has(other))
  if (mode === 'replace' || anchor < 0) return [key]
  const target = listed.indexOf(key)
  return listed.slice(Math.min(anchor, target), Math.max(anchor, target) + 1)
}
