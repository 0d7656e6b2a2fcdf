import type { CompositionChange } from '../../model/compositionChanges'
import type { EditorComposition } from '../../model/types'
import { scrubErrorMessage } from '../scrubErrorMessage'
import { VideoEditorApi } from '../videoEditorApi'
import type { ProjectVisibility } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import { takenOverBy } from './conflicts'
import { CurrentProject } from './currentProject'
import { leaseHolder } from './editLease'
import { releaseUploadedStash } from './journal/stash'
import { MediaOpening, probeSource, type OpenBlankRequest } from './mediaOpening'
import { MediaTransfers } from './mediaTransfers'
import { OpenProgress } from './openProgress'
import { ProjectOpening } from './projectOpening'
import { markVaultCopy, readVaultCopy } from './projectVault'
import type { PayloadGetter } from './savedDocument'
import type { CopyChoice } from './saveRight'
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
    ...leaseOperations(state, current),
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
    openKept: projects.openKept.bind(projects),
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
    queueSave: (orgId: string, payload: PayloadGetter, change?: CompositionChange) =>
      current.saver.queue(orgId, payload, change),
    flushSave: (orgId: string) => current.saver.flush(orgId),
    vaultNow: () => current.saver.vaultNow(),
    hasUnsyncedWork: () => current.saver.hasUnsyncedWork(),
    /** Keeps the vault's copy from being replaced while it is examined. Answers what ends that. */
    holdSaving: () => current.saver.hold(),
    /** The cloud's copy, which the editor shows, takes the place of the device's, which stays as a revision. */
    async keepCloudCopy(): Promise<void> {
      const composition = state.restoredComposition.value
      const mediaRefs = (state.restoredProject.value?.media ?? []).map(
        ({ orgFileId, displayName = 'clip', mimeType = 'video/mp4', sizeBytes = 0 }) => {
          return { orgFileId, displayName, mimeType, sizeBytes }
        },
      )
      if (composition) await current.saver.replaceVaultCopy({ composition, mediaRefs })
    },
    /** The device's copy is settled. */
    releaseHold: () => current.saver.release(),
    /** Lets a person choose between two copies of the project; nothing reaches the cloud until then. */
    askWhichCopy: (choice: CopyChoice) => current.saver.ask(choice),
    /** For a project that was closed: what it can't save any more stays as the vault has it. */
    letGo: () => current.saver.letGo(),
    isConfirmed: (composition: EditorComposition) => current.saver.isConfirmed(composition),
    vaultKey: () => current.vaultKey(),
    markVaultOpen: () => markVaultCopy(current.vaultKey(), true, state.projectName.value),
    markVaultClosed: () => markVaultCopy(current.vaultKey(), false),
    readVaultCopy: () => readVaultCopy(current.vaultKey()),

    /** False when the cloud holds something else than this page last saved there. */
    async verifyServerCopy(orgId: string): Promise<boolean> {
      const { savedHash } = current.saver
      const savedAt = state.serverUpdatedAt.value
      const fileId = state.projectFileId.value
      if (!fileId || !savedHash) return true
      const { data, status } = await VideoEditorApi.openProject(orgId, fileId)
      if (!data) return status === 0 || status >= 500 // no answer tells nothing
      if (Date.parse(data.updatedAt ?? '') > Date.parse(savedAt ?? '')) return true // another device saved since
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

function leaseOperations(state: SessionState, current: CurrentProject) {
  return {
    /** Takes the project back from another device. Null, or why it stays there. */
    async reclaim(orgId: string): Promise<string | null> {
      const { saver } = current
      const fileId = state.projectFileId.value
      const claim = fileId && (await current.claim(orgId, fileId, true))
      if (!claim) return noAnswer
      if (saver === current.saver) saver.compareFirst()
      return null
    },

    /** Another device says that it took the project; the cloud knows. */
    async noteTakenOver(by?: { deviceLabel?: string }): Promise<void> {
      const { lease, saver } = current
      if (lease) await lease.beat()
      else saver.lose(takenOverBy(by))
    },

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

const noAnswer = 'The server can’t be reached. Check the connection and try again.'

function conflictOperations(state: SessionState, current: CurrentProject) {
  return {
    resumeSaving: () => current.saver.resume(),

    /**
     * A person chose this version over the one it was compared with. Null, or why the project stays as it is;
     * this window then goes on only showing its side.
     */
    async adoptThisVersion(orgId: string, payload: PayloadGetter): Promise<string | null> {
      const { saver } = current
      const fileId = state.projectFileId.value
      if (!fileId) return 'This project has not been saved yet.'
      const claim = await current.claim(orgId, fileId, true)
      const error = claim ? await saver.adopt(orgId, payload) : noAnswer
      if (!error) return null
      const { lease } = current
      if (saver === current.saver) current.takeLease(null)
      await lease?.release()
      return error
    },

    /** Keeps both versions: the cloud copies the project, and editing goes on in the copy. Null or an error text. */
    async forkIntoNewProject(orgId: string, name: string, payload: PayloadGetter): Promise<string | null> {
      const fileId = state.projectFileId.value
      if (!fileId) return 'This project has not been saved yet.'
      const { saver } = current
      const goOnHere = saver.hold() // a save now would reach the project that is being left
      await saver.settled()
      const { composition } = payload()
      const { data, error } = await VideoEditorApi.forkProject(orgId, fileId, {
        projectName: name,
        composition,
      })
      if (!data?.fileId) {
        goOnHere()
        return scrubErrorMessage(error) || 'Could not save the copy'
      }
      if (current.saver !== saver) return null // another project was opened meanwhile
      state.projectFileId.value = data.fileId
      state.projectName.value = name
      state.serverHash.value = data.contentHash ?? null
      state.readOnly.value = null
      saver.confirm(compositionHash(composition))
      state.filesChangedSignal.value++
      await current.claim(orgId, data.fileId)
      saver.resume()
      return null
    },
  }
}
