/** Whether the event comes in time; an error is a no. */
function happens(target: EventTarget, event: string, withinMs: number): Promise<boolean> {
  return new Promise(resolve => {
    const answer = (came: boolean) => () => {
      clearTimeout(timer)
      resolve(came)
    }
    const timer = setTimeout(answer(false), withinMs)
    target.addEventListener(event, answer(true), { once: true })
    target.addEventListener('error', answer(false), { once: true })
  })
}

/** Hands a video to `read` while it shows the frame at a time; null when the video can't be read. */
export async function readVideoFrame<Result>(
  url: string,
  atMs: number,
  { loadMs, seekMs }: { loadMs: number; seekMs: number },
  read: (video: HTMLVideoElement) => Result | Promise<Result>,
): Promise<Result | null> {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, crossOrigin: 'anonymous', preload: 'auto' })
  try {
    const loaded = happens(video, 'loadeddata', loadMs)
    video.src = url
    if (!(await loaded)) return null
    const sought = happens(video, 'seeked', seekMs)
    video.currentTime = atMs / 1000
    await sought // after a while the frame at hand has to do
    return video.error ? null : await read(video)
  } finally {
    video.removeAttribute('src')
    video.load() // lets go of the file
  }
}
