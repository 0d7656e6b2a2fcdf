import { markRaw, nextTick } from 'vue'
import { beyondMeasure } from '../../model/measure'
import type { EditorComposition } from '../../model/types'
import type { ApiResponse } from '../apiResponse'
import { currentEditorShell } from '../editorShell'
import { inTime } from '../inTime'
import { VideoEditorApi } from '../videoEditorApi'
import type { OpenedProject } from '../videoEditorRecords'
import { saveWaitMs } from './cloudSave'
import { compositionHash } from './compositionHash'
import type { CurrentProject } from './currentProject'
import { withOwnMainLayer } from './draftIdentity'
import { draftIsTaken, fileOfDraft, takeDraft, type TakenDraft } from './drafts'
import { claimLease, type EditLease } from './editLease'
import type { MediaTransfers } from './mediaTransfers'
import type { OpenProgress } from './openProgress'
import { homeFolder } from './folderFallback'
import { fileKey, isDraftKey, projectOf } from './keptKeys'
import { fileOfKept, hasUnsavedWork } from './keptProjects'
import { OpenProject, untitled, type ReadOnlySide } from './openProject'
import { resolveListedMedia, resolveUnlistedMedia, type MediaUrls } from './projectMedia'
import { readVaultCopy } from './projectVault'
import type { PageState } from './sessionState'

interface OpenProjectOptions {
  /** One side of a comparison: no claim on the window or the project. */
  readOnlySide?: ReadOnlySide['side']
  /**
   * The same window takes up what another device saved, unless it holds edits that the cloud does not; with
   * "discard" it sets those aside.
   */
  refresh?: boolean | 'discard'
  takeover?: boolean
}

interface OpenReadOnlyRequest {
  orgId: string
  fileId: string
  projectName: string
  side: ReadOnlySide['side']
  savedAtMs?: number
  /** This device's copy, in place of the cloud's. */
  composition?: EditorComposition | null
}

/** The statuses by which the cloud says that a project file is damaged, or not there any more. */
const unreadable = 422
const deleted = 404

interface ApplyOptions {
  lease?: EditLease | null
  readOnly?: ReadOnlySide
  composition?: EditorComposition
  refresh?: OpenProjectOptions['refresh']
}

/** Opens saved projects. The one that is open stays until the new one is ready to show. */
export class ProjectOpening {
  /** The project that the newest open wants. */
  private wanted: string | null = null

  constructor(
    private readonly page: PageState,
    private readonly current: CurrentProject,
    private readonly transfers: MediaTransfers,
    private readonly progress: OpenProgress,
  ) {}

  /** Null when it is open, or was refused or dropped without an error; otherwise a text for people. */
  async openProject(
    orgId: string,
    id: string,
    projectName?: string | null,
    options: OpenProjectOptions = {},
  ): Promise<string | null> {
    if (!isDraftKey(id)) return this.openFile(orgId, id, projectName, options)
    // Closed a moment ago, it may become a file now.
    if (this.current.project.value.vaultKey === id && (await this.isBack())) return null
    const fileId = await inTime(fileOfDraft(id), saveWaitMs)
    return fileId ? this.openFile(orgId, fileId, projectName, options) : this.openKept(orgId, id)
  }

  /** Shows the page's project again if it is still open. Else the cloud must have its last edits first. */
  private async isBack(): Promise<boolean> {
    const isOpen = this.current.project.value.isOpen.value
    if (isOpen) this.page.minimized.value = false
    else await this.current.finishSaving()
    return isOpen
  }

  private async openFile(
    orgId: string,
    fileId: string,
    projectName: string | null | undefined,
    options: OpenProjectOptions,
  ): Promise<string | null> {
    const { readOnlySide, refresh, takeover = false } = options
    if (readOnlySide)
      return this.openCloudCopy(orgId, fileId, projectName, { side: readOnlySide, savedAtMs: Date.now() })
    if (refresh) {
      const token = this.begin(fileId, projectName)
      const lease = this.current.lease?.fileId === fileId ? this.current.lease : null
      const project = this.current.project.value
      const before = project.basedOn.value
      const answer = await VideoEditorApi.openProject(orgId, fileId)
      const isOvertaken = project.basedOn.value !== before // by a save from here
      const isNews = !isOvertaken && answer.data?.contentHash !== before.contentHash
      if (isNews || refresh === 'discard') return this.apply(orgId, answer, token, { lease, refresh })
      if (!isOvertaken) project.takeCloudName(answer.data?.projectName)
      this.progress.end(token)
      return null
    }
    const before = this.current.project.value
    const isSame = before.fileId.value === fileId && !before.readOnly.value && !takeover
    if (isSame && (await this.isBack())) return null
    if (projectName && (await currentEditorShell()?.claimProject?.(projectName)) === false) return null
    const token = this.begin(fileId, projectName)
    const claim = await claimLease(orgId, fileId, takeover, this.current.onLeaseLost)
    if (claim && 'held' in claim) {
      if (this.progress.isSuperseded(token)) return null
      this.progress.end(token)
      this.page.heldElsewhere.value = { fileId, name: projectName ?? null, holder: claim.held }
      return null
    }
    const lease = claim?.lease ?? null
    if (lease && this.current.lease?.fileId === fileId) this.current.takeLease(lease) // the older one ended with it
    const answer = await VideoEditorApi.openProject(orgId, fileId)
    const isOffered = answer.status === unreadable && (await this.offerDeviceCopy(fileId, projectName, token))
    const isUnsaved = answer.status === deleted && (await hasUnsavedWork(fileKey(fileId)))
    let error: string | null = null
    if (isUnsaved && !this.progress.isSuperseded(token)) error = await this.openDeleted(orgId, fileId)
    else if (!isOffered) error = await this.apply(orgId, answer, token, { lease })
    if (lease && this.current.lease !== lease) this.drop(lease)
    return error
  }

