/*
 * Lists the media files that count as local, one entry per file id, and formats byte counts for
 * display. The shelf is read before the clips because its entries know the size; clips only add
 * files that the shelf lacks.
 */
import { localMediaUrl } from '../../model/media'
import type { EditorClip } from '../../model/types'
import type { LibraryItem } from '../../panels/library/libraryItems'

/** Media that only this device has, or only another one. */
export interface DeviceFile {
  orgFileId: string
  sizeBytes?: number
  missing: boolean
}

export function deviceFilesOf(shelf: readonly LibraryItem[], clips: readonly EditorClip[]): DeviceFile[] {
  const files = new Map<string, DeviceFile>()
  for (const { orgFileId, sizeBytes, missing = false } of shelf) {
    if (localMediaUrl(orgFileId)) files.set(orgFileId, { orgFileId, sizeBytes, missing })
  }
  for (const { sourceType, orgFileId, unresolved } of clips) {
    if (sourceType !== 'file' || !orgFileId || files.has(orgFileId) || !localMediaUrl(orgFileId)) continue
    // A clip carries no size here, so `sizeBytes` stays absent.
    files.set(orgFileId, { orgFileId, missing: unresolved !== undefined })
  }
  return [...files.values()]
}

const MIB = 1024 ** 2
const GIB = 1024 ** 3

/** "512 KB", "8.5 MB", "12 GB": amounts of storage, as rough as one thinks of them. */
export function formatCloudSize(bytes: number | null | undefined): string {
  if (!bytes || !(bytes > 0)) return '0 MB'
  const rough = (amount: number) => (amount < 10 ? amount.toFixed(1) : String(Math.round(amount)))
  // The step to GB comes slightly early: 980 MiB reads "1.0 GB", while 970 MiB still reads "970
  // MB".
  if (bytes >= 0.95 * GIB) return `${rough(bytes / GIB)} GB`
  if (bytes >= MIB) return `${rough(bytes / MIB)} MB`
  return `${Math.max(1, Math.round(bytes / 1024))} KB`
}
