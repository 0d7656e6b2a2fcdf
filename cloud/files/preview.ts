/*
 * Picks the preview for a stored file by its extension and size, and has readPreview do the work.
 * With a preview thread configured, the work runs there under limits of time and memory; without
 * one it runs in this thread, without those limits.
 */
import type { Cloud } from '../cloud'
import { inThread } from '../inThread'
import { Refusal } from '../refusal'
import { isReadable, type Preview, type PreviewTask, readPreview } from './readPreview'
import type { FileRow } from './records'

const largestBytes = 25 * 1024 ** 2
const longestMs = 10_000
const mostMemory = { maxOldGenerationSizeMb: 512 }

/** What the file preview can't make of the bytes itself: documents, sheets and tables; null for other kinds. */
export async function previewOf(cloud: Cloud, file: FileRow): Promise<Preview | { kind: 'zip' } | null> {
  const extension = file.displayName.split('.').pop()?.toLowerCase() ?? ''
  if (extension === 'zip') return { kind: 'zip' }
  if (file.size > largestBytes || !isReadable(extension)) return null
  const task: PreviewTask = { path: cloud.blobs.pathOf(file.blob), extension }
  try {
    if (!cloud.previewThread) return await readPreview(task)
    return await inThread(cloud.previewThread, task, AbortSignal.timeout(longestMs), mostMemory)
  } catch {
    // Damage, a timeout and exhausted memory all end in this one answer.
    throw new Refusal(422, 'That document is damaged or too large and can’t be shown.')
  }
}
