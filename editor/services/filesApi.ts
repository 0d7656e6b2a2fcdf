/*
 * Gives the workspace's files, folders, shares, recycle bin and storage views as one object of
 * request methods. Most methods build a path from the ids, add a query or a body and hand it to
 * `ApiHandler`; the storage views also unwrap their answer, and an upload with progress goes
 * through `postForm` instead. A large upload is a sequence: initiate returns a key and an upload
 * id, and status, complete and abort need both. The module keeps no state, so the caller holds
 * these between calls.
 */
import { ApiHandler } from './apiHandler'
import { apiPath } from './apiPath'
import { errorIn, failed, isSuccess, type ApiResponse } from './apiResponse'
import { postForm, type UploadTask } from './postForm'
import { apiUrl, readyAuthHeaders } from './requestHeaders'

/** The kinds of record that a workspace file can belong to. The editor's own files are of the workspace. */
export const OrgScopeType = {
  PROJECT: 'project',
  TASK: 'task',
  CLIENT: 'client',
  COMPANY: 'company',
  DEAL: 'deal',
  INVOICE: 'invoice',
  BILL: 'bill',
  CHAT: 'chat',
  USER: 'user',
  ORG: 'org',
} as const
/**
 * The union of the values above, under the same name as the object: `OrgScopeType.ORG` and the
 * plain string 'org' both fit. The pairs below work the same way, so a new value added to an
 * object widens its type too.
 */
export type OrgScopeType = (typeof OrgScopeType)[keyof typeof OrgScopeType]

export const OrgFileCategory = {
  ATTACHMENT: 'attachment',
  SCREENSHOT: 'screenshot',
  EVIDENCE: 'evidence',
  AVATAR: 'avatar',
  VIRTUAL_BG: 'virtual-bg',
  VOICE: 'voice',
  CHAT_ATTACHMENT: 'chat-attachment',
  TDOC: 'tdoc',
  PROPOSAL: 'proposal',
  AGREEMENT: 'agreement',
  DOCUMENT: 'document',
  MIGRATED: 'migrated',
} as const
export type OrgFileCategory = (typeof OrgFileCategory)[keyof typeof OrgFileCategory]

export const ShareGranteeType = { USER: 'user', DIVISION: 'division', GROUP: 'group', ORG: 'org' } as const
export type ShareGranteeType = (typeof ShareGranteeType)[keyof typeof ShareGranteeType]

export const SharePermission = { VIEW: 'view', EDIT: 'edit', ADMIN: 'admin' } as const
export type SharePermission = (typeof SharePermission)[keyof typeof SharePermission]

export interface OrgFile {
  id: string
  displayName: string
  mimeType: string
  /** In bytes. */
  fileSize: number
  /** A path on the API's origin that streams the bytes to a signed-in session. */
  streamPath?: string
  /** As `streamPath`, of a small picture of the file. */
  thumbnailPath?: string | null
  readonly?: boolean
  folderId?: string | null
  scope?: string
  scopeId?: string | null
  category?: string | null
  note?: string | null
  linkedRecordType?: string | null
  linkedRecordLabel?: string | null
  createdAt?: string
  updatedAt?: string
}

export interface OrgFolder {
  id: string
  name: string
  parentFolderId?: string | null
  /** "video_project" for the bundle of a video project. */
  kind?: string | null
  projectFileId?: string | null
  bundleSizeBytes?: number | null
  createdAt?: string
  updatedAt?: string
}

/** Where an uploaded file is filed. */
export interface UploadOptions {
  scope: OrgScopeType
  scopeId?: string | null
  folderId?: string | null
  /** Folder names joined by slashes, in place of a folder id; missing folders are made. */
  folderPath?: string | null
  category?: OrgFileCategory | null
  displayName?: string | null
}

/**
 * The type has to be named here because a large upload starts with a plain body; in a form, the
 * blob brings its own type along.
 */
interface LargeUploadPlace extends UploadOptions {
  mimeType: string
}

/**
 * Initiate lists these for a new upload, and status lists them again for what is missing.
 */
export interface UploadPart {
  partNumber: number
  /** Signed by the storage; good for two hours. */
  url: string
}

/**
 * Complete takes a list of these. Status returns the same shape in `uploaded`, so parts sent
 * before an interruption can go into that list as well.
 */
export interface UploadedPart {
  partNumber: number
  etag: string
}

interface LargeUpload {
  key: string
  uploadId: string
  partSize: number
  parts: UploadPart[]
}

