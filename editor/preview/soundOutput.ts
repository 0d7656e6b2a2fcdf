import { clamp } from '../model/numbers'
import type { AudioEq } from '../model/types'
import { playableUrl } from '../services/mediaAddress'

/**
 * How the preview commands its media elements. Every call is repeated on each frame, so an implementation may
 * drop one while it is busy with another.
 */
export interface SoundOutput {
  setElementSource(element: HTMLMediaElement, url: string): void
  seekElement(element: HTMLMediaElement, seconds: number): void
  playElement(element: HTMLMediaElement): void
  pauseElement(element: HTMLMediaElement): void
  /** 1 is the level of the recording. */
  setElementVolume(element: HTMLMediaElement, level: number): void
  applyElementEq(element: HTMLMediaElement, eq: AudioEq | null): void
  /** What the overall gain of an equaliser adds to the level. */
  eqGainFactor(eq: AudioEq | null): number
  /** Whether the element plays through the page's own output, which it never leaves. */
  isRouted(element: HTMLMediaElement): boolean
  /** False where the element would play the source without a sound. */
  suits(element: HTMLMediaElement, url: string): boolean
  /** The element is about to be discarded. */
  unrouteElement(element: HTMLMediaElement): void
  setPreviewMuted(muted: boolean): void
  /** Media elements made before a rebuild can't be heard any more. Answers how to unsubscribe. */
  onAudioEngineRebuilt(listener: () => void): () => void
}

export const isLocalMedia = (url: string) => url.startsWith('tovu-local:')

/** Plays elements as they are, up to their own full volume. */
export const plainSound: SoundOutput = {
  setElementSource(element, url) {
    // With this mode captures may read the pictures; our host of local media allows it.
    element.crossOrigin = isLocalMedia(url) ? 'anonymous' : null
    element.src = playableUrl(url)
  },
  seekElement(element, seconds) {
    element.currentTime = Math.max(0, seconds)
  },
  playElement(element) {
    element.play().catch(() => {}) // refused or overtaken by a pause: the next frame asks again
  },
  pauseElement: element => element.pause(),
  setElementVolume(element, level) {
    const volume = clamp(level, 0, 1)
    if (Math.abs(element.volume - volume) > 0.001) element.volume = volume
  },
  applyElementEq: () => {},
  eqGainFactor: () => 1,
  isRouted: () => false,
  suits: () => true,
  unrouteElement: () => {},
  setPreviewMuted: () => {},
  onAudioEngineRebuilt: () => () => {},
}
