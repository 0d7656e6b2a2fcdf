import type { CompositionChange } from '../../model/compositionChanges'
import type { EditorComposition, SaveSnapshot } from '../../model/types'
import { getClientId } from '../clientId'
import { messageOf } from '../messageOf'
import { backoffDelay } from './backoff'
import {
  createProject,
  overwriteProject,
  type FirstSaveOutcome,
  type SavedProject,
  type SaveOutcome,
  type UnansweredSaves,
} from './cloudSave'
import { compositionHash } from './compositionHash'
import { takenOverBy, type SaveConflict } from './conflicts'
import { forgetFirstSave, type LandedProject } from './firstSaves'
import { fallbackFolder } from './folderFallback'
import { becomeFile } from './keptProjects'
import { type OpenProject, untitled } from './openProject'
import {
  type ConfirmedMarks,
  forgetVaultCopy,
  type HeldCopy,
  readVaultCopy,
  setCopyAside,
} from './projectVault'
import { documentOf, type PayloadGetter, type SavedDocument } from './savedDocument'
import type { CopyChoice, SaveRight, TakenOver } from './saveRight'
import type { PageState } from './sessionState'
import { forgetTakesNamedIn, moveTakes } from './unfinishedTakes'
import { VaultWriter } from './vaultWriter'

const vaultDelayMs = 400
const cloudQuietMs = 5_000
const cloudLongestWaitMs = 20_000

interface SaverOptions {
  project: OpenProject
  page: PageState
  /** Uploads whose files the saved project must name. */
  uploadsInFlight: () => boolean
  /** The first save gave the project its file, which others can open from now on. */
  onCreated: (project: OpenProject) => Promise<unknown>
  /** Hash of the composition that the cloud holds already. */
  confirmedHash?: string | null
}

/**
 * Saves one project, into the workspace that it belongs to: to the vault of this device at most 400 ms after an
 * edit, to the cloud when the editing pauses. Nobody else decides who may save.
 */
export class ProjectSaver {
  private pending: PayloadGetter | null = null
  private firstUnsavedAtMs: number | null = null
  private readonly vault: VaultWriter
  /** Something that is queued is not yet on its way to the vault. */
  private isVaultBehind = false
  private vaultTimer: Timer
  private cloudTimer: Timer
  private retryTimer: Timer
  private saving: Promise<void> | null = null
  private failures = 0
  private waitsForUploads = false
  private readonly project: OpenProject
  private readonly page: PageState
  /** The composition on which this device and the cloud last agreed, and the cloud's own marks of it. */
  private confirmed: ConfirmedMarks
  /** Of the last composition written out for a copy. */
  private latestHash: string | null
  private lastSavedHash: string | null = null
  private sentName = ''
  private readonly unanswered: UnansweredSaves = new Set()
  /** What the right to save is once the vault's copy is settled. */
  private rightAfterHold: SaveRight = { is: 'saving' }
  /** The vault's copy is being examined, which ends by itself or with a question. */
  private examination: Promise<void> | null = null
  private endExamination = () => {}
  private retired = false

  constructor(private readonly options: SaverOptions) {
    const { project, page, confirmedHash = null } = options
    this.project = project
    this.page = page
    this.vault = new VaultWriter(() => project.vaultKey)
    this.confirmed = this.marksOf(confirmedHash)
    this.latestHash = confirmedHash
  }

  /** With what changed, the vault has it at once; else, or when one is due, a whole copy follows within the delay. */
  queue(payload: PayloadGetter, change?: CompositionChange): void {
    if (!this.isSaveable()) return
    this.pending = payload
    if (change && !this.isVaultBehind && this.right.is !== 'held') void this.addToVault(change)
    else this.copyToVaultSoon()
    if (this.right.is === 'saving') this.scheduleCloudSave()
  }

