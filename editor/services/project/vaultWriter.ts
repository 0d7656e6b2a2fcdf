import { joined } from '../../model/compositionChanges'
import { currentEditorShell } from '../editorShell'
import { addToVaultCopy, type ConfirmedMarks, type VaultAddition, writeVaultCopy } from './projectVault'
import type { SavedDocument } from './savedDocument'

type Addition = Pick<VaultAddition, 'change' | 'confirmed'>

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
  /** A line whose turn to be written has not come: it takes up what changes until then, however slow the disk. */
  private waiting: { addition: Addition; isWritten: Promise<boolean> } | null = null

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
    this.waiting = null // it belongs to the copy before
    const isWritten = await writeVaultCopy(copy.key, document, projectName, confirmed)
    if (!isWritten && this.copy === copy) this.copy = null
    return isWritten
  }

  /** False when a whole copy has to be written instead. */
  async add({ change, confirmed }: Addition): Promise<boolean> {
    const { copy, waiting } = this
    if (!currentEditorShell()?.projectVault) return true
    if (!copy || copy.key !== this.keyOf() || this.added > mostAdded) return false
    if (waiting) {
      if (change) waiting.addition.change = joined(waiting.addition.change, change)
      if (confirmed) waiting.addition.confirmed = confirmed
      return waiting.isWritten
    }
    const addition = { change, confirmed }
    let isLeaving = false
    const isWritten = addToVaultCopy(copy.key, () => {
      isLeaving = true
      if (this.waiting?.addition === addition) this.waiting = null
      const line: VaultAddition = { copyId: copy.id, atMs: Date.now(), ...addition }
      const text = JSON.stringify(line)
      this.added += text.length
      return text
    })
    if (!isLeaving) this.waiting = { addition, isWritten }
    if (!(await isWritten) && this.copy === copy) this.copy = null
    return isWritten
  }
}
