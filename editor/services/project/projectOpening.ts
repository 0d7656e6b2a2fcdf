import { markRaw, nextTick } from 'vue'
import type { EditorComposition } from '../../model/types'
import type { ApiResponse } from '../apiResponse'
import { currentEditorShell } from '../editorShell'
import { VideoEditorApi } from '../videoEditorApi'
import type { OpenedProject } from '../videoEditorRecords'
import { compositionHash } from './compositionHash'
import type { CurrentProject } from './currentProject'
import { claimLease, type EditLease } from './editLease'
import type { MediaTransfers } from './mediaTransfers'
import type { OpenProgress } from './openProgress'
import { resolveListedMedia, resolveUnlistedMedia, type MediaUrls } from './projectMedia'
import { isDraftKey, readVaultCopy } from './projectVault'
import { untitled, type ReadOnlySide, type SessionState } from './sessionState'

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

/** The status by which the cloud says that a project file is damaged. */
const unreadable = 422

interface ApplyOptions {
  lease?: EditLease | null
  readOnly?: ReadOnlySide
  composition?: EditorComposition
  refresh?: OpenProjectOptions['refresh']
}

/** Opens saved projects. Nothing of the session changes until the new one is ready to show. */
export class ProjectOpening {
  /** The project that the newest open wants. */
  private wanted: string | null = null

  constructor(
    private readonly state: SessionState,
    private readonly current: CurrentProject,
    private readonly transfers: MediaTransfers,
    private readonly progress: OpenProgress,
  ) {}

  /** Null when it is open, or was refused or dropped without an error; otherwise a text for people. */
  async openProject(
    orgId: string,
    fileId: string,
    projectName?: string | null,
    options: OpenProjectOptions = {},
  ): Promise<string | null> {
    const { readOnlySide, refresh, takeover = false } = options
    if (readOnlySide)
      return this.openCloudCopy(orgId, fileId, projectName, { side: readOnlySide, savedAtMs: Date.now() })
    if (refresh) {
      const token = this.begin(fileId, projectName)
      const lease = this.current.lease?.fileId === fileId ? this.current.lease : null
      const answer = await VideoEditorApi.openProject(orgId, fileId)
      const isNews = refresh === 'discard' || answer.data?.contentHash !== this.state.serverHash.value
      if (isNews) return this.apply(orgId, answer, token, { lease, refresh })
      this.progress.end(token)
      return null
    }
    const { open, projectFileId, readOnly, minimized } = this.state
    if (projectFileId.value === fileId && !readOnly.value && !takeover) {
      if (open.value) {
        minimized.value = false
        return null
      }
      await this.current.saver.finish() // it was closed a moment ago: the cloud must have its last edits
    }
    if (projectName && (await currentEditorShell()?.claimProject?.(projectName)) === false) return null
    const token = this.begin(fileId, projectName)
    const claim = await claimLease(orgId, fileId, takeover, this.current.onLeaseLost)
    if (claim && 'held' in claim) {
      if (this.progress.isSuperseded(token)) return null
      this.progress.end(token)
      this.state.heldElsewhere.value = { fileId, name: projectName ?? null, holder: claim.held }
      return null
    }
    const lease = claim?.lease ?? null
    if (lease && this.current.lease?.fileId === fileId) this.current.takeLease(lease) // the older one ended with it
    const answer = await VideoEditorApi.openProject(orgId, fileId)
    const isOffered = answer.status === unreadable && (await this.offerDeviceCopy(fileId, projectName, token))
    const error = isOffered ? null : await this.apply(orgId, answer, token, { lease })
    if (lease && this.current.lease !== lease) this.drop(lease)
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
    const token = this.begin(key)
    const copy = await readVaultCopy(key)
    const composition = copy?.payload.composition
    const urls = composition ? await this.unlistedUrls(orgId, composition, {}) : {}
    if (this.progress.isSuperseded(token)) return null
    this.progress.end(token)
    if (!copy || !composition) return 'This device holds no readable copy of that project'
    await this.current.leave()
    const { state } = this
    this.current.reset()
    this.current.saver.noteUnsynced(copy.localHash)
    if (isDraftKey(key)) state.draftKey.value = key
    else state.projectFileId.value = key
    state.revisionShownMs.value = copy.isRevision ? copy.savedAtMs : null
    this.show(copy.projectName || untitled, composition, urls)
    if (!isDraftKey(key)) await this.current.claim(orgId, key)
    return null
  }

