import { computed, readonly, type Ref } from 'vue'
import type { CompositionChange } from '../../model/compositionChanges'
import type { EditorComposition, SaveSnapshot } from '../../model/types'
import { scrubErrorMessage } from '../scrubErrorMessage'
import { VideoEditorApi } from '../videoEditorApi'
import type { ExportSettings, ProjectVisibility } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import { takenOverBy } from './conflicts'
import { CurrentProject } from './currentProject'
import { draftIsTaken, isTakenElsewhere } from './drafts'
import { leaseHolder } from './editLease'
import { deleteKeptProject } from './keptProjects'
import { releaseUploadedStash } from './journal/stash'
import { MediaOpening, probeSource, type OpenBlankRequest } from './mediaOpening'
import { MediaTransfers } from './mediaTransfers'
import { OpenProgress } from './openProgress'
import type { CloudMark, OpenProject } from './openProject'
import { ProjectOpening } from './projectOpening'
import { readVaultCopy } from './projectVault'
import type { PayloadGetter } from './savedDocument'
import type { CopyChoice } from './saveRight'
import { pageState, type PageState } from './sessionState'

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
  const page = pageState()
  const transfers = new MediaTransfers(page, () => current.saver.releaseDeferred())
  const current = new CurrentProject(page, transfers)
  const progress = new OpenProgress(page)
  const fromMedia = new MediaOpening(current, progress)
  const projects = new ProjectOpening(page, current, transfers, progress)
  return {
    ...page,
    ...shownOf(current),
    opening: computed(() => page.openStatus.value !== null),
    uploadsInFlight: transfers.uploadsInFlight,
    uploadsFailed: transfers.uploadsFailed,
    ...openOperations(page, current, fromMedia, projects, progress),
    ...transferOperations(transfers),
    ...saveOperations(current, transfers),
    ...leaseOperations(current),
    ...conflictOperations(page, current),
  }
}

/** What screens read of the project that is open now. They ask the operations for changes. */
function shownOf({ project, editorNumber }: CurrentProject) {
  const shown = <T>(of: (open: OpenProject) => Readonly<Ref<T>>) => computed(() => of(project.value).value)
  return {
    /** Another value for each opening. */
    project: project as Readonly<Ref<OpenProject>>,
    editorNumber: readonly(editorNumber),
    open: shown(open => open.isOpen),
    reloading: computed(() => project.value.phase.value === 'reloading'),
    workspace: computed(() => project.value.workspace),
    mode: shown(open => open.mode),
    title: shown(open => open.title),
    seedMedia: shown(open => open.seedMedia),
    compositionSize: shown(open => open.compositionSize),
    original: shown(open => open.original),
    projectFileId: shown(open => open.fileId),
    projectName: shown(open => open.name),
    visibility: shown(open => open.visibility),
    exportSettings: shown(open => open.exportSettings),
    variantTarget: shown(open => open.variantTarget),
    fileTarget: shown(open => open.fileTarget),
    defaultFolderId: shown(open => open.folderId),
    defaultScopeType: shown(open => open.scopeType),
    defaultScopeId: shown(open => open.scopeId),
    restoredProject: shown(open => open.restoredProject),
    restoredComposition: shown(open => open.restoredComposition),
    restoredMediaUrls: shown(open => open.restoredMediaUrls),
    revisionShownMs: shown(open => open.revisionShownMs),
    saveState: shown(open => open.saveState),
    savedAt: shown(open => open.savedAt),
    saveError: shown(open => open.saveError),
    saveRight: shown(open => open.saveRight),
    takenOver: shown(open => open.takenOver),
    readOnly: shown(open => open.readOnly),
    serverHash: computed(() => project.value.basedOn.value.contentHash),
    serverUpdatedAt: computed(() => project.value.basedOn.value.updatedAt),
    serverBehindSince: shown(open => open.serverBehindSince),
    vaultFailing: shown(open => open.vaultFailing),
    sourceFileForExport: computed(() => {
      const target = project.value.fileTarget.value
      if (!target) return null
      const { orgFileId, fileName, folderId, scopeType, scopeId, readonly, linkedRecordLabel } = target
      return {
        orgFileId,
        fileName,
        folderId: folderId ?? null,
        scopeType: scopeType ?? null,
        scopeId: scopeId ?? null,
        readonly: readonly ?? false,
        linkedRecordLabel: linkedRecordLabel ?? null,
      }
    }),
  }
}

