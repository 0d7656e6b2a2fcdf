/*
 * Keeps the listing of one place as reactive state and offers the changes that can be made to it.
 * `load` shows a cached listing first and replaces it once the fetched one arrives; `key` names
 * the wanted listing and `shownKey` the one on display, so an answer for a place that was left is
 * dropped. Changes go through `change`, which sends the request, keeps its error and calls
 * `refresh`; `engineUploadHandler` goes its own way and hands its error back. `refresh` clears the
 * organization's cache and loads again. Nothing is listed on creation, so the caller has to call
 * `load` first.
 */
import { computed, ref, shallowRef, toValue, type MaybeRefOrGetter } from 'vue'
import type { ApiResponse } from '../../services/apiResponse'
import { atMostAtOnce } from '../../services/atMostAtOnce'
import { FilesApi, type OrgScopeType } from '../../services/filesApi'
import { signedInPerson } from '../../services/project/keptKeys'
import { onSessionRenewed } from '../../services/project/onSessionRenewed'
import { uploadOrgFile } from '../../services/project/uploads/uploadOrgFile'
import { signedOut, uploadErrorText, type UploadResult } from '../../services/project/uploads/uploadResult'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import { pathText, type FileManagerFile } from '../fileRecords'
import { fileRows, folderMeta, folderPaths, topFolderRows, type OrgListing } from './orgFileRows'
import { invalidateOrgFiles, orgFilesCache, orgFilesCacheKey } from './orgFilesCache'
import { createRequestSequencer } from './requestSequencer'

interface ListedPart {
  orgId: MaybeRefOrGetter<string | null>
  scope: MaybeRefOrGetter<OrgScopeType>
  scopeId?: MaybeRefOrGetter<string | null>
  /** Further scopes that are listed together with the main one. */
  extraReadScopes?: readonly OrgScopeType[]
}

/**
 * The start value of every caller, so it must not be changed in place; `show` and `change` put a
 * new object there instead.
 */
const nothing: OrgListing = { files: [], folders: [] }

/**
 * `load` compares against this text, so that a later success clears this message but leaves the
 * error of a failed change standing.
 */
const notLoaded = 'Couldn’t load this folder — use refresh to try again.'

/** More would only share the same line, and hold up the listings between them. */
const inTurn = atMostAtOnce(4)

