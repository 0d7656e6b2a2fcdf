/*
 * Browses a workspace's projects folder by folder, showing a remembered listing at once and the
 * cloud's when it comes. Navigation replaces the path in the shared state and calls refresh, which
 * makes sure of the root, then lists the folder that the path ends in. Each refresh takes a
 * number, and after a wait its number is compared with the newest, so that a slow answer can't
 * overwrite a later one. Listings are kept as the cloud gave them; the entries that KeptEntries
 * adds are merged in only when they are shown. A change of workspace or person empties all of this
 * before anything else is read.
 */
import type { ApiResponse } from '../../apiResponse'
import { FilesApi, type OrgFolder } from '../../filesApi'
import { messageOf } from '../../messageOf'
import { scrubErrorMessage } from '../../scrubErrorMessage'
import { isProjectFile } from '../../fileKinds'
import { placeKey, projectOf, signedInPerson } from '../keptKeys'
import { LibraryCache } from './libraryCache'
import { KeptEntries } from './keptEntries'
import { libraryItemKey, listingOf, type FolderCrumb, type LibraryEntry } from './libraryEntry'
import { currentOrgId, type LibraryState } from './libraryState'

export const VIDEO_PROJECTS_FOLDER = 'Video Projects'

/** Finds the library's root and lists its folders; of several listings under way only the newest counts. */
export class LibraryFolders {
  private readonly cache = new LibraryCache()
  /**
   * Raised by each refresh; a listing whose number is lower than this has been overtaken and drops
   * its result.
   */
  private listing = 0
  /** What the root and the path belong to: a workspace, and the person who looks at it. */
  private place = ''
  /**
   * Shared by callers that come while the root is being looked for. With a search each, two of
   * them could both find no folder and both create one.
   */
  private findingRoot: Promise<string | null> | null = null
  private looseProjectsMoved = false
  private kept = new KeptEntries()
  private listed: readonly LibraryEntry[] = []
  /** What a listing last complained of; other messages are not its own to take away. */
  private complaint = ''

  constructor(private readonly state: LibraryState) {}

  /**
   * Looks for the root in the state, then in the cache, and only then in the cloud. The place is
   * checked first because entering a new one clears rootFolderId; otherwise the former workspace's
   * root would be returned.
   */
  async ensureRoot(): Promise<string | null> {
    const orgId = currentOrgId()
    if (!orgId) return null
    const place = this.placeIn(orgId)
    if (place !== this.place) this.enter(place)
    const known = this.state.rootFolderId.value ?? this.cache.rootOf(place)
    if (known) return this.takeRoot(known)
    this.findingRoot ??= this.findRoot(orgId).finally(() => (this.findingRoot = null))
    return this.findingRoot
  }

  /** Lists the current folder: first as remembered, then as the cloud has it. */
  async refresh(): Promise<void> {
    const { state } = this
    const number = ++this.listing
    const orgId = currentOrgId()
    if (state.error.value === this.complaint) state.error.value = ''
    try {
      // Not awaited yet, but ensureRoot has already switched places by the time it returns its
      // promise. The next line therefore reads atRoot and the kept entries of the right place, and
      // both searches run side by side.
      const findingRoot = this.ensureRoot()
      const findingKept = orgId && state.atRoot.value ? this.findKept(orgId, number) : undefined
      await findingRoot
      const folderId = state.currentFolderId.value
      if (orgId && folderId && number === this.listing) await this.list(orgId, folderId, number)
      await findingKept
    } catch (failure) {
      // A failure of an overtaken listing stays silent, as the newer one reports for itself.
      const reason = messageOf(failure)
      if (number === this.listing) this.complain(`Could not load your projects — ${reason}`)
    }
    // An older listing that ends late must not switch off the signs of the newer one that still
    // loads.
    if (number === this.listing) state.loading.value = state.stale.value = false
  }

  openFolder({ id, name }: FolderCrumb): Promise<void> {
    return this.goTo([...this.state.path.value, { id, name }], 'forward')
  }

  async goBack(): Promise<void> {
    const { path } = this.state
    if (path.value.length > 1) await this.goTo(path.value.slice(0, -1), 'back')
  }

  async goToCrumb(index: number): Promise<void> {
    const { path } = this.state
    // The last crumb is the folder on screen, so it is ignored. With three crumbs, index 1 keeps
    // the first two and index 2 does nothing.
    if (index >= 0 && index < path.value.length - 1) await this.goTo(path.value.slice(0, index + 1), 'back')
  }

