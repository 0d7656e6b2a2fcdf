import type { CompositionChange } from '../../model/compositionChanges'
import type { EditorComposition, SaveSnapshot } from '../../model/types'
import { getClientId } from '../clientId'
import { messageOf } from '../messageOf'
import { backoffDelay } from './backoff'
import { createProject, overwriteProject, type SaveOutcome, type UnansweredSaves } from './cloudSave'
import { compositionHash } from './compositionHash'
import { takenOverBy, type SaveConflict } from './conflicts'
import { forgetFirstSave } from './firstSaves'
import { fallbackFolder } from './folderFallback'
import { type ConfirmedMarks, forgetVaultCopy } from './projectVault'
import { documentOf, type PayloadGetter, type SavedDocument } from './savedDocument'
import type { CopyChoice, SaveRight, TakenOver } from './saveRight'
import { untitled, type SessionState } from './sessionState'
import { VaultWriter } from './vaultWriter'

const vaultDelayMs = 400
const cloudQuietMs = 5_000
const cloudLongestWaitMs = 20_000

/** The composition on which this device and the cloud last agreed, and the cloud's own marks of it. */
export interface Confirmed {
  hash: string | null
  serverHash: string | null
  serverUpdatedAt: string | null
}

interface SaverOptions {
  state: SessionState
  vaultKey: () => string
  /** Uploads whose files the saved project must name. */
  uploadsInFlight: () => boolean
  /** The first save gave the project its file, which others can open from now on. */
  onCreated: (orgId: string, fileId: string) => Promise<unknown>
  confirmed: Confirmed
}

