import type { Ask, AskWithProgress } from './call'

interface SaveFileRequest {
  suggestedName: string
  data: Uint8Array
  /** Without the dot. */
  extension?: string
}

export interface DownloadRequest {
  /** An http(s) address, or the `tovu-local://` url of a granted file. */
  url: string
  suggestedName: string
  headers?: Record<string, string>
}

export interface DownloadEvent {
  phase: 'choosing' | 'downloading' | 'done' | 'cancelled' | 'failed'
  received?: number
  /** Absent when unknown. */
  total?: number
  path?: string
  error?: string
}

export type DownloadOutcome =
  | { outcome: 'saved'; path: string; sizeBytes: number }
  | { outcome: 'cancelled' }
  | { outcome: 'failed'; error: string }

export interface RevealTarget {
  path?: string
  url?: string
}

export interface FileCalls {
  'tovu:save-file': (request: SaveFileRequest) => string | null
  'tovu:download-to-device': (request: DownloadRequest) => DownloadOutcome
  'tovu:reveal-in-folder': (target: RevealTarget) => boolean
}

export interface FilePushes {
  'tovu:download-progress': DownloadEvent
}

export interface FileMethods {
  /** Asks where, then writes; the path, or null when cancelled. */
  saveFile: Ask<FileCalls['tovu:save-file']>
  downloadToDevice: AskWithProgress<FileCalls['tovu:download-to-device'], DownloadEvent>
  revealInFolder: Ask<FileCalls['tovu:reveal-in-folder']>
}
