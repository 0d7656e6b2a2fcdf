import { moveWithMedia } from '../../preview/controls/movedMedia'

/** Moves a panel between windows. Its media, scroll places and keyboard focus would start anew. */
export function moveFrame(frame: HTMLElement, move: () => void): void {
  const focused = frame.querySelector<HTMLElement>(':focus-visible')
  const scrolled = [...frame.querySelectorAll('*')]
    .filter(({ scrollTop, scrollLeft }) => scrollTop || scrollLeft)
    .map(element => ({ element, left: element.scrollLeft, top: element.scrollTop }))
  moveWithMedia(frame, move)
  for (const { element, left, top } of scrolled) element.scrollTo({ left, top, behavior: 'instant' })
  focused?.focus({ preventScroll: true })
}