function openOperations(
  page: PageState,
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
    /**
     * Closes the open project, and gives its last save a few seconds. The name of a project that is to open in its
     * place shows meanwhile; false when that was cancelled.
     */
    async leave(next?: string): Promise<boolean> {
      const token = next === undefined ? null : progress.begin('Saving the last project…', next)
      await current.leave()
      if (token === null) return true
      const isWanted = !progress.isSuperseded(token)
      progress.end(token)
      return isWanted
    },
    /** The host saves first, and lets go of the lease after. */
    close: () => void current.close(),
    /** Whether the open project may go on for who is signed in, in that workspace. */
    belongsHere(orgId: string): boolean {
      const project = current.project.value
      return project.isOfSignedIn() && (project.workspace ?? orgId) === orgId
    },
    /** Its person has left: nothing of it stays in this page. The device keeps what the cloud did not get. */
    async forget(): Promise<void> {
      progress.cancel()
      page.heldElsewhere.value = page.damagedInCloud.value = null
      page.mediaTransfers.value = []
      const project = current.project.value
      await current.leave()
      if (project === current.project.value) current.clear()
    },
    /** The person signed in again over a live editor. */
    noteSessionRenewed: () => void page.sessionEpoch.value++,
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

function saveOperations(current: CurrentProject, transfers: MediaTransfers) {
  return {
    /** A payload for another workspace than the project's own is refused. */
    queueSave(orgId: string, payload: PayloadGetter, change?: CompositionChange): void {
      if (current.project.value.belongsTo(orgId)) current.saver.queue(payload, change)
    },
    async flushSave(orgId: string): Promise<void> {
      if (current.project.value.belongsTo(orgId)) await current.saver.flush()
    },
    rename: (name: string) => current.project.value.rename(name),
    /** They are saved with the project. */
    chooseExport: (settings: ExportSettings) => void (current.project.value.exportSettings.value = settings),
    vaultNow: () => current.saver.vaultNow(),
    /** Waits a little until the project that was closed last is saved. */
    finishSaving: () => current.finishSaving(),
    /** A project that only this device has is deleted for good. Null, or why it stays. */
    async deleteKept(orgId: string, vaultKey: string): Promise<string | null> {
      const isOwn = current.project.value.vaultKey === vaultKey
      if (!isOwn && (await isTakenElsewhere(vaultKey))) return draftIsTaken // and would be saved again there
      current.drop(vaultKey)
      await deleteKeptProject(orgId, vaultKey)
      return null
    },
    hasUnsyncedWork: () => current.saver.hasUnsyncedWork(),
    /** Why the cloud doesn't have this composition, as the end of a sentence for people; null when it does. */
    whyUnsaved(composition: EditorComposition): string | null {
      if (current.saver.isConfirmed(composition)) return null
      const { saveError, saveRight } = current.project.value
      if (saveError.value) return saveError.value
      if (transfers.uploadsInFlight.value.length > 0) return 'its media is still being uploaded'
      const isQuestion = saveRight.value.is === 'held' || saveRight.value.is === 'stale'
      return isQuestion ? 'which copy to keep has to be settled first' : 'the server hasn’t confirmed it yet'
    },
    /** Keeps the vault's copy from being replaced while it is examined. Answers what ends that. */
    holdSaving: () => current.saver.hold(),
    /** The cloud's copy, which the editor shows, takes the place of the device's, which stays as a revision. */
    async keepCloudCopy(): Promise<void> {
      const project = current.project.value
      const copy = cloudSnapshot(project, project.restoredComposition.value)
      if (copy) await current.saver.replaceVaultCopy(copy)
    },
    /** The cloud's copy is about to be replaced, and goes into this device's history. */
    async setCloudCopyAside(composition: EditorComposition | null): Promise<void> {
      const copy = cloudSnapshot(current.project.value, composition)
      if (copy) await current.saver.setCloudCopyAside(copy)
    },
    /** The device's copy is settled. */
    releaseHold: () => current.saver.release(),
    /** Lets a person choose between two copies of the project; nothing reaches the cloud until then. */
    askWhichCopy: (choice: CopyChoice) => current.saver.ask(choice),
    isConfirmed: (composition: EditorComposition) => current.saver.isConfirmed(composition),
    /** Whether this page has it open, or had it last. */
    isOwn: (vaultKey: string) => current.project.value.vaultKey === vaultKey,
    vaultKey: () => current.project.value.vaultKey,
    readVaultCopy: () => readVaultCopy(current.project.value.vaultKey),

    /**
     * Gives back the right to edit a project that was closed and saved. False when the cloud holds something else
     * than was last saved there.
     */
    async giveBack(mayCheck: () => boolean): Promise<boolean> {
      const { saver, lease } = current
      const project = current.project.value
      const isSettled = project.saveRight.value.is === 'saving' && !saver.hasUnsyncedWork()
      saver.letGo()
      current.takeLease(null)
      await lease?.release()
      const isChecked = isSettled && mayCheck() && !project.isOpen.value
      return !isChecked || (await isCloudCopyRight(project, saver.savedHash))
    },

    /** False when the cloud holds something else than this page last saved there. */
    verifyServerCopy: (_orgId: string) => isCloudCopyRight(current.project.value, current.saver.savedHash),

    /** Null, or why the project kept its visibility. */
    async setVisibility(orgId: string, visibility: ProjectVisibility): Promise<string | null> {
      const project = current.project.value
      const before = project.visibility.value
      const fileId = project.fileId.value
      project.visibility.value = visibility
      if (!fileId) return null // the first save takes it along
      const { status, error } = await VideoEditorApi.setVisibility(orgId, fileId, visibility)
      if (status >= 200 && status < 300) {
        project.savedAt.value = new Date().toISOString()
        if (project.saveState.value === 'idle') project.saveState.value = 'saved'
        return null
      }
      const text = scrubErrorMessage(error) || 'Could not change who can open this project'
      project.visibility.value = before
      project.saveError.value = text
      return text
    },
  }
}

/** With the media that the cloud listed when the project was opened. */
function cloudSnapshot(project: OpenProject, composition?: EditorComposition | null): SaveSnapshot | null {
  const mediaRefs = (project.restoredProject.value?.media ?? []).map(
    ({ orgFileId, displayName = 'clip', mimeType = 'video/mp4', sizeBytes = 0 }) => {
      return { orgFileId, displayName, mimeType, sizeBytes }
    },
  )
  return composition ? { composition, mediaRefs } : null
}

async function isCloudCopyRight(project: OpenProject, savedHash: string | null): Promise<boolean> {
  const { workspace, fileId, basedOn } = project
  if (!workspace || !fileId.value || !savedHash) return true
  const savedAt = basedOn.value.updatedAt
  const { data, status } = await VideoEditorApi.openProject(workspace, fileId.value)
  if (!data) return status === 0 || status >= 500 // no answer tells nothing
  if (Date.parse(data.updatedAt ?? '') > Date.parse(savedAt ?? '')) return true // another device saved since
  return data.composition !== undefined && compositionHash(data.composition) === savedHash
}

function leaseOperations(current: CurrentProject) {
  return {
    /** Takes the project back from another device. Null, or why it stays there. */
    async reclaim(_orgId: string): Promise<string | null> {
      const { saver } = current
      const claim = await current.claim(current.project.value, true)
      if (!claim) return noAnswer
      saver.compareFirst()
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

function conflictOperations(page: PageState, current: CurrentProject) {
  return {
    /** The copies were compared: the editor's replaces this one in the cloud. */
    resumeFrom(cloud: CloudMark): void {
      current.project.value.basedOn.value = cloud
      current.saver.resume()
    },

    /** The project was deleted elsewhere, and goes on as a new one. */
    keepAsNew: () => current.keepAsNew(),

    /**
     * A person chose this version over the one it was compared with. Null, or why the project stays as it is;
     * this window then goes on only showing its side.
     */
    async adoptThisVersion(orgId: string, payload: PayloadGetter): Promise<string | null> {
      const { saver } = current
      const project = current.project.value
      if (!project.fileId.value) return 'This project has not been saved yet.'
      const claim = await current.claim(project, true)
      const cloudCopy = cloudSnapshot(project, project.restoredProject.value?.composition)
      if (claim && cloudCopy) await saver.setCloudCopyAside(cloudCopy)
      const error = claim ? await saver.adopt(orgId, payload) : noAnswer
      if (!error) return null
      const { lease } = current
      if (saver === current.saver) current.takeLease(null)
      await lease?.release()
      return error
    },

    /** Keeps both versions: the cloud copies the project, and editing goes on in the copy. Null or an error text. */
    async forkIntoNewProject(orgId: string, name: string, payload: PayloadGetter): Promise<string | null> {
      const { saver } = current
      const project = current.project.value
      const fileId = project.fileId.value
      if (!fileId) return 'This project has not been saved yet.'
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
      project.fileId.value = data.fileId
      project.name.value = name
      project.basedOn.value = { contentHash: data.contentHash ?? null, updatedAt: null }
      project.readOnly.value = null
      saver.confirm(compositionHash(composition))
      page.filesChangedSignal.value++
      await current.claim(project)
      saver.resume()
      return null
    },
  }
}
