import { inTime } from './inTime'

/**
 * Whether a video that begins to load can show its pictures. Null when that takes too long to find out, as it does on a
 * busy computer: only its own error proves that it can't.
 */
export function canBePlayed(video: HTMLVideoElement, limitMs: number): Promise<boolean | null> {
  const found = new Promise<boolean>(resolve => {
    // Of some films it knows only the sound.
    video.addEventListener('loadeddata', () => resolve(video.videoWidth > 0), { once: true })
    video.addEventListener('error', () => resolve(false), { once: true })
  })
  return inTime(found, limitMs)
}
