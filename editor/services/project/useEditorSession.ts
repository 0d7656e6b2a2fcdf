import type { EditorComposition } from '../../model/types'
import { scrubErrorMessage } from '../scrubErrorMessage'
import { VideoEditorApi } from '../videoEditorApi'
import type { ProjectVisibility } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import { CurrentProject } from './currentProject'
import { leaseHolder } from './editLease'
import { releaseUploadedStash } from './journal/stash'
import { MediaOpening, probeSource, type OpenBlankRequest } from './mediaOpening'
import { MediaTransfers } from './mediaTransfers'
import { OpenProgress } from './openProgress'
import { ProjectOpening } from './projectOpening'
import { markVaultCopy, readVaultCopy } from './projectVault'
import type { PayloadGetter } from './savedDocument'
import { sessionState, type SessionState } from './sessionState'

let session: EditorSession | null = null

/** The one project that this page edits, the same for every caller. */
export function useEditorSession(): EditorSession {
  if (!session) {
    session = createSession()
    void releaseUploadedStash() // before anything plays
  }
  return session
}

export type EditorSession = ReturnType<typeof createSession>

function createSession() {
  const state = sessionState()
  const transfers = new MediaTransfers(state, () => current.saver.releaseDeferred())
  const current = new CurrentProject(state, transfers)
  const progress = new OpenProgress(state)
  const fromMedia = new MediaOpening(state, current, progress)
  const projects = new ProjectOpening(state, current, transfers, progress)
  return {
    ...state,
    uploadsInFlight: transfers.uploadsInFlight,
    uploadsFailed: transfers.uploadsFailed,
    ...openOperations(state, current, fromMedia, projects, progress),
    ...transferOperations(transfers),
    ...saveOperations(state, current),
    ...leaseOperations(current),
    ...conflictOperations(state, current),
  }
}

function openOperations(
  state: SessionState,
  current: CurrentProject,
  fromMedia: MediaOpening,
  projects: ProjectOpening,
  progress: OpenProgress,
) {
  return {
    openForFile: fromMedia.openForFile.bind(fromMedia),
    openForVariant: fromMedia.openForVariant.bind(fromMedia),
    /** Nothing is saved before the first edit is queued. */
    openBlank: (request: OpenBlankRequest) => fromMedia.openBlank(request),
    openProject: projects.openProject.bind(projects),
    openProjectFile: projects.openProjectFile.bind(projects),
    openReadOnly: projects.openReadOnly.bind(projects),
    openDraft: projects.openDraft.bind(projects),
    reloadWith: projects.reloadWith.bind(projects),
    resolveProjectMedia: projects.resolveProjectMedia.bind(projects),
    probeSource,
    cancelOpen: () => progress.cancel(),
    /** Closes the open project, and waits until it is saved or can't be. */
    leave: () => current.leave(),
    /** The host saves first, and lets go of the lease after. */
    close: () => void (state.open.value = false),
    /** The person signed in again over a live editor. */
    noteSessionRenewed: () => void state.sessionEpoch.value++,
  }
}

function transferOperations(transfers: MediaTransfers) {
  return {
    beginMediaUpload: transfers.begin.bind(transfers),
    reportMediaUpload: transfers.report.bind(transfers),
    completeMediaUpload: transfers.complete.bind(transfers),
    failMediaUpload: transfers.fail.bind(transfers),
    retryMediaUpload: transfers.retry.bind(transfers),
    onRetryMediaUpload: transfers.onRetry.bind(transfers),
    realIdFor: transfers.realIdFor.bind(transfers),
    dismissMediaUpload: transfers.dismiss.bind(transfers),
  }
}

