const NO_SOURCE = 3 // HTMLMediaElement.NETWORK_NO_SOURCE
const HAVE_FUTURE_DATA = 3

/** Whether an element can play on, or will never play anyway. */
export function isMediaReady(media: HTMLMediaElement): boolean {
  const hasSource = Boolean(media.currentSrc) || media.hasAttribute('src')
  if (!hasSource || media.error || media.ended || media.networkState === NO_SOURCE) return true
  return media.readyState >= HAVE_FUTURE_DATA && !media.seeking
}

/** Shorter hiccups don't stop time. */
const UNREADY_BUFFER_MS = 150

/** An element that has held the clock for longer is given up until it reports ready again. */
const STALL_IGNORE_MS = 4000

/** Tells, frame by frame, whether playback has to wait for one of its media elements. */
export function createStallWatch() {
  const unreadySince = new Map<HTMLMediaElement, number>()
  const holdingSince = new Map<HTMLMediaElement, number>()
  const ignored = new WeakSet<HTMLMediaElement>()

  function forgetElement(media: HTMLMediaElement) {
    unreadySince.delete(media)
    holdingSince.delete(media)
  }

  function look(media: HTMLMediaElement, nowMs: number) {
    if (isMediaReady(media)) {
      forgetElement(media)
      ignored.delete(media)
      return
    }
    if (ignored.has(media)) return
    const unreadyMs = unreadySince.get(media)
    const holdingMs = holdingSince.get(media)
    if (holdingMs !== undefined) {
      if (nowMs - holdingMs <= STALL_IGNORE_MS) return
      forgetElement(media)
      ignored.add(media)
    } else if (unreadyMs === undefined) unreadySince.set(media, nowMs)
    else if (nowMs - unreadyMs >= UNREADY_BUFFER_MS) holdingSince.set(media, nowMs)
  }

  return {
    check(playing: readonly HTMLMediaElement[], nowMs: number): boolean {
      for (const media of playing) look(media, nowMs)
      const current = new Set(playing)
      for (const media of unreadySince.keys()) if (!current.has(media)) forgetElement(media)
      return holdingSince.size > 0
    },
    forget() {
      unreadySince.clear()
      holdingSince.clear()
    },
  }
}
