import type { EditorClip } from './types'

/** Marks a source that can be shown for as long as one likes, such as a still. */
export const NO_LENGTH_LIMIT = Number.MAX_SAFE_INTEGER

let idsMade = 0

/** A new id: its kind, the time, and a count shared by the whole page. */
export function makeId(prefix: string): string {
  idsMade += 1
  return `${prefix}-${Date.now().toString(36)}-${idsMade}`
}

export function isImageMime(mimeType: string | undefined): boolean {
  return mimeType?.startsWith('image/') ?? false
}

export function isVideoMime(mimeType: string | undefined): boolean {
  return mimeType?.startsWith('video/') ?? false
}

export function isAudioMime(mimeType: string | undefined): boolean {
  return mimeType?.startsWith('audio/') ?? false
}

/** The icon for a file of this type where its picture can't be shown. */
export function mediaIcon(mimeType: string | undefined): string {
  if (isAudioMime(mimeType)) return 'mdi-music-note'
  return isImageMime(mimeType) ? 'mdi-image-outline' : 'mdi-filmstrip'
}

export function clipEndMs(clip: Pick<EditorClip, 'startMs' | 'durationMs'>): number {
  return clip.startMs + clip.durationMs
}

/** Whether a clip is there at a time of the project. */
export function covers(clip: EditorClip, timeMs: number): boolean {
  return clip.startMs <= timeMs && timeMs < clipEndMs(clip)
}

/** The file that a clip's sound was recorded in, which a cleaned voice keeps. */
export function recordingOf({ voiceCleanup, orgFileId }: EditorClip): string | undefined {
  return voiceCleanup?.originalOrgFileId ?? orgFileId
}

/** The address of a granted file on the user's disk, or null for any other kind of media id. */
export function localMediaUrl(mediaId: string): string | null {
  const grantId = /^local:([^:]+)$/.exec(mediaId)?.[1]
  return grantId === undefined ? null : `tovu-local://${grantId}`
}

/** A template's place for footage that has not been filled yet. */
export function isOpenSlot(clip: EditorClip): boolean {
  return clip.sourceType === 'file' && clip.slot?.kind === 'media' && clip.orgFileId === undefined
}

/** Media of this device, music and uploads under way have ids with a mark before them. */
export const isWorkspaceFile = (mediaId: string | undefined): boolean =>
  Boolean(mediaId) && !/^(music:|local:|pending-)/.test(mediaId ?? '')