function saveOperations(state: SessionState, current: CurrentProject) {
  return {
    queueSave: (orgId: string, payload: PayloadGetter) => current.saver.queue(orgId, payload),
    flushSave: (orgId: string) => current.saver.flush(orgId),
    vaultNow: () => current.saver.vaultNow(),
    hasUnsyncedWork: () => current.saver.hasUnsyncedWork(),
    /** Keeps the vault's copy from being replaced while it is examined. Answers what ends that. */
    holdSaving(): () => void {
      const { saver } = current
      saver.hold()
      return () => saver.release()
    },
    isConfirmed: (composition: EditorComposition) => current.saver.isConfirmed(composition),
    vaultKey: () => current.vaultKey(),
    markVaultOpen: () => markVaultCopy(current.vaultKey(), true, state.projectName.value),
    markVaultClosed: () => markVaultCopy(current.vaultKey(), false),
    readVaultCopy: () => readVaultCopy(current.vaultKey()),

    /** False when the cloud holds something else than this page last saved there. */
    async verifyServerCopy(orgId: string): Promise<boolean> {
      const { savedHash } = current.saver
      const fileId = state.projectFileId.value
      if (!fileId || !savedHash) return true
      const { data, status } = await VideoEditorApi.openProject(orgId, fileId)
      if (!data) return status === 0 || status >= 500 // no answer tells nothing
      return data.composition !== undefined && compositionHash(data.composition) === savedHash
    },

    /** Null, or why the project kept its visibility. */
    async setVisibility(orgId: string, visibility: ProjectVisibility): Promise<string | null> {
      const before = state.visibility.value
      const fileId = state.projectFileId.value
      state.visibility.value = visibility
      if (!fileId) return null // the first save takes it along
      const { status, error } = await VideoEditorApi.setVisibility(orgId, fileId, visibility)
      const isSameProject = state.projectFileId.value === fileId
      if (status >= 200 && status < 300) {
        if (isSameProject) state.savedAt.value = new Date().toISOString()
        if (isSameProject && state.saveState.value === 'idle') state.saveState.value = 'saved'
        return null
      }
      const text = scrubErrorMessage(error) || 'Could not change who can open this project'
      if (isSameProject) {
        state.visibility.value = before
        state.saveError.value = text
      }
      return text
    },
  }
}

function leaseOperations(current: CurrentProject) {
  return {
    claimLease: (orgId: string, fileId: string, options: { takeover?: boolean } = {}) =>
      current.claim(orgId, fileId, options.takeover),

    /** Only of a lease that this page holds: other windows share its client id. */
    async releaseLease(_orgId: string, fileId: string): Promise<void> {
      const { lease } = current
      if (lease?.fileId !== fileId) return
      current.takeLease(null)
      await lease.release()
    },

    leaseHolder,
  }
}

function conflictOperations(state: SessionState, current: CurrentProject) {
  const clearConflict = () => {
    state.takenOver.value = state.staleWrite.value = state.cloudAhead.value = null
  }
  return {
    resumeSaving(): void {
      clearConflict()
      state.saveError.value = null
      state.saveState.value = 'idle'
      current.saver.resume()
    },

    /** A person chose this version: it replaces whatever the cloud holds. */
    async adoptThisVersion(orgId: string, payload: PayloadGetter): Promise<void> {
      const fileId = state.projectFileId.value
      if (!fileId) return
      state.readOnly.value = null
      clearConflict()
      await current.claim(orgId, fileId, true)
      state.serverHash.value = null
      current.saver.resume()
      current.saver.queue(orgId, payload)
      await current.saver.flush(orgId)
    },

    /** Keeps both versions: the cloud copies the project, and editing goes on in the copy. Null or an error text. */
    async forkIntoNewProject(orgId: string, name: string, payload: PayloadGetter): Promise<string | null> {
      const fileId = state.projectFileId.value
      if (!fileId) return 'This project has not been saved yet.'
      const { saver } = current
      const wasStopped = saver.isStopped
      saver.stop() // a save now would reach the project that is being left
      await saver.settled()
      const { composition } = payload()
      const { data, error } = await VideoEditorApi.forkProject(orgId, fileId, {
        projectName: name,
        composition,
      })
      if (!data?.fileId) {
        if (!wasStopped) saver.resume()
        return scrubErrorMessage(error) || 'Could not save the copy'
      }
      if (current.saver !== saver) return null // another project was opened meanwhile
      state.projectFileId.value = data.fileId
      state.projectName.value = name
      state.serverHash.value = data.contentHash ?? null
      state.readOnly.value = null
      clearConflict()
      state.saveError.value = null
      saver.confirm(compositionHash(composition))
      state.filesChangedSignal.value++
      await current.claim(orgId, data.fileId)
      saver.resume()
      return null
    },
  }
}
