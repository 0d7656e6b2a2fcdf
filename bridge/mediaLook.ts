import type { Ask } from './call'

/** What FFmpeg knows of a film or sound that the page can't open. */
export interface MediaLook {
  durationMs: number
  /** JPEG pictures as data URLs, spread evenly over the film; none of a sound. */
  frames: string[]
}

export interface MediaLookCalls {
  /** For a `tovu-local://` url; null when FFmpeg can't read the file either. At most 12 frames. */
  'tovu:look-into-media': (url: string, frames: number) => MediaLook | null
}

export interface MediaLookMethods {
  lookIntoMedia: Ask<MediaLookCalls['tovu:look-into-media']>
}