  /** Saves what is pending now; answers when that is done, or when it has to wait for a person or the network. */
  async flush(): Promise<void> {
    // No wait at all when nothing runs: the page may be ending.
    while (this.saving ?? this.examination) await (this.saving ?? this.examination)
    if (!this.pending || !this.isSaveable() || this.right.is === 'held') return
    const { workspace } = this.project
    const mayReachCloud = this.right.is === 'saving' && workspace !== null && this.project.isOfSignedIn()
    const waits = this.options.uploadsInFlight()
    if (waits && mayReachCloud) this.waitsForUploads = true
    if (waits || !mayReachCloud) return await this.vaultNow()
    this.saving = this.save(workspace, this.takePending()).finally(() => (this.saving = null))
    await this.saving
  }

  /**
   * Puts the version that this window only shows in place of the cloud's copy, if that is still the one it was
   * compared with. Null, or why not.
   */
  async adopt(orgId: string, payload: PayloadGetter): Promise<string | null> {
    const document = documentOf(payload)
    const fileId = this.project.fileId.value
    const outcome = document && fileId && (await this.overwrite(orgId, fileId, document))
    if (this.retired || !outcome) return null
    if ('conflict' in outcome)
      return 'Another device saved this project while you compared. Close both windows and open it again.'
    if ('error' in outcome) return outcome.error
    if ('gone' in outcome) return 'This project was deleted meanwhile.'
    this.project.readOnly.value = null
    await this.accept(outcome.saved, document)
    await this.replaceVaultCopy(document.snapshot)
    return null
  }

  /** Starts the save that waited for uploads, if none is left on its way. */
  releaseDeferred(): void {
    if (!this.waitsForUploads || this.options.uploadsInFlight()) return
    this.waitsForUploads = false
    void this.flush()
  }

  /** Resolves when no save is running. */
  async settled(): Promise<void> {
    while (this.saving) await this.saving
  }

  async vaultNow(): Promise<void> {
    if (this.examination) await this.examination
    if (!this.pending || !this.isVaultBehind || !this.isSaveable() || this.right.is === 'held') return
    try {
      const document = documentOf(this.pending)
      if (document) await this.writeVault(document)
    } catch {
      this.project.vaultFailing.value = true
    }
  }

  /** Also while the vault is held: a person gave up what it has, which stays in its history. */
  async replaceVaultCopy(snapshot: SaveSnapshot): Promise<void> {
    await readVaultCopy(this.project.vaultKey) // with all that was added to it
    const document = documentOf(() => snapshot)
    if (document && !this.retired) await this.writeVault(document)
  }

  /** A person gave up the cloud's copy, which is about to be replaced. */
  async setCloudCopyAside(snapshot: SaveSnapshot): Promise<void> {
    const document = documentOf(() => snapshot)
    if (document) await setCopyAside(this.project.vaultKey, document)
  }

  hasUnsyncedWork(): boolean {
    if (this.pending || this.saving) return true
    return this.latestHash !== this.confirmed.confirmedLocalHash
  }

  /** Whether this is what the cloud confirmed last; a save may be due all the same. */
  isConfirmed(composition: EditorComposition): boolean {
    return compositionHash(composition) === this.confirmed.confirmedLocalHash
  }

  /**
   * Goes on with this device's copy, of which the cloud lacks something. What the two agreed on last stays known, for
   * the day when the cloud's copy is back.
   */
  takeUp({ localHash, mark }: HeldCopy): void {
    this.latestHash = localHash
    if (!mark) return
    const { serverHash, serverUpdatedAt } = mark
    this.confirmed = { confirmedLocalHash: mark.localHash, serverHash, serverUpdatedAt }
  }

  /** Hash of the last composition that the cloud accepted from this saver. */
  get savedHash(): string | null {
    return this.lastSavedHash
  }

  // ---- The right to save ----

  /** The cloud refused this device. */
  meet(conflict: SaveConflict): void {
    if (conflict.code === 'lease_lost') this.lose(takenOverBy(conflict.holder))
    else
      this.stop({ is: 'stale', choice: null }, 'This project changed somewhere else while you were editing')
  }