  /**
   * A project that was deleted before the cloud had all of this device's edits. A person decides whether it goes on
   * as a new one.
   */
  private async openDeleted(orgId: string, fileId: string): Promise<string | null> {
    const error = await this.openKept(orgId, fileKey(fileId))
    const { project, saver } = this.current
    if (!error && project.value.fileId.value === fileId) saver.loseFile()
    return error
  }

  async openProjectFile(orgId: string, bytes: BlobPart, fileName?: string): Promise<string | null> {
    const token = this.progress.begin('Reading project file…')
    const answer = await VideoEditorApi.openProjectUpload(orgId, bytes, fileName)
    return this.apply(orgId, answer, token, {}, 'That file could not be opened as a video project')
  }

  openReadOnly(request: OpenReadOnlyRequest): Promise<string | null> {
    const { orgId, fileId, projectName, side, savedAtMs = Date.now() } = request
    const composition = side === 'local' ? (request.composition ?? undefined) : undefined
    return this.openCloudCopy(orgId, fileId, projectName, { side, savedAtMs }, composition)
  }

  /** A project that the cloud never got, or has no good copy of, from this device's copy. */
  async openKept(orgId: string, key: string): Promise<string | null> {
    const project = new OpenProject(
      isDraftKey(key) ? { orgId, draftKey: key } : { orgId, fileId: projectOf(key) },
    )
    const isLeftHere = this.current.project.value.vaultKey === key
    const takenDraft = isDraftKey(key) && !isLeftHere ? takeDraft(key) : undefined
    const letGo = await takenDraft
    if (letGo === null) return draftIsTaken
    try {
      return await this.showKept(orgId, project, takenDraft)
    } finally {
      if (this.current.project.value !== project) letGo?.()
    }
  }

  private async showKept(
    orgId: string,
    project: OpenProject,
    takenDraft: TakenDraft | undefined,
  ): Promise<string | null> {
    const token = this.begin(project.vaultKey)
    const folderId = await homeFolder(orgId)
    const copy = await readVaultCopy(project.vaultKey)
    const composition = copy?.payload.composition
    if (!copy || !composition) {
      this.progress.end(token)
      return 'This device holds no readable copy of that project'
    }
    const urls = await this.unlistedUrls(orgId, composition, {})
    if (this.progress.isSuperseded(token)) return null
    await this.current.leave()
    if (this.progress.isSuperseded(token)) return null
    this.progress.end(token)
    const fileId = fileOfKept(project.vaultKey) // its last save may just have gone through
    if (fileId) return this.openFile(orgId, fileId, copy.projectName, {})
    project.revisionShownMs.value = copy.isRevision ? copy.savedAtMs : null
    project.folderId.value = folderId
    fill(project, copy.projectName || untitled, composition, urls)
    project.renamedFrom.value = copy.renamedFrom
    this.current.show(project, { takenDraft })
    const { mediaRefs } = copy.payload
    this.current.saver.takeUp(copy)
    this.current.saver.queue(() => ({ composition, mediaRefs })) // the cloud gets it without an edit, too
    await this.current.claim(project)
    return null
  }

  /** Puts another composition of the open project into an editor of its own. */
  async reloadWith(orgId: string, composition: EditorComposition): Promise<void> {
    const project = this.current.project.value
    const known = project.restoredMediaUrls.value
    const urls = { ...known, ...(await this.unlistedUrls(orgId, composition, known)) }
    if (!project.isOpen.value) return
    await this.current.closeEditor()
    fill(project, project.name.value, composition, urls)
    this.current.showEditor()
    await nextTick()
  }

  /** Playable addresses of a project's media; the files that can't be had are absent. */
  async resolveProjectMedia(
    orgId: string,
    opened: OpenedProject,
    token: number | null = null,
  ): Promise<MediaUrls> {
    const media = opened.media ?? []
    const total = media.length
    const report = (done: number) => {
      const counts = total ? ` ${done} of ${total}` : ''
      this.progress.show(token, `Fetching assets…${counts}`, total ? { done, total } : null)
    }
    report(0)
    const listedIds = new Set(media.map(item => item.orgFileId))
    const [listed, unlisted] = await Promise.all([
      resolveListedMedia(orgId, media, report),
      opened.composition ? this.unlistedUrls(orgId, opened.composition, listedIds) : {},
    ])
    if (token === null) this.progress.clear()
    return { ...listed, ...unlisted }
  }

