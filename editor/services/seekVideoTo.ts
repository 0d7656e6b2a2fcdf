const FRAME_WAIT_MS = 150

/** Resolves when the frame is there, or after a while with whatever frame is shown. */
export function seekVideoTo(video: HTMLVideoElement, seconds: number, limitMs: number): Promise<void> {
  return new Promise(resolve => {
    const timeout = setTimeout(resolve, limitMs)
    const done = () => {
      clearTimeout(timeout)
      resolve()
    }
    // The event may come just before the new frame can be drawn.
    const frame = new Promise(drawn => video.requestVideoFrameCallback(drawn))
    const seeked = () => {
      void frame.then(done)
      setTimeout(done, FRAME_WAIT_MS)
    }
    video.addEventListener('seeked', seeked, { once: true })
    video.addEventListener('error', done, { once: true })
    video.currentTime = seconds
  })
}