  /** After a change of these folders: their remembered listings are wrong now. The one on screen stays until the answer. */
  async listAnew(...folderIds: (string | null)[]): Promise<void> {
    const shown = this.state.currentFolderId.value
    for (const folderId of folderIds)
      if (folderId && folderId !== shown) this.cache.forget(this.place, folderId)
    await this.refresh()
  }

  /** For a project whose own folder is gone. */
  async rootFor(orgId: string): Promise<string | null> {
    if (orgId !== currentOrgId()) return null
    // Without this, ensureRoot would hand back the id it already knows instead of asking the
    // cloud.
    this.forgetRoot()
    return this.ensureRoot()
  }

  private async list(orgId: string, folderId: string, number: number, isRetry = false): Promise<void> {
    const { state, cache, place } = this
    const remembered = cache.listing(place, folderId)
    this.show(remembered ?? [])
    // A remembered listing that is empty still counts as remembered: it shows as stale, not as
    // loading.
    state.loading.value = !remembered
    state.stale.value = remembered !== null
    // Read before the requests go out, so that compare learns which drafts were sent before the
    // cloud was asked.
    const sentBefore = this.kept.sentDrafts()
    const [folders, files] = await Promise.all([
      FilesApi.listFolders(orgId, { scope: 'org', parentFolderId: folderId }),
      FilesApi.list(orgId, { scope: 'org', folderId, recursive: false }),
    ])
    if (number !== this.listing) return
    // Status 0 in either answer is taken as being offline. A remembered listing then stays on
    // screen without a complaint.
    state.offline.value = folders.status === 0 || files.status === 0
    if (state.offline.value) {
      if (!remembered) this.complain('You’re offline, and this folder isn’t saved yet.')
    } else if (folders.status === 404 || files.status === 404) {
      await this.folderIsGone(orgId, number, isRetry)
    } else {
      // An answer without data throws here, and refresh turns that into its message.
      const entries = listingOf(dataOf(folders).folders, dataOf(files).files)
      // The comparison comes back as a function, so that it takes effect only if this listing is
      // still the newest after the wait. It must be applied before show, which merges the kept
      // entries.
      const takeComparison = await this.kept.compare(orgId, sentBefore)
      if (number !== this.listing) return
      takeComparison()
      cache.remember(place, folderId, entries)
      this.show(entries)
      const listed = new Set(state.entries.value.map(libraryItemKey))
      // Drops selected keys that are no longer listed. This comes after show because kept entries
      // on screen may be selected too.
      state.selection.value = new Set([...state.selection.value].filter(key => listed.has(key)))
    }
  }

  /** The remembered root may be at fault: once, it is looked for anew. */
  private async folderIsGone(orgId: string, number: number, isRetry: boolean): Promise<void> {
    this.forgetRoot()
    // On the retry the root itself was missing, so no third attempt follows and the list is
    // emptied.
    const root = isRetry ? null : await this.ensureRoot()
    if (number !== this.listing) return
    if (root) return this.list(orgId, root, number, true)
    this.show([])
    if (isRetry) this.complain('This folder no longer exists — it may have been deleted in the portal.')
  }

  /**
   * A project that was worked on leads those of its folder from now on: tiles that changed places only with the
   * cloud's answer would do so under the pointer. A new one is listed too, also when the cloud can't be asked.
   */
  noteWorkedOn(orgId: string, project: LibraryEntry, newIn: string | null): void {
    const place = placeKey(orgId)
    const folderId = this.cache.folderWith(place, project) ?? newIn
    if (!folderId) return
    const listed = this.cache.listing(place, folderId) ?? []
    const isProject = (entry: LibraryEntry) => libraryItemKey(entry) === libraryItemKey(project)
    const others = listed.filter(entry => !isProject(entry))
    // Folders stay first, then comes this project, then the others in their old order: A, p1, p2
    // becomes A, p2, p1 after work on p2. Known fields such as bundleId survive unless the new
    // entry sets them. This writes to the cache and doesn't redraw the screen.
    this.cache.remember(place, folderId, [
      ...others.filter(({ kind }) => kind === 'folder'),
      { ...listed.find(isProject), ...project },
      ...others.filter(({ kind }) => kind === 'project'),
    ])
  }

  private async findKept(orgId: string, number: number): Promise<void> {
    await this.kept.find(orgId, take => {
      if (number !== this.listing) return
      take()
      this.show(this.listed)
    })
  }

  private show(listed: readonly LibraryEntry[]): void {
    // Held unmerged, so that findKept can merge again from the plain listing when kept entries
    // turn up later.
    this.listed = listed
    this.state.entries.value = this.kept.among(listed, this.state.atRoot.value)
  }

