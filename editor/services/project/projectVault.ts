import type { VaultSyncMark } from '../../../bridge/durability'
import type { SaveSnapshot } from '../../model/types'
import { currentEditorShell } from '../editorShell'
import { compositionHash } from './compositionHash'
import type { SavedDocument } from './savedDocument'
import type { ConfirmedMark } from './syncVerdict'

/** The project as this device holds it. */
export interface HeldCopy {
  payload: SaveSnapshot
  projectName: string
  savedAtMs: number
  localHash: string
  /** Null while the cloud has confirmed no save of it. */
  mark: ConfirmedMark | null
}

let running: Promise<unknown> | null = null

/** Writes never overtake each other; the first of a row leaves at once, even from a page about to end. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const turn = running ? running.then(work) : work()
  const settled = turn.then(
    () => undefined,
    () => undefined,
  )
  running = settled
  void settled.then(() => {
    if (running === settled) running = null
  })
  return turn
}

/** Answers whether the copy is safe; null where the host keeps no copies. */
export async function writeVaultCopy(
  key: string,
  document: SavedDocument,
  projectName: string,
  confirmed: Omit<VaultSyncMark, 'localHash'>,
): Promise<boolean | null> {
  const vault = currentEditorShell()?.projectVault
  if (!vault) return null
  try {
    const sync = { localHash: document.hash, ...confirmed }
    return await inTurn(() => vault.write(key, document.json, projectName, sync))
  } catch {
    return false
  }
}

export async function readVaultCopy(key: string): Promise<HeldCopy | null> {
  try {
    await running // the copy may be on its way
    const copy = await currentEditorShell()?.projectVault?.read(key)
    if (!copy) return null
    const { savedAtMs, sync, projectName } = copy.meta
    const payload = JSON.parse(copy.json) as SaveSnapshot
    const mark = sync?.confirmedLocalHash
      ? {
          localHash: sync.confirmedLocalHash,
          serverHash: sync.serverHash ?? '',
          serverUpdatedAt: sync.serverUpdatedAt ?? null,
          savedAtMs,
        }
      : null
    // The stored hash may be older than the copy: the two files are written one after the other.
    return { payload, projectName, savedAtMs, localHash: compositionHash(payload.composition), mark }
  } catch {
    return null
  }
}

export async function forgetVaultCopy(key: string): Promise<void> {
  await inTurn(async () => currentEditorShell()?.projectVault?.forget(key)).catch(() => undefined)
}

export async function markVaultCopy(key: string, open: boolean, projectName?: string): Promise<void> {
  try {
    await currentEditorShell()?.projectVault?.marker(key, open, projectName)
  } catch {
    // costs only the offer to recover after a crash
  }
}
