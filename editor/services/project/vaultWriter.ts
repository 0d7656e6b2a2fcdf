import { currentEditorShell } from '../editorShell'
import { addToVaultCopy, type ConfirmedMarks, type VaultAddition, writeVaultCopy } from './projectVault'
import type { SavedDocument } from './savedDocument'

/** Beyond that a whole copy is quicker to read than what was added to the last one. */
const mostAdded = 1_000_000

/**
 * Keeps the vault's copy of a project up to date at little cost: a whole copy now and then, and behind it what has
 * changed since.
 */
export class VaultWriter {
  /** What additions refer to; null when a whole copy is due. */
  private copy: { key: string; id: string } | null = null
  private added = 0

  constructor(private readonly keyOf: () => string) {}

  /** Answers whether the copy is safe; null where the host keeps no copies. */
  async write(
    document: SavedDocument,
    projectName: string,
    confirmed: ConfirmedMarks,
  ): Promise<boolean | null> {
    const copy = { key: this.keyOf(), id: document.copyId }
    this.copy = copy
    this.added = 0
    const isWritten = await writeVaultCopy(copy.key, document, projectName, confirmed)
    if (!isWritten && this.copy === copy) this.copy = null
    return isWritten
  }

  /** False when a whole copy has to be written instead. */
  async add(addition: Pick<VaultAddition, 'change' | 'confirmed'>): Promise<boolean> {
    const { copy } = this
    if (!currentEditorShell()?.projectVault) return true
    if (!copy || copy.key !== this.keyOf() || this.added > mostAdded) return false
    const line = JSON.stringify({ copyId: copy.id, atMs: Date.now(), ...addition } satisfies VaultAddition)
    this.added += line.length
    const isWritten = await addToVaultCopy(copy.key, line)
    if (!isWritten && this.copy === copy) this.copy = null
    return isWritten
  }
}
