/*
 * Carries out what a person does to folders and projects, and turns each outcome into null or a
 * text. Changes run through a shared wrapper that marks the library busy, does the work and lists
 * the affected folders again; a download only marks it busy. The clipboard lives in the shared
 * state and links a copy or cut to a later paste. Deleting, copying and downloading cloud projects
 * first wait for the session to finish saving, so that they meet the last edits.
 */
import type { ApiResponse } from '../../apiResponse'
import { FilesApi } from '../../filesApi'
import { messageOf } from '../../messageOf'
import { scrubErrorMessage } from '../../scrubErrorMessage'
import { VideoEditorApi } from '../../videoEditorApi'
import { deleteHere } from '../keptProjects'
import { projectExtensionOf } from '../projectFiles'
import type { EditorSession } from '../useEditorSession'
import { copyFolder, copyProject } from './copyItems'
import { downloadProject } from './downloadProject'
import { freeCopyName, freeFolderName } from './itemNames'
import type { LibraryEntry } from './libraryEntry'
import type { LibraryFolders } from './libraryFolders'
import { currentOrgId, type LibraryState } from './libraryState'

/**
 * Null also stands for having had nothing to do. Callers test whether there is a text, so a
 * failure must not be an empty one.
 */
type Failure = string | null

/** Changes to folders and projects. Each answers null, or a text for people that says what went wrong. */
export class LibraryChanges {
  constructor(
    private readonly state: LibraryState,
    private readonly folders: LibraryFolders,
    /** What is copied or deleted is a project as it was left. */
    private readonly session: Pick<EditorSession, 'finishSaving' | 'deleteKept'>,
  ) {}

  async createFolder(wanted: string): Promise<Failure> {
    const orgId = currentOrgId()
    const parentFolderId = this.state.currentFolderId.value
    if (!orgId || !parentFolderId) return 'Not ready yet.'
    const name = freeFolderName(wanted, this.namesOf('folder'))
    // The parent is named although it is the current folder now: if another is opened during the
    // request, both are listed.
    return this.change([parentFolderId], async () =>
      failureOf(
        await FilesApi.createFolder(orgId, { scope: 'org', parentFolderId, name }),
        'Could not create that folder.',
      ),
    )
  }

  async rename(entry: LibraryEntry, wanted: string): Promise<Failure> {
    const orgId = currentOrgId()
    const name = wanted.trim()
    if (!orgId || !name) return 'Give it a name.'
    // A project is renamed as a file, so the extension of its file name is put back after the new
    // name. A folder takes the trimmed name alone.
    return this.change([], async () =>
      failureOf(
        entry.kind === 'folder'
          ? await FilesApi.renameFolder(orgId, entry.id, name)
          : await FilesApi.rename(orgId, entry.id, name + projectExtensionOf(entry.fileName)),
        'Could not rename that.',
      ),
    )
  }

  async remove(entries: LibraryEntry[]): Promise<Failure> {
    const orgId = currentOrgId()
    if (!orgId || entries.length === 0) return null
    return this.change([], async () => {
      this.state.selection.value = new Set()
      const inCloud = entries.filter(isInCloud)
      let refusal: Failure = null
      // Drafts are deleted one by one, and a refusal does not stop the others; the last refusal is
      // the one reported.
      for (const { id } of entries.filter(({ isDraft }) => isDraft))
        refusal = (await this.session.deleteKept(orgId, id)) ?? refusal
      if (inCloud.length === 0) return refusal
      // A save still on its way could otherwise reach the cloud after the deletion.
      await this.session.finishSaving()
      // Projects without a bundle share one bulk request, while bundles and folders need a request
      // each.
      const loose = inCloud
        .filter(entry => entry.kind === 'project' && !entry.bundleId)
        .map(entry => entry.id)
      const requests = inCloud
        .filter(entry => entry.kind === 'folder' || entry.bundleId)
        .map(entry => () => {
          if (entry.kind === 'folder') return FilesApi.deleteFolder(orgId, entry.id)
          return VideoEditorApi.deleteProject(orgId, entry.id)
        })
      // The bulk request goes first. As the requests stop at the first failure, a refusal here
      // leaves the folders and bundles undeleted.
      if (loose.length) requests.unshift(() => FilesApi.bulkDelete(orgId, { fileIds: loose }))
      const projectIds = inCloud.filter(({ kind }) => kind === 'project').map(({ id }) => id)
      const failure = await deleteHere(orgId, projectIds, () =>
        firstFailure(requests, 'Could not delete that.'),
      )
      return failure ?? refusal
    })
  }

  copyNameFor(name: string, kind: LibraryEntry['kind']): string {
    return freeCopyName(name, this.namesOf(kind))
  }

  fillClipboard(mode: 'copy' | 'cut', entries: LibraryEntry[]): void {
    const fromFolderId = this.state.currentFolderId.value
    const held = entries.filter(isInCloud)
    // Choosing nothing but drafts leaves the clipboard as it was, and does not empty it.
    if (held.length && fromFolderId) this.state.clipboard.value = { mode, entries: held, fromFolderId }
  }