  private async openCloudCopy(
    orgId: string,
    fileId: string,
    projectName: string | null | undefined,
    readOnly: ReadOnlySide,
    composition?: EditorComposition,
  ): Promise<string | null> {
    const token = this.begin(fileId, projectName)
    return this.apply(orgId, await VideoEditorApi.openProject(orgId, fileId), token, {
      readOnly,
      composition,
    })
  }

  private async apply(
    orgId: string,
    { data, error }: ApiResponse<OpenedProject>,
    token: number,
    options: ApplyOptions,
    fallbackError = 'Could not open that video project',
  ): Promise<string | null> {
    if (this.progress.isSuperseded(token)) return null
    if (!data) {
      this.progress.end(token)
      return error || fallbackError
    }
    const tooLarge = beyondMeasure(options.composition ?? data.composition ?? null)
    if (tooLarge) {
      this.progress.end(token)
      return tooLarge
    }
    const inCloud = data.foreign && data.composition ? withOwnMainLayer(data.composition) : data.composition
    const composition = options.composition ?? inCloud ?? null
    this.page.openingName.value = data.projectName ?? null
    const urls = await this.resolveProjectMedia(
      orgId,
      { ...data, composition: composition ?? undefined },
      token,
    )
    if (this.progress.isSuperseded(token)) return null
    if (!(await this.makeRoom(options.refresh))) {
      this.progress.end(token)
      return null
    }
    if (this.progress.isSuperseded(token) && !options.refresh) return null
    const wasMinimized = Boolean(options.refresh) && this.page.minimized.value
    const project = openedProject(orgId, data)
    project.readOnly.value = options.readOnly ?? null
    fill(project, data.projectName || untitled, composition, urls)
    this.current.show(project, {
      lease: options.lease,
      confirmedHash: inCloud ? compositionHash(inCloud) : null,
    })
    this.page.minimized.value = wasMinimized
    this.progress.end(token)
    await nextTick()
    return null
  }

  /** Takes the old project out of the editor. False when it has to stay. */
  private async makeRoom(refresh: OpenProjectOptions['refresh']): Promise<boolean> {
    const { current } = this
    if (!refresh) {
      await current.leave()
      return true
    }
    if (!current.project.value.isOpen.value) return false // closed while the answer was on its way
    if (refresh !== 'discard' && current.saver.hasUnsyncedWork()) return false
    await current.closeEditor()
    return true
  }

  private unlistedUrls(orgId: string, composition: EditorComposition, listed: MediaUrls | Set<string>) {
    const isListed = (id: string) => (listed instanceof Set ? listed.has(id) : id in listed)
    return resolveUnlistedMedia(orgId, composition, isListed, id => this.transfers.realIdFor(id))
  }

  /** The cloud can't read its copy. Answers whether this device has one to go on with. */
  private async offerDeviceCopy(
    fileId: string,
    name: string | null | undefined,
    token: number,
  ): Promise<boolean> {
    const copy = await readVaultCopy(fileKey(fileId))
    if (!copy || this.progress.isSuperseded(token)) return false
    this.progress.end(token)
    const { savedAtMs, projectName } = copy
    this.page.damagedInCloud.value = { fileId, name: name || projectName || untitled, savedAtMs }
    return true
  }

  private begin(fileId: string, name?: string | null): number {
    this.wanted = fileId
    return this.progress.begin('Opening project…', name)
  }

  /** An open that came to nothing must not keep the project from others. */
  private drop(lease: EditLease): void {
    const isClaimedAnew = this.page.openStatus.value !== null && this.wanted === lease.fileId
    if (isClaimedAnew || this.current.lease?.fileId === lease.fileId) lease.stop()
    else void lease.release()
  }
}

/** As the cloud describes it. One of another workspace is saved as a new project here. */
function openedProject(orgId: string, data: OpenedProject): OpenProject {
  const fileId = data.foreign ? null : (data.fileId ?? null)
  const project = new OpenProject({ orgId, fileId })
  const contentHash = (!data.foreign && data.contentHash) || null
  const updatedAt = (!data.foreign && data.updatedAt) || null
  project.basedOn.value = { contentHash, updatedAt }
  project.savedAt.value = updatedAt
  if (fileId) project.saveState.value = 'saved'
  project.visibility.value = data.visibility ?? 'org_only'
  project.exportSettings.value = data.exportSettings ?? {}
  project.restoredProject.value = markRaw(data)
  return project
}

/** What its editor begins with. */
function fill(
  project: OpenProject,
  name: string,
  composition: EditorComposition | null,
  urls: MediaUrls,
): void {
  project.mode.value = 'project'
  project.title.value = project.name.value = name
  if (composition?.width && composition.height) {
    project.compositionSize.value = { width: composition.width, height: composition.height }
  }
  project.restoredMediaUrls.value = urls
  project.restoredComposition.value = composition && markRaw(composition)
}
