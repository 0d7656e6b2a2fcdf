import { nextTick } from 'vue'
import type { SaveConflict } from './conflicts'
import { claimLease, type EditLease, type LeaseClaim } from './editLease'
import type { MediaTransfers } from './mediaTransfers'
import { ProjectSaver, type Confirmed } from './projectSaver'
import { resetSessionState, type SessionState } from './sessionState'

const neverSaved: Confirmed = { hash: null, serverHash: null, serverUpdatedAt: null }

/** What the page holds for the project that is open now: its saver and its edit lease. */
export class CurrentProject {
  saver: ProjectSaver
  lease: EditLease | null = null

  constructor(
    private readonly state: SessionState,
    private readonly transfers: MediaTransfers,
  ) {
    this.saver = this.newSaver(neverSaved)
  }

  /**
   * Takes the project out of the editor, which hands over its last edits, and saves them. An editor that stayed
   * open would put the old project's clips into the next one.
   */
  async leave(): Promise<void> {
    await this.closeEditor()
    await this.saver.finish()
  }

  async closeEditor(): Promise<void> {
    if (!this.state.open.value) return
    this.state.open.value = false
    await nextTick()
  }

  /** Makes room for another project; nothing that still runs for the old one reaches it. */
  reset(confirmed = neverSaved, lease: EditLease | null = null): void {
    this.saver.retire()
    const left = this.lease
    this.takeLease(lease)
    if (left && left.fileId !== lease?.fileId) void left.release()
    this.transfers.forgetDeviceMedia()
    resetSessionState(this.state)
    this.saver = this.newSaver(confirmed)
  }

  takeLease(lease: EditLease | null): void {
    if (this.lease !== lease) this.lease?.stop()
    this.lease = lease
  }

  async claim(orgId: string, fileId: string, takeover = false): Promise<LeaseClaim> {
    const { saver } = this
    const claim = await claimLease(orgId, fileId, takeover, this.onLeaseLost)
    if (!claim || !('lease' in claim)) return claim
    if (saver === this.saver) this.takeLease(claim.lease)
    else void claim.lease.release() // another project was opened meanwhile
    return claim
  }

  readonly onLeaseLost = (conflict: SaveConflict, lease: EditLease): void => {
    if (lease !== this.lease) return
    this.lease = null
    this.saver.meet(conflict)
  }

  /** The vault knows a project by its file id, and by a name of this device's own until it has one. */
  vaultKey(): string {
    const { projectFileId, draftKey } = this.state
    if (projectFileId.value) return projectFileId.value
    draftKey.value ??= `draft-${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`
    return draftKey.value
  }

  private newSaver(confirmed: Confirmed): ProjectSaver {
    return new ProjectSaver({
      state: this.state,
      vaultKey: () => this.vaultKey(),
      onCreated: (orgId, fileId) => this.claim(orgId, fileId),
      uploadsInFlight: () => this.transfers.uploadsInFlight.value.length > 0,
      confirmed,
    })
  }
}
