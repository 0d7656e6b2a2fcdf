/** How long waveforms may hold up one frame. */
const BUDGET_MS = 4

const waiting = new Map<HTMLCanvasElement, () => void>()
let isRunning = false

/** Paints a canvas in one of the next frames; of several requests for the same canvas the last one counts. */
export function paintSoon(canvas: HTMLCanvasElement, paint: () => void): void {
  waiting.set(canvas, paint)
  if (!isRunning) nextFrame(canvas)
}

export function forgetPaint(canvas: HTMLCanvasElement): void {
  waiting.delete(canvas)
}

function nextFrame(canvas: HTMLCanvasElement): void {
  isRunning = true
  const view = canvas.ownerDocument.defaultView ?? window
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
