import type { Ask } from './call'
import type { LocalMediaFile } from './localMedia'

export interface StashRequest {
  data: Uint8Array
  name: string
  mimeType: string
}

export type StashResult =
  | { ok: true; file: LocalMediaFile; relPath: string }
  | { ok: false; reason: 'disk-full'; freeBytes: number; neededBytes: number }
  | { ok: false; reason: 'write-failed'; message: string }

export interface StashEntry {
  /** `<folder>/<file name>`, with "/" on every platform. */
  relPath: string
  bytes: number
  mtimeMs: number
}

/** Tells later whether the copy on this device and the one in the cloud agree. */
export interface VaultSyncMark {
  /** Hash of this copy's composition. */
  localHash: string | null
  /** Hash of the composition whose save the cloud last confirmed. */
  confirmedLocalHash: string | null
  /** The cloud's own value at that confirmation. */
  serverHash: string | null
  serverUpdatedAt: string | null
  /** What the cloud called it when this device gave it the copy's name, which the cloud has not got. */
  renamedFrom?: string | null
}

export interface VaultMeta {
  projectName: string
  savedAtMs: number
  sync?: VaultSyncMark
}

export interface VaultWrite {
  key: string
  /** The saved project document, as text. */
  json: string
  projectName: string
  sync?: VaultSyncMark
}

/** A line behind the copy, for what changed since it was written. The next copy takes such lines away. */
interface VaultAdd {
  key: string
  line: string
}

export interface VaultCopy {
  json: string
  meta: VaultMeta
  /** The lines behind it. */
  added?: string
  /** The newest copy is damaged or gone; this is the one before it. */
  isRevision?: boolean
}

export interface VaultRevision {
  savedAtMs: number
  bytes: number
}

/** A project that was open when the application last ended without a clean quit. */
export interface UncleanProject {
  projectKey: string
  projectName: string
  savedAtMs: number
}

export interface DurabilityCalls {
  'tovu:stash-media': (media: StashRequest) => StashResult
  'tovu:release-stash': (relPath: string) => boolean
  'tovu:stash-list': () => StashEntry[]
  'tovu:regrant-stash': (relPaths: string[]) => (LocalMediaFile | null)[]
  'tovu:vault-write': (copy: VaultWrite) => boolean
  'tovu:vault-add': (addition: VaultAdd) => boolean
  'tovu:vault-set-aside': (copy: { key: string; json: string }) => boolean
  'tovu:vault-read': (key: string) => VaultCopy | null
  'tovu:vault-revisions': (key: string) => VaultRevision[]
  'tovu:vault-marker': (marker: { key: string; open: boolean; projectName?: string }) => void
  'tovu:vault-unclean': () => UncleanProject[]
  'tovu:vault-kept': () => UncleanProject[]
  'tovu:vault-forget': (key: string) => void
  'tovu:vault-trouble': () => string | null
}

export interface DurabilityMethods {
  /** Keeps bytes on this device's disk until their upload is confirmed. */
  stashMedia: Ask<DurabilityCalls['tovu:stash-media']>
  releaseStash: Ask<DurabilityCalls['tovu:release-stash']>
  stashList: Ask<DurabilityCalls['tovu:stash-list']>
  /**
   * Makes stashed files readable again after a sign-out revoked them, under their old ids: a stashed file's grant
   * id is always the name of its folder. One answer per path; null for a file that is gone.
   */
  regrantStash: Ask<DurabilityCalls['tovu:regrant-stash']>
  vaultWrite: Ask<DurabilityCalls['tovu:vault-write']>
  vaultAdd: Ask<DurabilityCalls['tovu:vault-add']>
  /** Puts a copy that nobody goes on with among the earlier ones; the current one stays. */
  vaultSetAside: Ask<DurabilityCalls['tovu:vault-set-aside']>
  vaultRead: Ask<DurabilityCalls['tovu:vault-read']>
  /** Newest first. */
  vaultRevisions: Ask<DurabilityCalls['tovu:vault-revisions']>
  vaultMarker: Ask<DurabilityCalls['tovu:vault-marker']>
  vaultUnclean: Ask<DurabilityCalls['tovu:vault-unclean']>
  /** All projects with a copy on this device. */
  vaultKept: Ask<DurabilityCalls['tovu:vault-kept']>
  vaultForget: Ask<DurabilityCalls['tovu:vault-forget']>
  /** Why the last copy could not be written, as the end of a sentence for people; null when it was. */
  vaultTrouble: Ask<DurabilityCalls['tovu:vault-trouble']>
}
