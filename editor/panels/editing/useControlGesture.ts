import { onScopeDispose } from 'vue'
import { useGestures } from './gestures'

/** Long enough for the second click of a double click. */
const SECOND_CLICK_MS = 350

interface Listeners {
  start?(): void
  end?(): void
}

/** The gesture of one control. It may be begun and ended any number of times, and never stays open. */
export function useControlGesture(view: () => Window, listeners: Listeners = {}) {
  const gestures = useGestures()
  let isOpen = false
  let stopWaiting: (() => void) | undefined

  function begin(): void {
    stopWaiting?.()
    if (isOpen) return
    isOpen = true
    gestures.begin()
    listeners.start?.()
  }

  function end(): void {
    stopWaiting?.()
    if (!isOpen) return
    isOpen = false
    listeners.end?.()
    gestures.end()
  }

  /** Ends with the next input of the user that does not go to `own`. */
  function endLater(own?: Element, afterMs?: number): void {
    stopWaiting?.()
    const place = view()
    const timer = afterMs === undefined ? undefined : place.setTimeout(end, afterMs)
    const onInput = (event: Event) => {
      if (event.type === 'keydown' || !own?.contains(event.target as Node)) end()
    }
    place.addEventListener('pointerdown', onInput, true)
    place.addEventListener('keydown', onInput, true)
    stopWaiting = () => {
      stopWaiting = undefined
      place.clearTimeout(timer)
      place.removeEventListener('pointerdown', onInput, true)
      place.removeEventListener('keydown', onInput, true)
    }
  }

  onScopeDispose(end)

  return {
    begin,
    end,
    /** After a click: a second one belongs to the same gesture, anything else ends it. */
    endUnlessClickedAgain: (own: Element) => endLater(own, SECOND_CLICK_MS),
    /** For the system's colour picker, which does not always say that it was closed. */
    endAtNextInput: () => endLater(),
    once(work: () => void): void {
      begin()
      try {
        work()
      } finally {
        end()
      }
    },
  }
}