/**
 * Unlike the answer to initiate, this holds no key or upload id: the caller already had to send
 * them to ask.
 */
interface LargeUploadStatus {
  alive: boolean
  partSize: number
  /** The parts still missing. */
  parts: UploadPart[]
  uploaded: UploadedPart[]
}

/**
 * `scope` is a plain string in the queries, so the compiler doesn't hold it to `OrgScopeType` as
 * it does for uploads.
 */
interface FileQuery {
  scope?: string
  scopeId?: string | null
  /** Null is the scope's root. */
  folderId?: string | null
  recursive?: boolean
}

/**
 * Serves twice: as the query of `listFolders`, where null entries are dropped, and as part of the
 * body of `createFolder`, where they are handed on as they are.
 */
interface FolderQuery {
  scope?: string
  scopeId?: string | null
  parentFolderId?: string | null
}

interface StorageSearch {
  scopeType?: string
  category?: string
  mimeClass?: string
  limit?: number
}

/**
 * Failures made in this module come as a response with an `error`, and `data` can be null, so
 * callers have to look before they use it.
 */
type Answer<T> = Promise<ApiResponse<T>>
type QueryValue = string | number | boolean | null | undefined

/** "?a=1&b=2", or nothing when no entry has a value. */
export function buildQueryString(query: object): string {
  // Only null and undefined are dropped; false, 0 and an empty string are sent. { scope: 'org',
  // folderId: null, recursive: false } gives "?scope=org&recursive=false".
  const pairs = Object.entries(query as Record<string, QueryValue>)
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([key, value]) => `${encodeURIComponent(key)}=${encodeURIComponent(String(value))}`)
  // The question mark belongs to the result, so callers append it to a path directly and an empty
  // query leaves the path bare.
  return pairs.length ? `?${pairs.join('&')}` : ''
}

/**
 * Absent values must be left out, not appended: a form turns everything but blobs into text, and
 * null would arrive as the word "null".
 */
export function buildUploadForm(file: Blob, options: UploadOptions): FormData {
  const form = new FormData()
  form.append('file', file)
  form.append('scope', options.scope)
  // An empty `scopeId` is still sent, while the fields below are dropped when empty.
  if (options.scopeId !== undefined && options.scopeId !== null) form.append('scopeId', options.scopeId)
  // A new optional field of `UploadOptions` reaches the server only once it is named in this list.
  for (const field of ['folderId', 'folderPath', 'category', 'displayName'] as const) {
    const value = options[field]
    if (value) form.append(field, value)
  }
  return form
}

/**
 * The ids go in through the `apiPath` tag. What the methods append to these three paths is fixed
 * text or an encoded query, and an id added later should go through the tag as well.
 */
const root = (org: string) => apiPath`/organizations/${org}`
const filePath = (org: string, fileId: string) => apiPath`/organizations/${org}/files/${fileId}`
const folderPath = (org: string, folderId: string) => apiPath`/organizations/${org}/folders/${folderId}`

/** Photos that pages can't show, as JPEG. */
export const jpegPath = (org: string, fileId: string) => `${filePath(org, fileId)}/jpeg`

/**
 * Turns the raw answer of a form upload into the response shape that the other methods give. The
 * status comes first, so a refusal keeps the server's own message where the body has one. A
 * success whose body is not an object, such as an empty one, counts as a failure too.
 */
function uploadAnswer(status: number, body: unknown): ApiResponse<{ file: OrgFile }> {
  if (!isSuccess(status)) return failed(errorIn(body) ?? 'Upload failed', status)
  if (typeof body !== 'object' || body === null) return failed('Invalid response', status)
  return { data: body as { file: OrgFile }, status, error: null }
}

/** The storage views wrap their answer in `data`; a body without one says nothing. */
async function dataOf<T>(request: Answer<{ data?: T }>): Answer<T> {
  // Status and error pass through untouched; only `data` is replaced. An answer whose data is {
  // data: [1] } comes out with [1], and a failed one with null.
  const answer = await request
  return { ...answer, data: answer.data?.data ?? null }
}