  private async findRoot(orgId: string): Promise<string | null> {
    const { state, place } = this
    const listed = await FilesApi.listFolders(orgId, { scope: 'org', parentFolderId: null })
    if (listed.status === 0) {
      state.offline.value = true
      return null
    }
    // A folder is created only if the listing succeeded and held no match; a failed listing has no
    // data and must not lead to a second folder.
    const root =
      listed.data?.folders.find(isProjectsFolder) ?? (listed.data && (await this.createRoot(orgId)))
    // The place may have changed during the requests, and this root would then belong to the
    // former one.
    if (place !== this.place) return null
    if (!root) {
      // createRoot may already have given a more exact reason, which is left standing.
      if (!state.error.value)
        this.complain(scrubErrorMessage(listed.error) ?? 'Could not find the Video Projects folder.')
      return null
    }
    this.cache.rememberRoot(place, root.id)
    // Awaited before the root is handed out, so that the first listing already finds the moved
    // projects.
    await this.moveLooseProjects(orgId, root.id)
    return this.takeRoot(root.id)
  }

  private async createRoot(orgId: string): Promise<OrgFolder | null> {
    const body = { scope: 'org', parentFolderId: null, name: VIDEO_PROJECTS_FOLDER }
    const { data, error } = await FilesApi.createFolder(orgId, body)
    if (data?.folder) return data.folder
    this.complain(scrubErrorMessage(error) || 'Could not create the Video Projects folder.')
    return null
  }

  /** Projects of earlier versions lie at the top of the workspace's files. */
  private async moveLooseProjects(orgId: string, root: string): Promise<void> {
    if (this.looseProjectsMoved) return
    // Set before the first wait, so that another call in the meantime doesn't move the same files
    // again.
    this.looseProjectsMoved = true
    const { data } = await FilesApi.list(orgId, { scope: 'org', folderId: null, recursive: false })
    const fileIds = data?.files.filter(file => isProjectFile(file.displayName)).map(file => file.id) ?? []
    if (fileIds.length) await FilesApi.bulkMove(orgId, { fileIds, folderId: root })
  }

  private complain(text: string): void {
    // The same text goes to both, which is how refresh later recognises a message as its own.
    this.state.error.value = this.complaint = text
  }

  private takeRoot(id: string): string {
    const { rootFolderId, path } = this.state
    rootFolderId.value = id
    // Only an empty path is filled; otherwise each refresh would throw the user back from a
    // subfolder to the root.
    if (path.value.length === 0) path.value = [{ id, name: VIDEO_PROJECTS_FOLDER }]
    return id
  }

  private forgetRoot(): void {
    this.cache.forgetRoot(this.place)
    this.looseProjectsMoved = false
    this.state.rootFolderId.value = null
    this.state.path.value = []
  }

  /** While an ended session is renewed over the page, nobody is signed in, and its person's place stays open. */
  private placeIn(orgId: string): string {
    const isRenewed = signedInPerson() === null && projectOf(this.place) === orgId
    return isRenewed ? this.place : placeKey(orgId)
  }

  private enter(place: string): void {
    const { state } = this
    this.place = place
    // The new place must not wait for, or receive, the root that is being looked for in the old
    // one.
    this.findingRoot = null
    this.looseProjectsMoved = false
    state.rootFolderId.value = state.clipboard.value = null
    state.path.value = state.entries.value = this.listed = []
    this.kept = new KeptEntries()
    state.selection.value = new Set()
  }

  private async goTo(path: readonly FolderCrumb[], direction: 'forward' | 'back'): Promise<void> {
    const { state } = this
    state.path.value = path
    state.direction.value = direction
    // Navigation clears any message, whereas refresh clears only what a listing complained of.
    state.error.value = ''
    state.selection.value = new Set()
    await this.refresh()
  }
}

/** Where the workspace's projects lie, and videos by themselves. */
export function isProjectsFolder({ name, parentFolderId, kind }: OrgFolder): boolean {
  // Only a top-level folder counts, whatever its letter case or outer spaces: " video projects "
  // matches.
  if (parentFolderId || kind === 'video_project') return false
  return name.trim().toLowerCase() === VIDEO_PROJECTS_FOLDER.toLowerCase()
}

function dataOf<T>(answer: ApiResponse<T>): T {
  if (answer.data) return answer.data
  throw new Error(scrubErrorMessage(answer.error) ?? `the cloud answered ${answer.status}`)
}
