import type { Ask } from './call'
import type { LocalMediaFile } from './localMedia'

/** Whether a recording is there to be seen, or only to be heard. */
export type TakeKind = 'audio' | 'video'

/** A recording on this device's disk. It lies in the media stash, where uploads find it. */
export interface KeptTake {
  file: LocalMediaFile
  /** Inside the stash: `<take id>/<file name>`. */
  relPath: string
  /** Null when FFmpeg is not there to tell. */
  durationMs: number | null
  /** Sound, where a film was wanted but no picture ever came. */
  kind: TakeKind
}

export type TakeStart =
  | { ok: true; takeId: string }
  | { ok: false; reason: 'disk-full'; freeBytes: number }
  | { ok: false; reason: 'write-failed'; message: string }

export interface RecordingCalls {
  'tovu:begin-take': (name: string) => TakeStart
  'tovu:add-to-take': (takeId: string, data: Uint8Array) => boolean
  'tovu:finish-take': (takeId: string, wanted: TakeKind) => KeptTake | null
}

/** Writes a recording to the disk while it runs, so that a crash costs only its last moment. */
export interface RecordingMethods {
  beginTake: Ask<RecordingCalls['tovu:begin-take']>
  /** Await each piece before the next. False when the disk takes no more: end the recording then. */
  addToTake: Ask<RecordingCalls['tovu:add-to-take']>
  /** Also for a take whose page died. Null when nothing was recorded. */
  finishTake: Ask<RecordingCalls['tovu:finish-take']>
}
