/** How long waveforms may hold up one frame. */
const BUDGET_MS = 3

const waiting = new Map<Element, () => void>()
let isRunning = false

/** Paints what an element shows in one of the next frames; of several requests for it the last one counts. */
export function paintSoon(element: Element, paint: () => void): void {
  waiting.set(element, paint)
  if (!isRunning) nextFrame(element)
}

export function forgetPaint(element: Element): void {
  waiting.delete(element)
}

function nextFrame(element: Element): void {
  isRunning = true
  const view = element.ownerDocument.defaultView ?? window
  view.requestAnimationFrame(() => {
    const endMs = performance.now() + BUDGET_MS
    for (const [next, paint] of waiting) {
      if (performance.now() > endMs) return nextFrame(next)
      waiting.delete(next)
      paint()
    }
    isRunning = false
  })
}
