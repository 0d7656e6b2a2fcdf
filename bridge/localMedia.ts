import type { Ask } from './call'

/** A file on this device that the page may use without knowing where it lies. */
export interface LocalMediaFile {
  /** The grant id. */
  id: string
  name: string
  sizeBytes: number
  mimeType: string
  /** `tovu-local://<id>`: the file's identity, not an address to load. */
  url: string
  /** It ends before its content does, as a download that broke off. */
  isBrokenOff?: true
}

/** `File` objects left with the bridge; the shell learns their paths from the browser. */
interface ParkedFiles {
  parked: string
}

export interface LocalMediaCalls {
  'tovu:pick-local-media': () => LocalMediaFile[]
  'tovu:forget-local-media': (person?: string) => void
  'tovu:give-back-local-media': (person: string, earlierName?: string) => void
  'tovu:regrant-local-media': (paths: string[]) => (LocalMediaFile | null)[]
  'tovu:grant-dropped-media': (files: string[] | ParkedFiles) => (LocalMediaFile | null)[]
}

export interface LocalMediaMethods {
  /** The "Add media" dialog; empty when cancelled. */
  pickLocalMedia: Ask<LocalMediaCalls['tovu:pick-local-media']>
  /** Revokes every grant, at sign-out. Those of a named person can be given back to them. Films stay their own. */
  forgetLocalMedia: Ask<LocalMediaCalls['tovu:forget-local-media']>
  /**
   * Tells who is signed in. Their projects find the media on this device as before, and whatever they have rendered is
   * theirs alone. `earlierName` is what earlier versions called them.
   */
  giveBackLocalMedia: Ask<LocalMediaCalls['tovu:give-back-local-media']>
  /** One answer for each of the first 500 paths. */
  regrantLocalMedia: Ask<LocalMediaCalls['tovu:regrant-local-media']>
  /** One answer for each of the first 200 paths. */
  grantLocalPaths(paths: string[]): Promise<(LocalMediaFile | null)[]>
  /** As `grantLocalPaths`, for files dropped on the page. */
  grantDroppedMedia(files: File[]): Promise<(LocalMediaFile | null)[]>
}
