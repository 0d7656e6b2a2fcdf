/*
 * Shows a small text bubble near an element after the pointer has rested on it, or after focus
 * that the browser marks as visible. The directive keeps the current text per element, and its
 * handlers lead through one shared timer to the step that fills, opens and places the bubble.
 * Entering an element first cancels the timer and closes the bubble of that document, so one tip
 * at most is pending.
 */
import type { ObjectDirective } from 'vue'
import { keptInWindow, WINDOW_MARGIN } from '../../menus/menuPlace'
import { ownerWindowOf } from '../../model/ownerWindow'

const DELAY_MS = 500
const GAP = 6

const texts = new WeakMap<HTMLElement, string>()
const bubbles = new WeakMap<Document, HTMLElement>()
let waiting = 0
/**
 * Timer ids belong to the window that made them, so the window is kept to clear the timer there.
 */
let waitingIn: Window | undefined

function bubbleOf(page: Document): HTMLElement {
  const known = bubbles.get(page)
  if (known) return known
  const bubble = page.createElement('div')
  bubble.className = 'tvp-tip'
  bubble.popover = 'manual'
  bubble.setAttribute('role', 'tooltip')
  bubbles.set(page, bubble)
  return bubble
}

function show(element: HTMLElement): void {
  const text = texts.get(element)
  // The element may have lost its text or left the page during the delay.
  if (!text || !element.isConnected) return
  const bubble = bubbleOf(element.ownerDocument)
  const themed = element.closest('.v-theme--dark, .v-theme--light') ?? element.ownerDocument.body
  // An open popover is drawn in the top layer but still inherits styles from its parent, so it
  // moves into the element's theme.
  if (bubble.parentNode !== themed) themed.append(bubble)
  bubble.textContent = text
  bubble.showPopover()

  const view = ownerWindowOf(element)
  const target = element.getBoundingClientRect()
  // Measured after opening, since a closed popover has no size, and after the text is set, which
  // decides the width.
  const { width, height } = bubble.getBoundingClientRect()
  const left = target.left + (target.width - width) / 2
  const below = target.bottom + GAP
  // With a bottom edge at 100 and a bubble 20 high, it spans 106 to 126; if that plus the margin
  // passes the window's height, it goes above the element instead.
  const fitsBelow = below + height + WINDOW_MARGIN <= view.innerHeight
  bubble.style.left = keptInWindow(left, width, view.innerWidth)
  bubble.style.top = `${fitsBelow ? below : target.top - GAP - height}px`
}

function hide(page: Document): void {
  waitingIn?.clearTimeout(waiting)
  const bubble = bubbles.get(page)
  if (bubble?.matches(':popover-open')) bubble.hidePopover()
}

function onEnter({ currentTarget }: Event): void {
  const element = currentTarget as HTMLElement
  hide(element.ownerDocument)
  waitingIn = ownerWindowOf(element)
  waiting = waitingIn.setTimeout(show, DELAY_MS, element)
}

function onFocus(event: Event): void {
  if ((event.currentTarget as HTMLElement).matches(':focus-visible')) onEnter(event)
}

function onLeave({ currentTarget }: Event): void {
  hide((currentTarget as HTMLElement).ownerDocument)
}

/**
 * A tooltip that opens in whichever window shows the element. All elements of a window share one bubble, since a
 * panel has hundreds of dots, tiles and buttons.
 */
export const vTip: ObjectDirective<HTMLElement, string | undefined> = {
  mounted(element, { value }) {
    texts.set(element, value ?? '')
    element.addEventListener('pointerenter', onEnter)
    element.addEventListener('focus', onFocus)
    for (const name of ['pointerleave', 'pointerdown', 'blur']) element.addEventListener(name, onLeave)
  },
  updated(element, { value }) {
    texts.set(element, value ?? '')
  },
  beforeUnmount(element) {
    // Without this a pending timer or an open bubble would outlast its element.
    hide(element.ownerDocument)
  },
}
