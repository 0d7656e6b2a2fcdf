import { VideoEditorApi } from '../videoEditorApi'
import type { SaveConflict } from './conflicts'
import { StoredList } from './storedList'

/**
 * The cloud's newest version of each project that some window of this device has seen. To the cloud all these
 * windows are one client, whose saves it may take for late repeats; so they look out for each other here.
 */
interface KnownHead {
  fileId: string
  serverHash: string
}

const stored = new StoredList<KnownHead>(
  'tovu-mallo-project-heads-v1',
  (value): value is KnownHead => typeof value.fileId === 'string' && typeof value.serverHash === 'string',
)
const kept = 100

export function noteHead(fileId: string, serverHash: string): void {
  const known = stored.read()
  if (known.some(head => head.fileId === fileId && head.serverHash === serverHash)) return
  stored.write([...known.filter(head => head.fileId !== fileId), { fileId, serverHash }].slice(-kept))
}

/** The conflict that a save on this base would hide, when another window has moved the project on. */
export async function hiddenConflict(
  orgId: string,
  fileId: string,
  baseHash: string | null,
): Promise<SaveConflict | null> {
  const head = stored.read().find(known => known.fileId === fileId)
  if (!baseHash || !head || head.serverHash === baseHash) return null
  const { data } = await VideoEditorApi.openProject(orgId, fileId)
  if (!data?.contentHash || data.contentHash === baseHash) return null
  return { code: 'stale_write', serverHash: data.contentHash, serverUpdatedAt: data.updatedAt }
}
