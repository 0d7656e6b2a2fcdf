import { computed, ref, type ComputedRef } from 'vue'
import { isTdocFile } from '../../services/fileKinds'
import type { FileManagerFile } from '../fileRecords'

/** Shows one file after the other without leaving the folder. */
export function useQuickLook(
  files: ComputedRef<readonly FileManagerFile[]>,
  selectedIds: () => readonly string[],
  select: (fileId: string) => void,
) {
  const wasAsked = ref(false)
  const fileId = ref<string | null>(null)
  /** The newest record of it, as the listing has it. */
  const file = computed(() => files.value.find(({ id }) => id === fileId.value) ?? null)

  /** A file that is gone from the listing takes the dialog with it. */
  const isOpen = computed(() => wasAsked.value && file.value !== null)

  function show({ id }: FileManagerFile): void {
    fileId.value = id
    wasAsked.value = true
  }

  return {
    isOpen,
    file,
    show,
    close: () => void (wasAsked.value = false),
    /** Of the one selected file. */
    quickLook(): void {
      const [id, ...others] = selectedIds()
      const selected = files.value.find(candidate => candidate.id === id)
      if (selected && others.length === 0 && !isTdocFile(selected.fileName)) show(selected)
    },
    quickLookNext(step: number): void {
      const at = files.value.findIndex(({ id }) => id === fileId.value)
      const next = at < 0 ? undefined : files.value[at + step]
      if (!isOpen.value || !next) return
      show(next)
      select(next.id)
    },
  }
}
