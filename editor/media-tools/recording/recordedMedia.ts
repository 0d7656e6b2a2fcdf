import type { KeptTake, TakeKind } from '../../../bridge/recording'
import { currentEditorShell } from '../../services/editorShell'
import { playableUrl } from '../../services/mediaAddress'
import type { SettleTake } from '../../services/project/unfinishedTakes'

/** Where a take's bytes are: on this device's disk, or in the page where the host has no disk to offer. */
export type TakeBytes = { kept: KeptTake } | { blob: Blob }

/** A finished take of the recorder. */
export interface RecordedMedia {
  bytes: TakeBytes
  /** What plays it. A page-local address belongs to whoever receives the take. */
  objectUrl: string
  mimeType: string
  durationMs: number
  kind: TakeKind
  filename: string
  hasAudio: boolean
  /** What ended it, when nobody did, and what it lacks, in sentences for people; else empty. */
  flaw: string
  settle: SettleTake
}

/** The whole take, for those who have to send it. */
export async function blobOf(bytes: TakeBytes): Promise<Blob> {
  if ('blob' in bytes) return bytes.blob
  const answer = await fetch(playableUrl(bytes.kept.file.url))
  if (!answer.ok) throw new Error('The recording could not be read from this device.')
  return answer.blob()
}

/** For a take that nobody wants, or that others have by now. */
export async function dropTake({ bytes, objectUrl, settle }: RecordedMedia): Promise<void> {
  settle('unwanted')
  if ('kept' in bytes) await currentEditorShell()?.releaseStash?.(bytes.kept.relPath)
  else URL.revokeObjectURL(objectUrl)
}