/** The workspace's cloud files, one method per endpoint; the workspace id comes first. */
export const FilesApi = {
  // Uploads

  upload: (org: string, file: Blob, options: UploadOptions): Answer<{ file: OrgFile }> =>
    ApiHandler.uploadFile(`${root(org)}/files`, buildUploadForm(file, options)),

  /** Never rejects. Without `onProgress` it is a plain upload that can't be aborted. */
  uploadWithProgress(
    org: string,
    file: Blob,
    options: UploadOptions,
    onProgress?: (percent: number) => void,
  ): UploadTask<{ file: OrgFile }> {
    // On this path `onProgress` is never called, even if one was given. The empty `abort` lets
    // callers use the task the same way in both cases.
    if (!onProgress || typeof XMLHttpRequest === 'undefined') {
      return { promise: FilesApi.upload(org, file, options), abort: () => undefined }
    }
    const url = apiUrl(`${root(org)}/files`)
    // The headers are needed at once, because this method returns the task itself and not a
    // promise of it. They are spread last, so one of them would replace an `Accept` of the same
    // spelling.
    const headers = { Accept: 'application/json', ...readyAuthHeaders(url) }
    return postForm(url, headers, buildUploadForm(file, options), onProgress, {
      answered: uploadAnswer,
      transport: 'Network error',
    })
  },

  // `sizeBytes` is the size of the whole file, not of a part. The answer gives the size to cut the
  // parts to and an address for each part it lists.
  initiateLargeUpload: (org: string, body: LargeUploadPlace & { sizeBytes: number }): Answer<LargeUpload> =>
    ApiHandler.post(`${root(org)}/files/large-upload/initiate`, body),

  statusLargeUpload: (
    org: string,
    body: { key: string; uploadId: string; sizeBytes: number },
  ): Answer<LargeUploadStatus> => ApiHandler.post(`${root(org)}/files/large-upload/status`, body),

  // The place and the type are sent again here, along with the tags of the parts.
  completeLargeUpload: (
    org: string,
    body: LargeUploadPlace & { key: string; uploadId: string; parts: UploadedPart[] },
  ): Answer<{ file: OrgFile }> => ApiHandler.post(`${root(org)}/files/large-upload/complete`, body),

  abortLargeUpload: (org: string, body: { key: string; uploadId: string }): Answer<unknown> =>
    ApiHandler.post(`${root(org)}/files/large-upload/abort`, body),

  // Files

  list: (org: string, query: FileQuery): Answer<{ files: OrgFile[] }> =>
    ApiHandler.get(`${root(org)}/files${buildQueryString(query)}`),

  get: (org: string, fileId: string): Answer<{ file: OrgFile; downloadUrl?: string }> =>
    ApiHandler.get(filePath(org, fileId)),

  // The three methods below each send a single field through this one, so that the others aren't
  // mentioned in the request.
  update: (
    org: string,
    fileId: string,
    body: { displayName?: string; folderId?: string | null; note?: string | null },
  ): Answer<unknown> => ApiHandler.patch(filePath(org, fileId), body),

  rename: (org: string, fileId: string, displayName: string) => FilesApi.update(org, fileId, { displayName }),
  // Null is a real value here, and the key stays in the body; leaving it out would not ask for a
  // move.
  move: (org: string, fileId: string, folderId: string | null) => FilesApi.update(org, fileId, { folderId }),
  setNote: (org: string, fileId: string, note: string | null) => FilesApi.update(org, fileId, { note }),

  /** The file goes to the recycle bin. */
  delete: (org: string, fileId: string): Answer<null> => ApiHandler.delete(filePath(org, fileId)),

  // One request for many files: the ids travel in the body instead of the path.
  bulkMove: (org: string, body: { fileIds: string[]; folderId: string | null }): Answer<unknown> =>
    ApiHandler.post(`${root(org)}/files/bulk-move`, body),

  bulkDelete: (org: string, body: { fileIds: string[] }): Answer<unknown> =>
    ApiHandler.post(`${root(org)}/files/bulk-delete`, body),

  // Folders

  listFolders: (org: string, query: FolderQuery): Answer<{ folders: OrgFolder[] }> =>
    ApiHandler.get(`${root(org)}/folders${buildQueryString(query)}`),

  createFolder: (org: string, body: FolderQuery & { name: string }): Answer<{ folder: OrgFolder }> =>
    ApiHandler.post(`${root(org)}/folders`, body),

  // Takes a new name or a new parent; `renameFolder` and `moveFolder` each send one of the two
  // forms.
  updateFolder: (
    org: string,
    folderId: string,
    body: { name: string } | { parentFolderId: string | null },
  ): Answer<unknown> => ApiHandler.patch(folderPath(org, folderId), body),

  renameFolder: (org: string, folderId: string, name: string) =>
    FilesApi.updateFolder(org, folderId, { name }),

  moveFolder: (org: string, folderId: string, parentFolderId: string | null) =>
    FilesApi.updateFolder(org, folderId, { parentFolderId }),

  deleteFolder: (org: string, folderId: string): Answer<unknown> =>
    ApiHandler.delete(folderPath(org, folderId)),

  // Sharing

  createFileShare: (org: string, fileId: string, body: object): Answer<unknown> =>
    ApiHandler.post(`${filePath(org, fileId)}/shares`, body),
  // The body is typed only as an object, so its fields are the caller's duty.
  createFolderShare: (org: string, folderId: string, body: object): Answer<unknown> =>
    ApiHandler.post(`${folderPath(org, folderId)}/shares`, body),
  listFileShares: (org: string, fileId: string): Answer<unknown> =>
    ApiHandler.get(`${filePath(org, fileId)}/shares`),
  listFolderShares: (org: string, folderId: string): Answer<unknown> =>
    ApiHandler.get(`${folderPath(org, folderId)}/shares`),
  // A share is addressed by its own id, so this serves shares of files and of folders alike.
  revokeShare: (org: string, shareId: string): Answer<unknown> =>
    ApiHandler.delete(apiPath`/organizations/${org}/file-shares/${shareId}`),
  listSharedWithMe: (org: string): Answer<unknown> => ApiHandler.get(`${root(org)}/files/shared-with-me`),
  getOrganizationView: (org: string): Answer<unknown> =>
    ApiHandler.get(`${root(org)}/files/organization-view`),

  // Recycle bin

  listRecycleBin: (org: string, scope?: string, scopeId?: string): Answer<{ files: OrgFile[] }> =>
    ApiHandler.get(`${root(org)}/files/recycle-bin${scope ? buildQueryString({ scope, scopeId }) : ''}`),

  restoreFile: (org: string, fileId: string): Answer<unknown> =>
    ApiHandler.post(`${filePath(org, fileId)}/restore`),
  restoreFolder: (org: string, folderId: string): Answer<unknown> =>
    ApiHandler.post(`${folderPath(org, folderId)}/restore`),
  // Differs from `delete` only in the end of its path, but there is no bin behind it.
  permanentDeleteFile: (org: string, fileId: string): Answer<unknown> =>
    ApiHandler.delete(`${filePath(org, fileId)}/permanent`),
  permanentDeleteFolder: (org: string, folderId: string): Answer<unknown> =>
    ApiHandler.delete(`${folderPath(org, folderId)}/permanent`),

  /** Deletes everything in the bin for good, which makes room in a full workspace at once. */
  emptyRecycleBin: (org: string): Answer<unknown> => ApiHandler.post(`${root(org)}/files/recycle-bin/empty`),

  // Storage views

  getTree: (org: string, path: string): Answer<unknown> =>
    dataOf(ApiHandler.get(`${root(org)}/storage/tree${buildQueryString({ path })}`)),

  // The default stands in only for an omitted limit; an explicit 0 is sent.
  getRecents: (org: string, limit = 30): Answer<unknown> =>
    dataOf(ApiHandler.get(`${root(org)}/storage/recents${buildQueryString({ limit })}`)),

  // Builds its query with `URLSearchParams`, which writes a space as a plus sign: "a b" becomes
  // "q=a+b". The text is sent even when it is empty.
  searchStorage(org: string, q: string, options: StorageSearch = {}): Answer<unknown> {
    const parameters = new URLSearchParams({ q })
    // Only the options named here are sent, so a new field of `StorageSearch` needs an entry too.
    for (const key of ['scopeType', 'category', 'mimeClass', 'limit'] as const) {
      const value = options[key]
      // Skips an empty string and also a limit of 0, unlike `buildQueryString`.
      if (value) parameters.append(key, String(value))
    }
    return dataOf(ApiHandler.get(`${root(org)}/storage/search?${parameters}`))
  },

  getUsage: (org: string): Answer<unknown> => dataOf(ApiHandler.get(`${root(org)}/storage/usage`)),

  // Only `kind` has a known type; the other fields are unknown and must be narrowed before use.
  getPreview: (
    org: string,
    fileId: string,
  ): Answer<{ preview: { kind: string; [field: string]: unknown } }> =>
    dataOf(ApiHandler.get(`${filePath(org, fileId)}/preview`)),
}
