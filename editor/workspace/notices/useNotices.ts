import { shallowRef } from 'vue'

interface StorageFull {
  name: string
  neededBytes: number
  /** Of the copy on this device, if there is one. */
  grantId: string | null
}

interface DiskFull {
  name: string
  freeBytes: number
}

export type Notices = ReturnType<typeof useNotices>

/** What the import has to tell the person beyond one line. A new occurrence replaces the one on show. */
export function useNotices() {
  const storageFull = shallowRef<StorageFull | null>(null)
  const diskFull = shallowRef<DiskFull | null>(null)
  return {
    storageFull,
    diskFull,
    showStorageFull: (notice: StorageFull) => void (storageFull.value = notice),
    showDiskFull: (notice: DiskFull) => void (diskFull.value = notice),
  }
}
