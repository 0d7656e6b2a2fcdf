import { canBePlayed } from '../services/canBePlayed'
import { seekVideoTo } from '../services/seekVideoTo'

/** Hands a video to `read` while it shows the frame at a time; null when the video can't be read. */
export async function readVideoFrame<Result>(
  url: string,
  atMs: number,
  { loadMs, seekMs }: { loadMs: number; seekMs: number },
  read: (video: HTMLVideoElement) => Result | Promise<Result>,
): Promise<Result | null> {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto', src: url })
  try {
    if (!(await canBePlayed(video, loadMs))) return null
    await seekVideoTo(video, atMs / 1000, seekMs)
    return video.error ? null : await read(video)
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}
