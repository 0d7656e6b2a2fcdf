/*
 * Works out how much a workspace stores and how much more it may take, bounded by both its quota
 * and the free space of the disk. checkRoom builds on storageUsage and refuses what doesn't fit.
 */
import { statfs } from 'node:fs/promises'
import type { Cloud } from '../cloud'
import { storageFull } from '../refusal'

const gigabyte = 1024 ** 3

interface UsedRow {
  usedBytes: number
  trashBytes: number
  arrivingBytes: number
}

/** The recycle bin counts until it is emptied; uploads under way have their room set aside. */
export async function storageUsage(cloud: Cloud, workspaceId: string) {
  const quota = cloud.db.get<{ quotaBytes: number }>(
    'SELECT quotaBytes FROM workspaces WHERE id = ?',
    workspaceId,
  )
  const used = cloud.db.get<UsedRow>(
    `SELECT coalesce(sum(size), 0) AS usedBytes,
       coalesce(sum(size) FILTER (WHERE deletedAt IS NOT NULL), 0) AS trashBytes,
       (SELECT coalesce(sum(sizeBytes), 0) FROM uploads WHERE workspaceId = @workspaceId AND fileId IS NULL)
         AS arrivingBytes
     FROM files WHERE workspaceId = @workspaceId`,
    { workspaceId },
  )
  const { usedBytes, trashBytes, arrivingBytes } = used ?? { usedBytes: 0, trashBytes: 0, arrivingBytes: 0 }
  const quotaBytes = quota?.quotaBytes ?? 0
  const disk = await statfs(cloud.blobs.folder)
  // usedBytes already includes the recycle bin, so trashBytes is not taken off again. An unknown
  // workspace has a quota of 0 and therefore no room.
  const remainingBytes = Math.max(
    0,
    Math.min(quotaBytes - usedBytes - arrivingBytes, disk.bavail * disk.bsize),
  )
  return { usedBytes, trashBytes, remainingBytes, quotaGb: quotaBytes / gigabyte }
}

/**
 * Filling the room exactly is allowed. The number returned is the room before these bytes are
 * stored.
 */
export async function checkRoom(cloud: Cloud, workspaceId: string, bytes: number): Promise<number> {
  const { remainingBytes } = await storageUsage(cloud, workspaceId)
  if (bytes > remainingBytes) throw workspaceFull()
  return remainingBytes
}

export const workspaceFull = () =>
  storageFull('This workspace has no room for that. Delete files or empty the recycle bin, then try again.')