  lose(to: TakenOver): void {
    this.stop({ is: 'lost', to }, `${to.deviceLabel} took over this project`)
  }

  /** Leaves the vault and the cloud as they are. Answers what ends that. */
  hold(): () => void {
    if (this.right.is !== 'held') {
      this.rightAfterHold = this.right
      this.setRight({ is: 'held', choice: null })
      this.examination = new Promise(resolve => (this.endExamination = resolve))
    }
    return () => this.release()
  }

  /** The two copies differ, and a person has to choose. */
  ask(choice: CopyChoice): void {
    if (this.right.is === 'held' || this.right.is === 'stale') this.setRight({ is: this.right.is, choice })
  }

  /** The device's copy is settled. */
  release(): void {
    if (this.right.is !== 'held') return
    this.setRight(this.rightAfterHold)
    this.saveLater()
  }

  /** Nobody else has the project any more, but its copy in the cloud may have changed. */
  compareFirst(): void {
    this.setRight({ is: 'stale', choice: null })
  }

  /** Edits made meanwhile are saved with the next pause. */
  resume(): void {
    this.rightAfterHold = { is: 'saving' }
    this.setRight({ is: 'saving' })
    this.saveLater()
  }

  /** The project is closed while it can't be saved: the vault has its last edits, and nothing replaces them. */
  letGo(): void {
    this.retired = this.right.is !== 'saving'
  }

  /** Its file is not in the cloud any more. A person decides whether it begins anew. */
  loseFile(): void {
    this.stop({ is: 'gone' }, 'This project was deleted')
  }

  /** The project has become a draft, which the next save gives a new file. */
  async beginAnew(formerKey: string): Promise<void> {
    const { project } = this
    forgetFirstSave(formerKey) // or the new project, being equal, would be taken for what is to be deleted
    this.confirmed = this.marksOf(null)
    this.isVaultBehind = true
    this.resume()
    await this.vaultNow()
    if (this.isVaultBehind) return
    moveTakes(formerKey, project.vaultKey)
    await forgetVaultCopy(formerKey)
  }

  private get right(): SaveRight {
    return this.project.saveRight.value
  }

  private setRight(right: SaveRight): void {
    const { saveRight, saveError, saveState } = this.project
    saveRight.value = right
    this.examination = null
    this.endExamination()
    const isSettled = right.is === 'saving' || right.is === 'stale'
    if (!isSettled || saveState.value !== 'error') return
    saveError.value = null
    saveState.value = 'idle'
  }

  private stop(right: SaveRight, reason: string): void {
    this.waitsForUploads = false
    this.cloudTimer = cancel(this.cloudTimer)
    this.retryTimer = cancel(this.retryTimer)
    if (this.right.is === 'held') {
      this.rightAfterHold = right // one question at a time
      return
    }
    this.setRight(right)
    this.project.saveState.value = 'error'
    this.project.saveError.value = reason
  }

  private saveLater(): void {
    if (this.pending) this.queue(this.pending)
  }

  /** The cloud holds this composition now, under the session's file id and hashes. */
  confirm(hash: string): void {
    this.confirmed = this.marksOf(hash)
    this.latestHash = this.lastSavedHash = hash
  }

  /** Another project takes its place. The vault keeps what the cloud did not get. */
  retire(): void {
    if (this.examination) {
      void this.examination.then(() => this.retire())
      return
    }
    void this.vaultNow()
    this.retired = true
    for (const timer of [this.vaultTimer, this.cloudTimer, this.retryTimer]) cancel(timer)
    this.pending = null
    this.waitsForUploads = false
  }

  private isSaveable(): boolean {
    const { mode, readOnly } = this.project
    return !this.retired && mode.value !== 'variant' && readOnly.value === null
  }

  /** Not put off by further edits: during steady editing the copy must still follow within the delay. */
  private copyToVaultSoon(): void {
    this.isVaultBehind = true
    this.vaultTimer ??= setTimeout(() => {
      this.vaultTimer = undefined
      void this.vaultNow()
    }, vaultDelayMs)
  }