  /**
   * Puts another composition of the open project into the editor, which mounts anew. `reloading` is true
   * meanwhile: the project is not being closed.
   */
  async reloadWith(orgId: string, composition: EditorComposition): Promise<void> {
    const { state } = this
    const { saver } = this.current
    const known = state.restoredMediaUrls.value
    const urls = { ...known, ...(await this.unlistedUrls(orgId, composition, known)) }
    if (saver !== this.current.saver || !state.open.value) return // it was closed meanwhile
    state.reloading.value = true
    await this.current.closeEditor()
    this.show(state.projectName.value, composition, urls)
    await nextTick()
    state.reloading.value = false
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
    const composition = options.composition ?? data.composition ?? null
    this.state.openingName.value = data.projectName ?? null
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
    const serverHash = (!data.foreign && data.contentHash) || null
    const serverUpdatedAt = (!data.foreign && data.updatedAt) || null
    const wasMinimized = Boolean(options.refresh) && this.state.minimized.value
    const hash = data.composition ? compositionHash(data.composition) : null
    this.current.reset({ hash, serverHash, serverUpdatedAt }, options.lease)
    const { state } = this
    state.minimized.value = wasMinimized
    state.projectFileId.value = data.foreign ? null : (data.fileId ?? null)
    state.serverHash.value = serverHash
    state.serverUpdatedAt.value = serverUpdatedAt
    state.savedAt.value = serverUpdatedAt
    if (state.projectFileId.value) state.saveState.value = 'saved'
    state.visibility.value = data.visibility ?? 'org_only'
    state.exportSettings.value = data.exportSettings ?? {}
    state.restoredProject.value = markRaw(data)
    state.readOnly.value = options.readOnly ?? null
    this.show(data.projectName || untitled, composition, urls)
    this.progress.end(token)
    await nextTick()
    state.reloading.value = false
    return null
  }

  /** Takes the old project out of the editor. False when it has to stay. */
  private async makeRoom(refresh: OpenProjectOptions['refresh']): Promise<boolean> {
    const { current, state } = this
    if (!refresh) {
      await current.leave()
      return true
    }
    if (!state.open.value) return false // closed while the answer was on its way
    if (refresh !== 'discard' && current.saver.hasUnsyncedWork()) return false
    state.reloading.value = true
    await current.closeEditor()
    return true
  }

  private show(name: string, composition: EditorComposition | null, urls: MediaUrls): void {
    const { state } = this
    state.mode.value = 'project'
    state.title.value = state.projectName.value = name
    if (composition?.width && composition.height) {
      state.compositionSize.value = { width: composition.width, height: composition.height }
    }
    state.restoredMediaUrls.value = urls
    state.restoredComposition.value = composition && markRaw(composition)
    state.open.value = true
  }

  private unlistedUrls(orgId: string, composition: EditorComposition, listed: MediaUrls | Set<string>) {
    const isListed = (id: string) => (listed instanceof Set ? listed.has(id) : id in listed)
    return resolveUnlistedMedia(orgId, composition, isListed, id => this.transfers.realIdFor(id))
  }

  /** The cloud can't read its copy. Answers whether this device has one to go on with. */
  private async offerDeviceCopy(fileId: string, name: string | null | undefined, token: number) {
    const copy = await readVaultCopy(fileId)
    if (!copy || this.progress.isSuperseded(token)) return false
    this.progress.end(token)
    const { savedAtMs, projectName } = copy
    this.state.damagedInCloud.value = { fileId, name: name || projectName || untitled, savedAtMs }
    return true
  }

  private begin(fileId: string, name?: string | null): number {
    this.wanted = fileId
    return this.progress.begin('Opening project…', name)
  }

  /** An open that came to nothing must not keep the project from others. */
  private drop(lease: EditLease): void {
    const isClaimedAnew = this.state.opening.value && this.wanted === lease.fileId
    if (isClaimedAnew || this.current.lease?.fileId === lease.fileId) lease.stop()
    else void lease.release()
  }
}
