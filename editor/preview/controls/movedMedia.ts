/**
 * Moves part of the page into another window or back. A browser starts moved media from the beginning, so each
 * element is sent back to where it was.
 */
export function moveWithMedia(root: ParentNode, move: () => void): void {
  const media = [...root.querySelectorAll<HTMLMediaElement>('video, audio')].map(element => ({
    element,
    seconds: element.currentTime,
    paused: element.paused,
  }))
  move()
  for (const { element, seconds, paused } of media) {
    element.currentTime = seconds
    if (!paused && element.paused) element.play().catch(() => {})
  }
}
