import type { EditorComposition } from '../../model/types'
import { getClientId } from '../clientId'
import { backoffDelay } from './backoff'
import { createProject, overwriteProject, type SaveOutcome, type UnansweredSaves } from './cloudSave'
import { compositionHash } from './compositionHash'
import { showConflict, type SaveConflict } from './conflicts'
import { forgetFirstSave } from './firstSaves'
import { fallbackFolder } from './folderFallback'
import { forgetVaultCopy, writeVaultCopy } from './projectVault'
import { documentOf, type PayloadGetter, type SavedDocument } from './savedDocument'
import { untitled, type SessionState } from './sessionState'

const vaultDelayMs = 400
const cloudQuietMs = 5_000
const cloudLongestWaitMs = 20_000

/** The composition on which this device and the cloud last agreed, and the cloud's own marks of it. */
export interface Confirmed {
  hash: string | null
  serverHash: string | null
  serverUpdatedAt: string | null
}

export interface SaverOptions {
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
  /** A person has a conflict to settle; until then only the vault is written. */
  private stopped = false
  /** The vault may hold newer work than the editor shows; until that is settled, nothing is written at all. */
  private held = false
  private retired = false

  constructor(private readonly options: SaverOptions) {
    this.confirmed = options.confirmed
    this.latestHash = options.confirmed.hash
  }

  queue(orgId: string, payload: PayloadGetter): void {
    if (!this.isSaveable()) return
    this.pending = payload
    this.queuedFor = orgId
    // Not restarted: during steady editing the copy must still follow within the delay.
    this.vaultTimer ??= setTimeout(() => void this.vaultNow(), vaultDelayMs)
    if (!this.stopped) this.scheduleCloudSave(orgId)
  }

  /** Saves what is pending now; answers when that is done, or when it has to wait. */
  async flush(orgId: string): Promise<void> {
    while (this.saving) await this.saving // no wait at all when none runs: the page may be ending
    if (!this.pending || this.held || !this.isSaveable()) return
    const waits = this.options.uploadsInFlight()
    if (waits && !this.stopped) this.deferredFor = orgId
    if (waits || this.stopped) return await this.vaultNow()
    this.saving = this.save(orgId, this.takePending()).finally(() => (this.saving = null))
    await this.saving
  }

  /** Saves what is pending into the workspace it was queued for. */
  async finish(): Promise<void> {
    if (this.queuedFor !== null) await this.flush(this.queuedFor)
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
    this.vaultTimer = cancel(this.vaultTimer)
    if (!this.pending || this.held || !this.isSaveable()) return
    try {
      const document = documentOf(this.pending)
      if (document) await this.writeVault(document)
    } catch {
      this.options.state.vaultFailing.value = true
    }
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

  get isStopped(): boolean {
    return this.stopped
  }

  stop(conflict?: SaveConflict): void {
    this.stopped = true
    this.deferredFor = null
    this.cloudTimer = cancel(this.cloudTimer)
    this.retryTimer = cancel(this.retryTimer)
    if (conflict && !this.retired) showConflict(this.options.state, conflict)
  }

  /** Leaves the vault and the cloud as they are until `release`. */
  hold(): void {
    this.held = true
  }

  /** Edits made meanwhile are saved with the next pause. */
  resume(): void {
    this.stopped = false
    this.release()
  }

  /** Ends a hold; a stop for a conflict goes on. */
  release(): void {
    this.held = false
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
    this.vaultTimer = cancel(this.vaultTimer)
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
      if ('conflict' in outcome) this.stop(outcome.conflict)
      else if ('error' in outcome) this.fail(orgId, payload, outcome.error)
      else await this.accept(orgId, outcome.saved, document)
    } catch (failure) {
      const text = failure instanceof Error ? failure.message : ''
      if (!this.retired) this.fail(orgId, payload, text || 'Could not save this project')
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
    // Edits made during the save are in the vault already: the copy with the new marks must hold them too.
    await this.writeVault((this.pending && documentOf(this.pending)) ?? document)
    if (!draftKey) return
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
    const { state, vaultKey } = this.options
    const { hash: confirmedLocalHash, serverHash, serverUpdatedAt } = this.confirmed
    this.latestHash = document.hash
    const marks = { confirmedLocalHash, serverHash, serverUpdatedAt }
    const written = await writeVaultCopy(vaultKey(), document, state.projectName.value || untitled, marks)
    if (this.retired || written === null) return
    state.vaultFailing.value = !written
  }
}

type Timer = ReturnType<typeof setTimeout> | undefined

function cancel(timer: Timer): undefined {
  clearTimeout(timer)
}