/** The files and folders of one part of the workspace, and every change that can be made to them. */
export function useOrgFiles({ orgId, scope, scopeId, extraReadScopes = [] }: ListedPart) {
  // Shallow: the computed values follow a new object, while a push into its arrays would go
  // unnoticed.
  const listing = shallowRef(nothing)
  const shownKey = ref('')
  const loading = ref(false)
  const uploading = ref(false)
  const actionError = ref<string | null>(null)
  const loads = createRequestSequencer()

  const org = computed(() => toValue(orgId))
  // The 'org' scope drops its id, so a leftover `scopeId` neither alters the cache key nor reaches
  // a request. Elsewhere a missing id becomes null, which `load` refuses.
  const place = computed(() => {
    const type = toValue(scope)
    return { scope: type, scopeId: type === 'org' ? null : (toValue(scopeId) ?? null) }
  })
  const key = computed(() =>
    orgFilesCacheKey(org.value, place.value.scope, place.value.scopeId, extraReadScopes),
  )
  // False while the listing of another place is still on display, as between a change of `orgId`
  // and the end of the next load.
  const isCurrent = computed(() => !!org.value && shownKey.value === key.value)

  const paths = computed(() => folderPaths(listing.value.folders))
  const files = computed(() => fileRows(listing.value.files, paths.value))

  function show(next: OrgListing, nextKey: string): void {
    listing.value = next
    shownKey.value = nextKey
  }

  async function load(): Promise<void> {
    const { scope: type, scopeId: id } = place.value
    // Without an organization, or without the id that a scope other than 'org' needs, no request
    // goes out and the shown listing stays.
    if (!org.value || !type || (type !== 'org' && !id)) return
    const request = loads.next()
    const wanted = key.value
    const cached = orgFilesCache.get(wanted)
    // Only a place without a cached listing counts as loading; otherwise the fetch goes on behind
    // the cached rows.
    if (!cached) loading.value = true
    else if (shownKey.value !== wanted) show(cached, wanted)
    try {
      const next = await fetchListing(org.value)
      // Two checks, because a newer load may be for the same key, and the key may have changed
      // without a newer load.
      if (!loads.isCurrent(request) || key.value !== wanted) return
      if (next) {
        show(next, wanted)
        orgFilesCache.set(wanted, next)
        if (actionError.value === notLoaded) actionError.value = null
      } else if (shownKey.value !== wanted) {
        // The rows of the place before must not stand under the new one. When a listing of the
        // wanted place is already shown, a failed reload keeps it and says nothing.
        show(nothing, wanted)
        actionError.value = notLoaded
      }
    } finally {
      // The flag belongs to the newest load; one that was overtaken must not switch it off.
      if (loads.isCurrent(request)) loading.value = false
    }
  }
  // The key is empty until a first listing is shown, so a renewed session starts no load before
  // that.
  onSessionRenewed(() => shownKey.value && load())

  /** Null when any part of it is missing. */
  async function fetchListing(id: string): Promise<OrgListing | null> {
    // The extra scopes are asked with the same id as the main one, which is null for 'org'.
    const { scopeId: of } = place.value
    // Two requests for each scope, all at once: one extra scope makes four.
    const answers = await Promise.all(
      [place.value.scope, ...extraReadScopes].map(type =>
        Promise.all([
          FilesApi.list(id, { scope: type, scopeId: of, recursive: true }),
          FilesApi.listFolders(id, { scope: type, scopeId: of }),
        ]),
      ),
    )
    // One missing answer discards the rest, or a partial listing would be shown and cached as if
    // it were complete.
    if (!answers.every(([listed, folders]) => listed.data && folders.data)) return null
    return {
      files: answers.flatMap(([listed]) => listed.data?.files ?? []),
      folders: answers.flatMap(([, folders]) => folders.data?.folders ?? []),
    }
  }

  // The last load that `refresh` started, stored with its failure caught, since a rejected promise
  // here would keep every later refresh from running.
  let running: Promise<void> = Promise.resolve()
  // The refresh that has not begun yet. Calls made until it begins get this same promise.
  let waiting: Promise<void> | null = null

  /** Lists anew after a change. Changes that end while a listing is on its way share the one after it. */
  function refresh(): Promise<void> {
    // If three changes end while a load is under way, they share one further load: two in all
    // instead of four.
    waiting ??= running.then(() => {
      // Cleared before the load starts, because its answer may lack a change that ends from here
      // on, and that change needs a refresh of its own.
      waiting = null
      if (org.value) invalidateOrgFiles(org.value)
      running = load().catch(() => undefined)
      // Returning the load makes the waiting promise settle only when the load has ended, which is
      // what callers of `refresh` wait for.
      return running
    })
    return waiting
  }

  /** Carries out a change, reports its failure, and lists anew whatever came of it. Answers whether it went well. */
  async function change(request: (id: string) => Promise<ApiResponse<unknown>>): Promise<boolean> {
    if (!org.value) return false
    actionError.value = null
    // A thrown failure is given the shape of an answered one, so both are reported in the same
    // branch.
    const { error } = await request(org.value).catch((failure: unknown) => ({ error: failure }))
    if (error) {
      actionError.value = orgFilesErrorText(error)
      listing.value = { ...listing.value } // browsers forget the folders that they expected
    }
    // Needed after a failure too: an upload of several files may have stored some of them before
    // it failed.
    await refresh()
    return !error
  }

  /** Undefined when the path names no folder, or can't be told from another's. */
  function folderIdAt(path: string): string | undefined {
    // An unknown path also gives undefined, but without a message; only an ambiguous one sets
    // `actionError`.
    if (!paths.value.ambiguous.has(path)) return paths.value.idByPath.get(path)
    actionError.value = `More than one folder is called “${path}”, so nothing was changed.`
    return undefined
  }

  async function changeFolder(
    path: string[],
    request: (id: string, folderId: string) => Promise<ApiResponse<unknown>>,
  ): Promise<void> {
    const folderId = folderIdAt(pathText(path))
    if (folderId) await change(id => request(id, folderId))
  }

  return {
    orgFiles: computed(() => listing.value.files),
    orgFolders: computed(() => listing.value.folders),
    files,
    folders: computed(() => topFolderRows(listing.value.folders, files.value)),
    realFolderPaths: computed(() => [...paths.value.pathById.values()]),
    folderMetaByPath: computed(() => folderMeta(listing.value.folders, paths.value)),
    folderIdByPath: computed(() => paths.value.idByPath),
    loading,
    isCurrent,
    uploading,
    actionError,
    load,

    /** Answers once the new file is listed. */
    async engineUploadHandler(
      file: File,
      folderPath: string | null,
      onProgress?: (percent: number) => void,
    ): Promise<UploadResult> {
      const id = org.value
      if (!id) return { success: false, error: 'No organization selected', retryable: false }
      const person = signedInPerson()
      // Taken before the wait for a turn, so the file goes to the place that was chosen with it,
      // even if another one is shown by then.
      const target = { ...place.value, folderPath: folderPath || undefined }
      // Nobody else sends the files that wait for their turn.
      const result = await inTurn(async () =>
        signedInPerson() === person ? uploadOrgFile(id, file, target, onProgress) : signedOut,
      )
      // A failure is told in the result alone; `actionError` stays as it was.
      if (result.success) await refresh()
      return result
    },

    async handleUpload(sent: File[], folderPath: string | null): Promise<void> {
      // Stays true until the refresh after the upload has ended as well, since `change` waits for
      // it.
      uploading.value = true
      // One change for the whole batch, so it is listed once. The files go one after another and
      // stop at the first failure: if the second of three fails, the first stays uploaded and the
      // third isn't sent.
      await change(async id => {
        const target = { ...place.value, folderPath: folderPath || undefined }
        for (const file of sent) {
          const answer = await FilesApi.upload(id, file, target)
          if (answer.error) return answer
        }
        // The answer for a batch without failure, an empty one included; `change` reads nothing
        // but `error` from it.
        return { data: null, status: 200, error: null }
      }).finally(() => (uploading.value = false))
    },

    handleDelete: (file: FileManagerFile) => change(id => FilesApi.delete(id, file.id)),

    async handleBulkDelete(fileIds: string[]): Promise<void> {
      if (fileIds.length > 0) await change(id => FilesApi.bulkDelete(id, { fileIds }))
    },

    async handleCreateFolder(parentPath: string[], name: string): Promise<void> {
      const parentFolderId = paths.value.idByPath.get(pathText(parentPath)) ?? null
      await change(id => FilesApi.createFolder(id, { ...place.value, parentFolderId, name }))
    },

    handleDeleteFolder: (path: string[]) => changeFolder(path, FilesApi.deleteFolder),

    handleRename: (file: FileManagerFile, name: string) => change(id => FilesApi.rename(id, file.id, name)),

    handleRenameFolder: (path: string[], name: string) =>
      changeFolder(path, (id, folderId) => FilesApi.renameFolder(id, folderId, name)),

    async handleMove(fileIds: string[], folderPath: string | null): Promise<void> {
      // Null means no folder and is sent on as it is; undefined means that the path gave no id,
      // and ends the move.
      const folderId = folderPath ? folderIdAt(folderPath) : null
      if (folderId === undefined || fileIds.length === 0) return
      await change(id => FilesApi.bulkMove(id, { fileIds, folderId }))
    },

    async handleMoveFolder(path: string[], parentPath: string[]): Promise<void> {
      // Both paths are turned into ids before anything is sent, so a parent that can't be found
      // leaves the folder where it is.
      const parentId = parentPath.length > 0 ? folderIdAt(pathText(parentPath)) : null
      if (parentId === undefined) return
      await changeFolder(path, (id, folderId) => FilesApi.moveFolder(id, folderId, parentId))
    },

    handleSetNote: (fileId: string, note: string | null) => change(id => FilesApi.setNote(id, fileId, note)),
  }
}

export type OrgFiles = ReturnType<typeof useOrgFiles>

/** A sentence for people from whatever a request failed with. */
export function orgFilesErrorText(failure: unknown): string {
  const text = uploadErrorText(failure)
  // Where scrubbing gives null or undefined, the text goes out as `uploadErrorText` worded it.
  return scrubErrorMessage(text) ?? text
}