  async paste(name = ''): Promise<Failure> {
    const orgId = currentOrgId()
    const folderId = this.state.currentFolderId.value
    const held = this.state.clipboard.value
    if (!orgId || !folderId || !held?.entries.length) return null
    if (held.mode === 'copy')
      return this.change([], () => this.pasteCopies(orgId, folderId, held.entries, name))
    // A cut pasted where it came from moves nothing and stays on the clipboard for another folder.
    if (held.fromFolderId === folderId) return null
    // The source is listed again too, since it loses the entries.
    return this.change([held.fromFolderId], async () => {
      const failure = await moveEntries(orgId, held.entries, folderId)
      // After a failure the clipboard stays filled, so that the paste can be tried again.
      if (!failure) this.state.clipboard.value = null
      return failure
    })
  }

  async moveInto(entries: LibraryEntry[], folderId: string): Promise<Failure> {
    const orgId = currentOrgId()
    if (!orgId || entries.length === 0) return null
    return this.change([folderId], () => {
      this.state.selection.value = new Set()
      return moveEntries(orgId, entries.filter(isInCloud), folderId)
    })
  }

  async download(entry: LibraryEntry): Promise<Failure> {
    const orgId = currentOrgId()
    if (!orgId || entry.kind !== 'project') return null
    return this.whileBusy(async () => {
      await this.session.finishSaving()
      return downloadProject(orgId, entry)
    })
  }

  private async pasteCopies(
    orgId: string,
    folderId: string,
    entries: LibraryEntry[],
    wanted: string,
  ): Promise<Failure> {
    // Copies are made from what the cloud holds, so edits not yet saved would be missing from
    // them.
    await this.session.finishSaving()
    const taken = { folder: this.namesOf('folder'), project: this.namesOf('project') }
    for (const entry of entries) {
      const chosen = entries.length === 1 ? wanted.trim() : ''
      // The wanted name counts only for a single entry, and is then taken as typed, even if it is
      // in use.
      const name = chosen || freeCopyName(entry.name, taken[entry.kind])
      // The listing does not show new copies until the end, so their names are noted here. If Trip
      // and Trip-copy-1 are pasted beside themselves, they become Trip-copy-2 and Trip-copy-3;
      // without this both would be Trip-copy-2.
      taken[entry.kind].push(name)
      const copy = entry.kind === 'folder' ? copyFolder : copyProject
      const failure = await copy(orgId, entry, folderId, name)
      if (failure) return failure
    }
    return null
  }

  private namesOf(kind: LibraryEntry['kind']): string[] {
    return this.state.entries.value.filter(entry => entry.kind === kind).map(entry => entry.name)
  }

  /** Lists again whatever came of it: a change that failed half way has still changed something. */
  private async change(otherFolders: string[], work: () => Promise<Failure>): Promise<Failure> {
    return this.whileBusy(async () => {
      const failure = await work()
      await this.folders.listAnew(this.state.currentFolderId.value, ...otherFolders)
      return failure
    })
  }

  private async whileBusy(work: () => Promise<Failure>): Promise<Failure> {
    this.state.busy.value = true
    try {
      return await work()
    } catch (failure) {
      return messageOf(failure)
    } finally {
      this.state.busy.value = false
    }
  }
}

/** A draft can be opened and deleted; for the rest it has to reach the cloud first. */
const isInCloud = ({ isDraft }: LibraryEntry) => !isDraft

/**
 * Moves the projects in one request and then the folders one at a time, but only if the projects
 * went through. A folder that is itself the target is left out, since it cannot be moved into
 * itself.
 */
async function moveEntries(orgId: string, entries: LibraryEntry[], folderId: string): Promise<Failure> {
  const fileIds = entries.filter(entry => entry.kind === 'project').map(entry => entry.id)
  const folders = entries.filter(entry => entry.kind === 'folder' && entry.id !== folderId)
  const moved = fileIds.length ? await FilesApi.bulkMove(orgId, { fileIds, folderId }) : null
  const failure = moved && failureOf(moved, 'Could not move those.')
  return (
    failure ??
    firstFailure(
      folders.map(folder => () => FilesApi.moveFolder(orgId, folder.id, folderId)),
      'Could not move that folder.',
    )
  )
}

/**
 * Takes functions and not running requests, so that none is sent before the one ahead of it has
 * succeeded.
 */
async function firstFailure(requests: (() => Promise<ApiResponse>)[], fallback: string): Promise<Failure> {
  for (const request of requests) {
    const failure = failureOf(await request(), fallback)
    if (failure) return failure
  }
  return null
}

function failureOf({ status, error }: ApiResponse, fallback: string): Failure {
  if (status >= 200 && status < 300) return null
  // A 403 with the text "Not now" gives that text, and one without a usable text gives the
  // fallback. Status 0 means that no answer came, and gives the fallback too.
  return (status > 0 && scrubErrorMessage(error)) || fallback // without an answer, what failed says more
}