  private async addToVault(change: CompositionChange): Promise<void> {
    if (await this.vault.add({ change })) {
      forgetTakesNamedIn(this.project.vaultKey, () => JSON.stringify(change))
    } else this.copyToVaultSoon()
  }

  private scheduleCloudSave(): void {
    this.firstUnsavedAtMs ??= Date.now()
    const leftMs = cloudLongestWaitMs - (Date.now() - this.firstUnsavedAtMs)
    cancel(this.cloudTimer)
    this.cloudTimer = setTimeout(() => void this.flush(), Math.max(0, Math.min(cloudQuietMs, leftMs)))
  }

  private takePending(): PayloadGetter {
    const taken = this.pending
    if (!taken) throw new Error('No edit waits to be saved')
    this.pending = null
    this.firstUnsavedAtMs = null
    this.cloudTimer = cancel(this.cloudTimer)
    return taken
  }

  private async save(orgId: string, payload: PayloadGetter): Promise<void> {
    const { saveState } = this.project
    saveState.value = 'saving'
    try {
      const document = documentOf(payload)
      if (!document) {
        saveState.value = 'idle'
        return
      }
      await this.writeVault(document)
      if (this.retired) return
      const outcome = await this.send(orgId, document)
      if (this.retired) return
      if ('saved' in outcome) return await this.accept(outcome.saved, document)
      this.pending ??= payload // whatever becomes of the project, these edits are still to be saved
      if ('landed' in outcome) return await this.goOnFrom(orgId, outcome.landed, document)
      if ('gone' in outcome) this.loseFile()
      else if ('conflict' in outcome) this.meet(outcome.conflict)
      else this.fail(outcome.error)
    } catch (failure) {
      if (this.retired) return
      this.pending ??= payload
      this.fail(messageOf(failure, 'Could not save this project'))
    }
  }

  private send(orgId: string, document: SavedDocument): Promise<FirstSaveOutcome> {
    const fileId = this.project.fileId.value
    return fileId ? this.overwrite(orgId, fileId, document) : this.create(orgId, document)
  }

  private overwrite(orgId: string, fileId: string, document: SavedDocument): Promise<SaveOutcome> {
    const { name, renamedFrom, exportSettings, visibility, basedOn } = this.project
    const projectName = (this.sentName = name.value)
    const body = {
      exportSettings: exportSettings.value,
      visibility: visibility.value,
      ...(renamedFrom.value !== null && { projectName }), // or it would undo what it was renamed to elsewhere
      clientId: getClientId(),
      baseHash: basedOn.value.contentHash,
    }
    return overwriteProject(orgId, fileId, document, body, this.unanswered)
  }

  private create(orgId: string, document: SavedDocument): Promise<FirstSaveOutcome> {
    const { project } = this
    const source = project.fileTarget.value ? { orgFileId: project.fileTarget.value.orgFileId } : null
    // Finished uploads of other projects are listed too, and must stay where they are.
    const used = new Set(document.snapshot.mediaRefs.map(ref => ref.orgFileId))
    const body = {
      projectName: (this.sentName = project.name.value),
      exportSettings: project.exportSettings.value,
      visibility: project.visibility.value,
      folderId: project.folderId.value,
      scopeType: project.scopeType.value ?? undefined,
      scopeId: project.scopeId.value ?? undefined,
      source,
      adoptFileIds: this.page.mediaTransfers.value.flatMap(({ status, orgFileId }) =>
        status === 'done' && orgFileId && used.has(orgFileId) ? [orgFileId] : [],
      ),
    }
    return createProject(orgId, document, {
      draftKey: project.vaultKey,
      body,
      fallbackFolder: async () => {
        const folderId = await fallbackFolder(orgId)
        project.folderId.value = folderId
        project.scopeType.value = project.scopeId.value = null
        return folderId
      },
    })
  }

