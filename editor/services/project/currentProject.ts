import { nextTick, ref, shallowRef } from 'vue'
import { inTime } from '../inTime'
import { renewMediaAddresses } from '../mediaAddress'
import { saveWaitMs } from './cloudSave'
import type { SaveConflict } from './conflicts'
import { claimLease, type EditLease, type LeaseClaim } from './editLease'
import { takeDraft, type TakenDraft } from './drafts'
import type { MediaTransfers } from './mediaTransfers'
import { OpenProject } from './openProject'
import { ProjectSaver } from './projectSaver'
import type { PageState } from './sessionState'

interface ShowOptions {
  lease?: EditLease | null
  /** Hash of the composition that the cloud holds already. */
  confirmedHash?: string | null
  /** Of a draft that was taken before it was read. */
  takenDraft?: TakenDraft
}

/** The place of the one project that this page has open, with its saver and its edit lease. */
export class CurrentProject {
  readonly project = shallowRef(new OpenProject({ phase: 'closed' }))
  /** Rises with each editor that is made: one for each opening, and for each reloading. */
  readonly editorNumber = ref(0)
  saver: ProjectSaver
  lease: EditLease | null = null
  private takenDraft: TakenDraft | null = null

  constructor(
    private readonly page: PageState,
    private readonly transfers: MediaTransfers,
  ) {
    this.saver = this.newSaver(this.project.value)
  }

  /**
   * Takes the project out of the editor, which hands over its last edits, and saves them. An editor that stayed
   * open would put the old project's clips into the next one.
   */
  async leave(): Promise<void> {
    await this.close()
    await this.finishSaving()
  }

  async finishSaving(): Promise<void> {
    await inTime(this.saver.flush(), saveWaitMs)
  }

  async close(): Promise<void> {
    const { isOpen, phase } = this.project.value
    if (!isOpen.value) return
    phase.value = 'closed'
    await nextTick()
  }

  /** The editor hands over its last edits and makes room for one with another composition. */
  async closeEditor(): Promise<void> {
    this.project.value.phase.value = 'reloading'
    await nextTick()
  }

  /** Opens the project in place of the one before, whose saver lets go of it. */
  show(project: OpenProject, { takenDraft, ...options }: ShowOptions = {}): void {
    this.take(project, options)
    if (!project.fileId.value) this.holdDraft(takenDraft ?? takeDraft(project.vaultKey))
    renewMediaAddresses()
    this.showEditor()
  }

  private take(project: OpenProject, { lease = null, confirmedHash = null }: ShowOptions = {}): void {
    this.saver.retire()
    const left = this.lease
    this.takeLease(lease)
    if (left && left.fileId !== lease?.fileId) void left.release()
    this.holdDraft(null)
    this.transfers.forgetDeviceMedia()
    this.saver = this.newSaver(project, confirmedHash)
    this.page.minimized.value = false
    this.project.value = project
  }

  /** The draft that nobody else may open or send while it is here. */
  private holdDraft(taken: TakenDraft | null): void {
    void this.takenDraft?.then(letGo => letGo?.())
    this.takenDraft = taken
  }

  /** Its file was deleted, and a person wants to go on with it. */
  async keepAsNew(): Promise<void> {
    const project = this.project.value
    if (project.saveRight.value.is !== 'gone') return
    const formerKey = project.vaultKey
    project.becomeDraft()
    this.holdDraft(takeDraft(project.vaultKey))
    await this.saver.beginAnew(formerKey)
  }

  /** No project is open, and none was. */
  clear(): void {
    this.take(new OpenProject({ phase: 'closed' }))
  }

  /** It was deleted. A closed project may still wait to be saved. */
  drop(vaultKey: string): void {
    const { isOpen, vaultKey: ownKey } = this.project.value
    if (ownKey === vaultKey && !isOpen.value) this.clear()
  }

  showEditor(): void {
    this.editorNumber.value++
    this.project.value.phase.value = 'open'
  }

  takeLease(lease: EditLease | null): void {
    if (this.lease !== lease) this.lease?.stop()
    this.lease = lease
  }

  /** The right to edit the project's file. One that was left meanwhile gives it back. */
  async claim(project: OpenProject, takeover = false): Promise<LeaseClaim> {
    const { workspace, fileId } = project
    if (!workspace || !fileId.value) return null
    const claim = await claimLease(workspace, fileId.value, takeover, this.onLeaseLost)
    if (!claim || !('lease' in claim)) return claim
    if (project === this.project.value) this.takeLease(claim.lease)
    else void claim.lease.release()
    return claim
  }

  readonly onLeaseLost = (conflict: SaveConflict, lease: EditLease): void => {
    if (lease !== this.lease) return
    this.lease = null
    this.saver.meet(conflict)
  }

  private newSaver(project: OpenProject, confirmedHash: string | null = null): ProjectSaver {
    return new ProjectSaver({
      project,
      page: this.page,
      onCreated: created => this.claim(created),
      uploadsInFlight: () => this.transfers.uploadsInFlight.value.length > 0,
      confirmedHash,
    })
  }
}
