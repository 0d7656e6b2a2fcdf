import { localMediaUrl } from '../../model/media'
import type { EditorClip, ShelfItem } from '../../model/types'
import { playableUrl } from '../../services/mediaAddress'

/** A file of the project that only this computer has. */
export interface CloudUploadCandidate {
  /** "local:" and the grant id. */
  orgFileId: string
  url: string
  label: string
  mimeType?: string
  /** Absent until it has been read. */
  sizeBytes?: number
  /** The file isn't where it was, so that it can't be uploaded. */
  missing: boolean
}

type ShelfEntry = ShelfItem & { sizeBytes?: number; missing?: boolean }

export function collectLocalUploads(
  shelf: readonly ShelfEntry[],
  clips: readonly EditorClip[],
): CloudUploadCandidate[] {
  const found = new Map<string, CloudUploadCandidate>()
  for (const { orgFileId, label, mimeType, sizeBytes, missing = false } of shelf) {
    const url = localMediaUrl(orgFileId)
    if (url) found.set(orgFileId, { orgFileId, url, label: label || 'A file', mimeType, sizeBytes, missing })
  }
  for (const { sourceType, orgFileId, label, mimeType, unresolved } of clips) {
    if (sourceType !== 'file' || !orgFileId || found.has(orgFileId)) continue
    const url = localMediaUrl(orgFileId)
    const missing = unresolved !== undefined
    if (url) found.set(orgFileId, { orgFileId, url, label: label || 'A clip', mimeType, missing })
  }
  return [...found.values()]
}

/** The size of a file, read by asking for its first byte; null when the answer doesn't tell. */
export async function probeRemoteSize(
  url: string,
  request: (url: string, init: RequestInit) => Promise<Response> = fetch,
): Promise<number | null> {
  try {
    const answer = await request(playableUrl(url), { headers: { Range: 'bytes=0-0' } })
    void answer.body?.cancel()
    if (!answer.ok) return null
    const total = /\/(\d+)\s*$/.exec(answer.headers.get('content-range') ?? '')?.[1]
    const whole = answer.status === 200 ? answer.headers.get('content-length') : null
    const size = total ?? whole
    return size && Number.isFinite(Number(size)) ? Number(size) : null
  } catch {
    return null
  }
}
