import type { EditorComposition } from '../../model/types'
import { canonicalJson } from './canonicalJson'

/** The state in which the device's copy and the cloud's copy last agreed. */
export interface ConfirmedMark {
  localHash: string
  serverHash: string
  serverUpdatedAt: string | null
  savedAtMs: number
}

export interface SyncState {
  heldComposition: EditorComposition | null | undefined
  heldLocalHash: string | null
  heldSavedAtMs: number
  mark: ConfirmedMark | null
  serverHash: string | null
  serverUpdatedAt: string | null
  /** What the cloud gave when the project was opened. */
  seededComposition: EditorComposition | null | undefined
}

export type SyncVerdict = 'in-sync' | 'local-ahead' | 'cloud-ahead' | 'diverged'

/** Clocks of two machines differ, and a save takes a moment: only a clearly later copy counts as newer. */
const clearlyLaterMs = 3000

/** Who holds the newer work: this device's copy, the cloud's, or each some of its own. */
export function compareSyncState(state: SyncState): SyncVerdict {
  const { heldComposition, seededComposition, mark, heldLocalHash, serverHash } = state
  if (!heldComposition) return 'in-sync'
  if (seededComposition && canonicalJson(seededComposition) === canonicalJson(heldComposition))
    return 'in-sync'
  if (!mark || !heldLocalHash || !serverHash) return compareByTime(state)
  const localMoved = heldLocalHash !== mark.localHash
  const cloudMoved = serverHash !== mark.serverHash
  if (!localMoved) return 'cloud-ahead'
  return cloudMoved ? 'diverged' : 'local-ahead'
}

function compareByTime({ serverUpdatedAt, heldSavedAtMs }: SyncState): SyncVerdict {
  const serverAtMs = Date.parse(serverUpdatedAt ?? '')
  return heldSavedAtMs > serverAtMs + clearlyLaterMs ? 'local-ahead' : 'cloud-ahead'
}
