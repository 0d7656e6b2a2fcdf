import type { Ask } from './call'

/** What FFmpeg knows of a film or sound of this device, such as one that the page can't open. */
export interface MediaLook {
  durationMs: number
  /** Null of a sound, whatever its file is called. */
  picture: PictureLook | null
  /** JPEG pictures as data URLs, spread evenly over the film; none of a sound. */
  frames: string[]
}

export interface PictureLook {
  width: number
  height: number
  /** It has transparent parts. */
  alpha?: true
  /** The colour matrix, where it is known and not BT.709. */
  matrix?: 'bt601' | 'bt2020'
  /** How a film of high dynamic range stores its brightness. */
  hdr?: 'pq' | 'hlg'
}

export interface MediaLookCalls {
  /** For a `tovu-local://` url; null when FFmpeg can't read the file either. At most 12 frames. */
  'tovu:look-into-media': (url: string, frames: number) => MediaLook | null
  /**
   * How loud a stretch of a `tovu-local://` url is, which may last half an hour: the highest sample of each hundredth of
   * a second, 32,768 at most. The list ends with the sound; null when FFmpeg can't hear the file.
   */
  'tovu:listen-to-media': (url: string, fromMs: number, lengthMs: number) => number[] | null
}

export interface MediaLookMethods {
  lookIntoMedia: Ask<MediaLookCalls['tovu:look-into-media']>
  listenToMedia: Ask<MediaLookCalls['tovu:listen-to-media']>
}
