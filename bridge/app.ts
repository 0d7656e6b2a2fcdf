import type { Ask, Subscribe } from './call'

export interface AppInfo {
  version: string
  /** "darwin", "win32" or "linux". */
  platform: string
  packaged: boolean
  /** The environment file that was read at start, if any. */
  envFile: string | null
}

export interface SystemResources {
  totalMemBytes: number
  freeMemBytes: number
  cpuCount: number
}

/** Bytes on the volume that holds the user-data folder. */
export interface DiskSpace {
  free: number
  total: number
}

/** One changed key of the store; an empty value means the key was deleted. */
interface StoreChange {
  key: string
  value: string
}

export interface AppCalls {
  'tovu:api-base': () => string
  'tovu:app-info': () => AppInfo
  'tovu:system-resources': () => SystemResources | null
  'tovu:disk-space': () => DiskSpace | null
  'tovu:store-read': () => Record<string, string>
  'tovu:store-write': (key: string, value: string) => void
  'tovu:display-signature': () => string
}

export interface AppPushes {
  'tovu:displays-changed': string
  'tovu:store-changed': StoreChange
}

export interface AppMethods {
  /** The cloud API's base address, without a trailing slash. */
  apiBase: Ask<AppCalls['tovu:api-base']>
  appInfo: Ask<AppCalls['tovu:app-info']>
  systemResources: Ask<AppCalls['tovu:system-resources']>
  diskSpace: Ask<AppCalls['tovu:disk-space']>
  /** The whole key-value store. */
  storeRead: Ask<AppCalls['tovu:store-read']>
  /** An empty value deletes the key. */
  storeWrite: Ask<AppCalls['tovu:store-write']>
  /** Hears what other windows and the shell write, so that a snapshot of the store stays true. */
  onStoreChanged: Subscribe<StoreChange>
  /** Names the arrangement of monitors; "unknown" when it could not be learned. */
  displaySignature(): string
}
