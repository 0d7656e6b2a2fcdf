import type { CloudUploadCandidate } from './localUploads'

/** Whether files fit into the workspace's free cloud storage. */
export interface CloudStorageVerdict {
  neededBytes: number
  /** Null when the workspace doesn't tell. */
  remainingBytes: number | null
  trashBytes: number
  fits: boolean
  shortfallBytes: number
  /** Emptying the recycle bin makes enough room. */
  binWouldFixIt: boolean
  /** Some sizes could not be read and count as nothing. */
  partial: boolean
}

export function cloudStorageVerdict(
  candidates: readonly CloudUploadCandidate[],
  remainingBytes: number | null,
  trashBytes = 0,
): CloudStorageVerdict {
  const present = candidates.filter(({ missing }) => !missing)
  const neededBytes = totalBytes(present)
  const shortfallBytes = remainingBytes === null ? 0 : Math.max(0, neededBytes - remainingBytes)
  return {
    neededBytes,
    remainingBytes,
    trashBytes,
    fits: shortfallBytes === 0,
    shortfallBytes,
    binWouldFixIt: shortfallBytes > 0 && trashBytes >= shortfallBytes,
    partial: present.some(({ sizeBytes }) => sizeBytes === undefined),
  }
}

export const totalBytes = (files: readonly { sizeBytes?: number }[]): number =>
  files.reduce((sum, { sizeBytes = 0 }) => sum + sizeBytes, 0)

const MIB = 1024 ** 2
const GIB = 1024 ** 3

/** "512 KB", "8.5 MB", "12 GB": amounts of storage, as rough as one thinks of them. */
export function formatCloudSize(bytes: number | null | undefined): string {
  if (!bytes || !Number.isFinite(bytes) || bytes <= 0) return '0 MB'
  const rough = (amount: number) => (amount < 10 ? amount.toFixed(1) : String(Math.round(amount)))
  if (bytes >= 0.95 * GIB) return `${rough(bytes / GIB)} GB`
  if (bytes >= MIB) return `${rough(bytes / MIB)} MB`
  return `${Math.max(1, Math.round(bytes / 1024))} KB`
}