/**
 * Saves one project for as long as the session shows it: to the vault of this device at most 400 ms after an
 * edit, to the cloud when the editing pauses. Once retired it touches nothing of the session any more.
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
  /** The workspace of a save that waits for uploads. */
  private deferredFor: string | null = null
  private queuedFor: string | null = null
  private confirmed: Confirmed
  /** Of the last composition written out for a copy. */
  private latestHash: string | null
  private lastSavedHash: string | null = null
  private readonly unanswered: UnansweredSaves = new Set()
  /** What the right to save is once the vault's copy is settled. */
  private rightAfterHold: SaveRight = { is: 'saving' }
  private retired = false

  constructor(private readonly options: SaverOptions) {
    this.vault = new VaultWriter(options.vaultKey)
    this.confirmed = options.confirmed
    this.latestHash = options.confirmed.hash
  }

  /** With what changed, the vault has it at once; without, a whole copy follows within the delay. */
  queue(orgId: string, payload: PayloadGetter, change?: CompositionChange): void {
    if (!this.isSaveable()) return
    this.pending = payload
    this.queuedFor = orgId
    if (change && !this.isVaultBehind && this.right.is !== 'held') void this.addToVault(change)
    else this.copyToVaultSoon()
    if (this.right.is === 'saving') this.scheduleCloudSave(orgId)
  }

  /** Saves what is pending now; answers when that is done, or when it has to wait. */
  async flush(orgId: string): Promise<void> {
    while (this.saving) await this.saving // no wait at all when none runs: the page may be ending
    if (!this.pending || !this.isSaveable() || this.right.is === 'held') return
    const mayReachCloud = this.right.is === 'saving'
    const waits = this.options.uploadsInFlight()
    if (waits && mayReachCloud) this.deferredFor = orgId
    if (waits || !mayReachCloud) return await this.vaultNow()
    this.saving = this.save(orgId, this.takePending()).finally(() => (this.saving = null))
    await this.saving
  }

  /** Saves what is pending into the workspace it was queued for. */
  async finish(): Promise<void> {
    if (this.queuedFor !== null) await this.flush(this.queuedFor)
  }

  /**
   * Puts the version that this window only shows in place of the cloud's copy, if that is still the one it was
   * compared with. Null, or why not.
   */
  async adopt(orgId: string, payload: PayloadGetter): Promise<string | null> {
    const { readOnly } = this.options.state
    const document = documentOf(payload)
    const outcome = document && (await this.send(orgId, document))
    if (this.retired || !outcome) return null
    if ('conflict' in outcome)
      return 'Another device saved this project while you compared. Close both windows and open it again.'
    if ('error' in outcome) return outcome.error
    readOnly.value = null
    await this.accept(orgId, outcome.saved, document)
    return null
  }

  /** Starts the save that waited for uploads, if none is left on its way. */
  releaseDeferred(): void {
    const orgId = this.deferredFor
    if (orgId === null || this.options.uploadsInFlight()) return
    this.deferredFor = null
    void this.flush(orgId)
  }

  /** Resolves when no save is running. */
  async settled(): Promise<void> {
    while (this.saving) await this.saving
  }

  async vaultNow(): Promise<void> {
    if (!this.pending || !this.isVaultBehind || !this.isSaveable() || this.right.is === 'held') return
    try {
      const document = documentOf(this.pending)
      if (document) await this.writeVault(document)
    } catch {
      this.options.state.vaultFailing.value = true
    }
  }

  /** Also while the vault is held: a person gave up what it has. */
  async replaceVaultCopy(snapshot: SaveSnapshot): Promise<void> {
    const document = documentOf(() => snapshot)
    if (document && !this.retired) await this.writeVault(document)
  }

  hasUnsyncedWork(): boolean {
    if (this.pending || this.saving) return true
    return this.latestHash !== this.confirmed.hash
  }

  /** Whether this is what the cloud confirmed last; a save may be due all the same. */
  isConfirmed(composition: EditorComposition): boolean {
    return compositionHash(composition) === this.confirmed.hash
  }

  /** The device holds this composition, and the cloud does not. */
  noteUnsynced(hash: string): void {
    this.latestHash = hash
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

  private get right(): SaveRight {
    return this.options.state.saveRight.value
  }

  private setRight(right: SaveRight): void {
    const { saveRight, saveError, saveState } = this.options.state
    if (this.retired) return
    saveRight.value = right
    const isSettled = right.is === 'saving' || right.is === 'stale'
    if (!isSettled || saveState.value !== 'error') return
    saveError.value = null
    saveState.value = 'idle'
  }

  private stop(right: SaveRight, reason: string): void {
    if (this.retired) return
    this.deferredFor = null
    this.cloudTimer = cancel(this.cloudTimer)
    this.retryTimer = cancel(this.retryTimer)
    if (this.right.is === 'held') {
      this.rightAfterHold = right // one question at a time
      return
    }
    this.setRight(right)
    this.options.state.saveState.value = 'error'
    this.options.state.saveError.value = reason
  }

  private saveLater(): void {
    if (this.pending && this.queuedFor !== null) this.queue(this.queuedFor, this.pending)
  }

  /** The cloud holds this composition now, under the session's file id and hashes. */
  confirm(hash: string): void {
    const { serverHash, serverUpdatedAt } = this.options.state
    this.confirmed = { hash, serverHash: serverHash.value, serverUpdatedAt: serverUpdatedAt.value }
    this.latestHash = this.lastSavedHash = hash
  }

  /** Another project takes the session. What is not yet in the vault goes there before the state changes. */
  retire(): void {
    void this.vaultNow()
    this.retired = true
    for (const timer of [this.vaultTimer, this.cloudTimer, this.retryTimer]) cancel(timer)
    this.pending = null
    this.deferredFor = null
  }

  private isSaveable(): boolean {
    const { mode, readOnly } = this.options.state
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
    if (await this.vault.add({ change })) return
    this.isVaultBehind = true
    await this.vaultNow()
  }

  private scheduleCloudSave(orgId: string): void {
    this.firstUnsavedAtMs ??= Date.now()
    const leftMs = cloudLongestWaitMs - (Date.now() - this.firstUnsavedAtMs)
    cancel(this.cloudTimer)
    this.cloudTimer = setTimeout(() => void this.flush(orgId), Math.max(0, Math.min(cloudQuietMs, leftMs)))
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
    const { state } = this.options
    state.saveState.value = 'saving'
    try {
      const document = documentOf(payload)
      if (!document) {
        state.saveState.value = 'idle'
        return
      }
      await this.writeVault(document)
      if (this.retired) return
      const outcome = await this.send(orgId, document)
      if (this.retired) return
      if ('conflict' in outcome) this.meet(outcome.conflict)
      else if ('error' in outcome) this.fail(orgId, payload, outcome.error)
      else await this.accept(orgId, outcome.saved, document)
    } catch (failure) {
      if (!this.retired) this.fail(orgId, payload, messageOf(failure, 'Could not save this project'))
    }
  }

  private send(orgId: string, document: SavedDocument): Promise<SaveOutcome> {
    const { state, vaultKey } = this.options
    const common = {
      projectName: state.projectName.value,
      exportSettings: state.exportSettings.value,
      visibility: state.visibility.value,
    }
    if (state.projectFileId.value) {
      const body = { ...common, clientId: getClientId(), baseHash: state.serverHash.value }
      return overwriteProject(orgId, state.projectFileId.value, document, body, this.unanswered)
    }
    const source = state.fileTarget.value ? { orgFileId: state.fileTarget.value.orgFileId } : null
    // Finished uploads of other projects are listed too, and must stay where they are.
    const used = new Set(document.snapshot.mediaRefs.map(ref => ref.orgFileId))
    const body = {
      ...common,
      folderId: state.defaultFolderId.value,
      scopeType: state.defaultScopeType.value ?? undefined,
      scopeId: state.defaultScopeId.value ?? undefined,
      source,
      adoptFileIds: state.mediaTransfers.value.flatMap(({ status, orgFileId }) =>
        status === 'done' && orgFileId && used.has(orgFileId) ? [orgFileId] : [],
      ),
    }
    return createProject(orgId, document, {
      draftKey: vaultKey(),
      body,
      fallbackFolder: async () => {
        const folderId = await fallbackFolder(orgId)
        if (!this.retired) {
          state.defaultFolderId.value = folderId
          state.defaultScopeType.value = state.defaultScopeId.value = null
        }
        return folderId
      },
    })
  }

  private async accept(
    orgId: string,
    saved: { fileId: string; contentHash?: string; savedAt?: string },
    document: SavedDocument,
  ): Promise<void> {
    const { state } = this.options
    const draftKey = state.projectFileId.value ? null : this.options.vaultKey()
    if (draftKey) {
      state.projectFileId.value = saved.fileId
      state.serverHash.value = saved.contentHash ?? null
      state.filesChangedSignal.value++
    } else if (saved.contentHash) {
      state.serverHash.value = saved.contentHash
    }
    if (saved.savedAt) state.serverUpdatedAt.value = saved.savedAt
    this.confirm(document.hash)
    this.failures = 0
    this.retryTimer = cancel(this.retryTimer)
    state.savedAt.value = new Date().toISOString()
    state.saveState.value = 'saved'
    state.saveError.value = null
    state.serverBehindSince.value = null
    if (!draftKey) {
      await this.vault.add({ confirmed: this.confirmedMarks() }) // else the next whole copy has them
      return
    }
    // Edits made during the save are in the draft's copy already: the project's own must hold them too.
    await this.writeVault((this.pending && documentOf(this.pending)) ?? document)
    await forgetVaultCopy(draftKey)
    forgetFirstSave(draftKey)
    if (this.retired) return
    state.draftKey.value = null
    await this.options.onCreated(orgId, saved.fileId)
  }

  private fail(orgId: string, payload: PayloadGetter, error: string): void {
    const { state } = this.options
    state.saveState.value = 'error'
    state.saveError.value = error
    state.serverBehindSince.value ??= Date.now()
    this.pending ??= payload
    this.firstUnsavedAtMs ??= Date.now()
    cancel(this.retryTimer)
    this.retryTimer = setTimeout(() => void this.flush(orgId), backoffDelay(this.failures))
    this.failures++
  }

  private async writeVault(document: SavedDocument): Promise<void> {
    const { state } = this.options
    this.latestHash = document.hash
    this.vaultTimer = cancel(this.vaultTimer)
    this.isVaultBehind = false
    const name = state.projectName.value || untitled
    const isWritten = await this.vault.write(document, name, this.confirmedMarks())
    if (this.retired || isWritten === null) return
    state.vaultFailing.value = !isWritten
    if (!isWritten) this.isVaultBehind = true
  }

  private confirmedMarks(): ConfirmedMarks {
    const { hash: confirmedLocalHash, serverHash, serverUpdatedAt } = this.confirmed
    return { confirmedLocalHash, serverHash, serverUpdatedAt }
  }
}

type Timer = ReturnType<typeof setTimeout> | undefined

function cancel(timer: Timer): undefined {
  clearTimeout(timer)
}
