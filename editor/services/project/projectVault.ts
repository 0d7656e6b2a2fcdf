import type { VaultCopy, VaultSyncMark } from '../../../bridge/durability'
import { type CompositionChange, withChanges } from '../../model/compositionChanges'
import type { SaveSnapshot } from '../../model/types'
import { currentEditorShell } from '../editorShell'
import { compositionHash } from './compositionHash'
import { projectOf } from './keptKeys'
import type { SavedDocument } from './savedDocument'
import type { ConfirmedMark } from './syncVerdict'

/** The state in which this device and the cloud last agreed. */
export type ConfirmedMarks = Omit<VaultSyncMark, 'localHash'>

/** One line behind a vault copy. */
export interface VaultAddition {
  copyId: string
  atMs: number
  change?: CompositionChange
  confirmed?: ConfirmedMarks
}

/** The project as this device holds it. */
export interface HeldCopy {
  payload: SaveSnapshot
  projectName: string
  /** The cloud's name for it when it was given this one, which the cloud has not got; else null. */
  renamedFrom: string | null
  savedAtMs: number
  localHash: string
  /** Null while the cloud has confirmed no save of it. */
  mark: ConfirmedMark | null
  /** What is newer was damaged. */
  isRevision: boolean
  /** Part of it stands in the lines behind the vault's copy. */
  isPatched: boolean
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
  confirmed: ConfirmedMarks,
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

/** Writes a line behind the copy, as it is when its turn comes. Answers whether it is safe. */
export async function addToVaultCopy(key: string, line: () => string): Promise<boolean> {
  try {
    return (await inTurn(async () => currentEditorShell()?.projectVault?.add(key, line()))) ?? false
  } catch {
    return false
  }
}

/** Puts a copy that nobody goes on with into this device's history. */
export async function setCopyAside(key: string, { json }: SavedDocument): Promise<void> {
  await inTurn(async () => currentEditorShell()?.projectVault?.setAside?.(key, json)).catch(() => undefined)
}

/** For whoever goes on with it. */
export async function readVaultCopy(key: string): Promise<HeldCopy | null> {
  const held = await lookAtVaultCopy(key)
  if (held?.isPatched) await makeWhole(key, held)
  return held
}

/** Leaves it as it is, for another window may be editing the project. */
export async function lookAtVaultCopy(key: string): Promise<HeldCopy | null> {
  try {
    await running // the copy may be on its way
    const vault = currentEditorShell()?.projectVault
    const copy = (await vault?.read(key)) ?? (await vault?.read(projectOf(key)))
    return copy ? heldCopyOf(copy) : null
  } catch {
    return null
  }
}

/** Before anything replaces it: the vault's history keeps copies, not what was added to them. */
async function makeWhole(key: string, held: HeldCopy): Promise<void> {
  const { payload, projectName, renamedFrom, localHash, mark } = held
  const sync = {
    renamedFrom,
    localHash,
    confirmedLocalHash: mark?.localHash ?? null,
    serverHash: mark?.serverHash ?? null,
    serverUpdatedAt: mark?.serverUpdatedAt ?? null,
  }
  const vault = currentEditorShell()?.projectVault
  await vault?.write(key, JSON.stringify(payload), projectName, sync).catch(() => false)
}

function heldCopyOf({ json, meta, added = '', isRevision: isOlder = false }: VaultCopy): HeldCopy {
  const stored = JSON.parse(json) as SaveSnapshot & { copyId?: string }
  const { additions, isDamaged } = additionsTo(stored.copyId, added)
  const changes = additions.flatMap(({ change }) => change ?? [])
  const composition = withChanges(stored.composition, changes)
  const payload = { ...stored, composition }
  const localHash = compositionHash(composition)
  const savedAtMs = additions.at(-1)?.atMs ?? meta.savedAtMs
  const confirmed = additions.findLast(addition => addition.confirmed)?.confirmed ?? meta.sync
  const mark = confirmed?.confirmedLocalHash
    ? {
        localHash: confirmed.confirmedLocalHash,
        serverHash: confirmed.serverHash ?? '',
        serverUpdatedAt: confirmed.serverUpdatedAt ?? null,
        savedAtMs,
      }
    : null
  const isPatched = changes.length > 0
  const isRevision = isOlder || isDamaged
  const { projectName } = meta
  const renamedFrom = confirmed?.renamedFrom ?? null
  return { payload, projectName, renamedFrom, savedAtMs, localHash, mark, isRevision, isPatched }
}

/** After a crash the lines may belong to the copy before, and the last one may be broken off. Else they are damaged. */
function additionsTo(copyId: string | undefined, text: string) {
  const additions: VaultAddition[] = []
  const lines = text.split('\n')
  for (const [index, line] of lines.entries()) {
    try {
      const addition = JSON.parse(line) as VaultAddition
      if (copyId && addition.copyId === copyId) additions.push(addition)
    } catch {
      const isBrokenOff = index === lines.length - 1 && isBeginning(line)
      return { additions, isDamaged: !isBrokenOff }
    }
  }
  return { additions, isDamaged: false }
}

const lineBeginning = '{"copyId":"'
const isBeginning = (line: string) => line.startsWith(lineBeginning) || lineBeginning.startsWith(line)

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
