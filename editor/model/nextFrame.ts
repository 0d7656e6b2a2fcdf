/** A window that is minimised, covered or closed draws no frames; after so long its next one is taken as drawn. */
const PATIENCE_MS = 250

/**
 * Calls back with the next frame of a window and its time, counted as in `performance.now()` of the editor's own
 * page. Returns what calls it off.
 */
export function onNextFrame(view: Window, callBack: (nowMs: number) => void): () => void {
  const cancel = () => {
    view.cancelAnimationFrame(frame)
    window.clearTimeout(patience)
  }
  const frame = view.requestAnimationFrame(frameMs => {
    cancel()
    callBack(view === window ? frameMs : performance.now()) // each window counts from its own opening
  })
  const patience = window.setTimeout(() => {
    cancel()
    callBack(performance.now())
  }, PATIENCE_MS)
  return cancel
}