  private async accept(saved: SavedProject, document: SavedDocument): Promise<void> {
    const { project } = this
    if (project.renamedFrom.value !== null)
      project.renamedFrom.value = project.name.value === this.sentName ? null : this.sentName
    const draftKey = this.noteInCloud(saved, document.hash)
    this.failures = 0
    this.retryTimer = cancel(this.retryTimer)
    project.savedAt.value = new Date().toISOString()
    project.saveState.value = 'saved'
    project.saveError.value = null
    project.serverBehindSince.value = null
    if (draftKey) await this.leaveDraft(draftKey, saved.fileId, document)
    else await this.vault.add({ confirmed: this.marks }) // else the next whole copy has them
  }

  /** The cloud made the file of this draft by an earlier save, and another device may have it open by now. */
  private async goOnFrom(orgId: string, landed: LandedProject, document: SavedDocument): Promise<void> {
    const { fileId, projectName, hash, mark } = landed
    const { contentHash = null, updatedAt = null } = mark ?? {}
    const saved = {
      fileId,
      projectName,
      contentHash: contentHash ?? undefined,
      savedAt: updatedAt ?? undefined,
    }
    const draftKey = this.noteInCloud(saved, hash)
    if (draftKey) await this.leaveDraft(draftKey, fileId, document)
    if (this.retired || this.right.is !== 'saving') return
    if (mark) await this.save(orgId, this.takePending())
    else this.compareFirst()
  }

  /** Answers the key that the project had until now, if this gives it its file. */
  private noteInCloud(saved: SavedProject, hash: string): string | null {
    const { project } = this
    const draftKey = project.fileId.value ? null : project.vaultKey
    const { basedOn } = project
    project.takeCloudName(saved.projectName)
    if (draftKey) project.fileId.value = saved.fileId
    basedOn.value = {
      contentHash: saved.contentHash ?? (draftKey ? null : basedOn.value.contentHash),
      updatedAt: saved.savedAt ?? basedOn.value.updatedAt,
    }
    this.confirm(hash)
    return draftKey
  }

  private async leaveDraft(draftKey: string, fileId: string, document: SavedDocument): Promise<void> {
    const { project, page } = this
    // Edits made during the save are in the draft's copy already: the project's own must hold them too.
    await this.writeVault((this.pending && documentOf(this.pending)) ?? document)
    await becomeFile(draftKey, fileId, project.vaultKey)
    page.filesChangedSignal.value++
    if (!this.retired) await this.options.onCreated(project)
  }

  private fail(error: string): void {
    const { project } = this
    project.saveState.value = 'error'
    project.saveError.value = error
    project.serverBehindSince.value ??= Date.now()
    this.firstUnsavedAtMs ??= Date.now()
    cancel(this.retryTimer)
    this.retryTimer = setTimeout(() => void this.flush(), backoffDelay(this.failures))
    this.failures++
  }

  private async writeVault(document: SavedDocument): Promise<void> {
    const { project } = this
    this.latestHash = document.hash
    this.vaultTimer = cancel(this.vaultTimer)
    this.isVaultBehind = false
    const name = project.name.value || untitled
    const isWritten = await this.vault.write(document, name, this.marks)
    if (isWritten) forgetTakesNamedIn(project.vaultKey, () => document.json)
    if (isWritten === false) this.isVaultBehind = true
    if (this.retired || isWritten === null) return
    project.vaultFailing.value = !isWritten
  }

  private get marks(): ConfirmedMarks {
    return { ...this.confirmed, renamedFrom: this.project.renamedFrom.value }
  }

  private marksOf(confirmedLocalHash: string | null): ConfirmedMarks {
    const { contentHash: serverHash, updatedAt: serverUpdatedAt } = this.project.basedOn.value
    return { confirmedLocalHash, serverHash, serverUpdatedAt }
  }
}

type Timer = ReturnType<typeof setTimeout> | undefined

function cancel(timer: Timer): undefined {
  clearTimeout(timer)
}
