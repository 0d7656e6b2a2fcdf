/*
 * Turns the chosen field into one number per file and sorts by that number, with a sign for the
 * direction. Names and types are ranked once for each listing, and these ranks are looked up by
 * the file object itself. Files to be sorted therefore have to be the very objects of the listing
 * that was passed in. Folders bypass the weights and are compared by name.
 */
import { computed, ref, type Ref } from 'vue'
import { fileExtension } from '../../services/fileKinds'
import { pageStorage } from '../../services/storage'
import type { FileManagerFile, FileManagerFolder } from '../fileRecords'
import { recordPreference } from './preferences'

export type SortField = 'name' | 'date' | 'size' | 'type'
export type SortDirection = 'asc' | 'desc'

const storageKey = 'tovu-file-sort'
const byLanguage = new Intl.Collator(undefined, { numeric: true })

/** The order of a listing's files, which the person chooses and which is kept. */
export function useFileSort(listed: Readonly<Ref<readonly FileManagerFile[]>>) {
  const stored = recordPreference<{ field?: SortField; direction?: SortDirection }>(storageKey, {})
  const sortField = ref(stored.field ?? 'name')
  const sortDirection = ref(stored.direction ?? 'asc')
  const sign = computed(() => (sortDirection.value === 'asc' ? 1 : -1))

  // Comparing by language is slow. Done once for a listing, it leaves plain numbers to every sort.
  const nameRanks = computed(() => ranksOf(listed.value, file => file.fileName.toLowerCase()))
  const typeRanks = computed(() => ranksOf(listed.value, file => fileExtension(file.fileName)))

  const weights: Record<SortField, (file: FileManagerFile) => number> = {
    name: file => nameRanks.value.get(file) ?? 0,
    // The type counts first and the name decides among equals. With four files the factor is 5 and
    // name ranks end at 3: type 0 with name 3 weighs 3, still below type 1 with name 0, which
    // weighs 5.
    type: file =>
      (typeRanks.value.get(file) ?? 0) * (listed.value.length + 1) + (nameRanks.value.get(file) ?? 0),
    // A size that is missing or no number weighs 0.
    size: file => Number(file.fileSize) || 0,
    // An unreadable date gives NaN, which would upset the comparison, so it becomes 0 and sorts as
    // the oldest.
    date: file => Date.parse(file.createdAt ?? file.modifiedAt ?? '') || 0,
  }

  return {
    sortField,
    sortDirection,

    /** The field that is chosen already turns around. */
    setSort(field: SortField): void {
      // Has to be worked out before the field is overwritten below. A third call with the same
      // field leads back to ascending.
      const isTurned = field === sortField.value && sortDirection.value === 'asc'
      sortField.value = field
      sortDirection.value = isTurned ? 'desc' : 'asc'
      pageStorage.set(storageKey, JSON.stringify({ field, direction: sortDirection.value }))
    },

    sortItems(files: readonly FileManagerFile[]): FileManagerFile[] {
      // The stored field isn't checked when it is read. An unknown one weighs every file 0, and
      // the stable sort then leaves the listed order as it is.
      const weightOf = weights[sortField.value] ?? (() => 0)
      return files
        .map(file => ({ file, weight: weightOf(file) }))
        .sort((first, second) => sign.value * (first.weight - second.weight))
        .map(({ file }) => file)
    },

    // Follows the direction but not the field: sorted by size, folders still go by name.
    sortFolders(folders: readonly FileManagerFolder[]): FileManagerFolder[] {
      return folders.toSorted((first, second) => sign.value * byLanguage.compare(first.name, second.name))
    },
  }
}

/** Each file's place by a text of it; equal texts share theirs. */
function ranksOf(
  files: readonly FileManagerFile[],
  textOf: (file: FileManagerFile) => string,
): Map<FileManagerFile, number> {
  const texts = new Map(files.map(file => [file, textOf(file)]))
  const rankByText = new Map<string, number>()
  let rank = 0
  let last: string | undefined
  // Each distinct text is sorted once, however many files share it.
  for (const text of [...new Set(texts.values())].sort(byLanguage.compare)) {
    // Different texts can still compare as equal, such as an "é" written as one character or as
    // two. They get the same rank, so that they count as a tie.
    if (last !== undefined && byLanguage.compare(last, text) !== 0) rank++
    rankByText.set(text, rank)
    last = text
  }
  return new Map(files.map(file => [file, rankByText.get(texts.get(file) ?? '') ?? 0]))
}
