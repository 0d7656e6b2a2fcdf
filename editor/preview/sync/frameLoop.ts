import { onScopeDispose } from 'vue'
import { onNextFrame } from '../../model/nextFrame'

/** After input the stage is composed on every frame for so long. */
const INPUT_ACTIVE_MS = 1200
const IDLE_MS = 120
const IDLE_UNDER_LOAD_MS = 250
const MAX_LOGGED_FAILURES = 3

interface Options {
  draw(): void
  /** Changes whenever the picture does. */
  timeMs(): number
  isPlaying(): boolean
  isUnderLoad(): boolean
  /** The window that shows the stage now. */
  view(): Window
}

/** Draws on every frame while something moves or was just touched, and a few times a second otherwise. */
export function useFrameLoop({ draw, timeMs, isPlaying, isUnderLoad, view }: Options) {
  let drawnAtMs = -Infinity
  let drawnTimeMs = NaN
  let inputAtMs = -Infinity
  let failures = 0
  let cancel = () => {}

  function askForFrame() {
    const owner = view()
    listenTo(owner)
    cancel = onNextFrame(owner, tick)
  }

  function tick() {
    askForFrame() // first, so that a failure does not end the loop
    const nowMs = performance.now()
    const isBusy = isPlaying() || timeMs() !== drawnTimeMs || nowMs - inputAtMs < INPUT_ACTIVE_MS
    const idleMs = isUnderLoad() ? IDLE_UNDER_LOAD_MS : IDLE_MS
    if (isBusy || nowMs - drawnAtMs >= idleMs) drawNow()
  }

  function drawNow() {
    drawnAtMs = performance.now()
    drawnTimeMs = timeMs()
    try {
      draw()
    } catch (error) {
      if (failures++ < MAX_LOGGED_FAILURES) {
        console.error('[tovu-mallo] preview frame sync failed (the preview keeps running)', error)
      }
    }
  }

  const noticeInput = (event: Event) => {
    if (event.type !== 'pointermove' || (event as PointerEvent).buttons > 0) inputAtMs = performance.now()
  }
  const inputs = ['pointerdown', 'pointermove', 'wheel', 'keydown']
  const heard = new Set<Window>()
  function listenTo(source: Window) {
    if (heard.has(source)) return
    heard.add(source)
    for (const input of inputs) source.addEventListener(input, noticeInput, { capture: true, passive: true })
  }
  listenTo(window) // panels beside a stage that is shown elsewhere edit it too
  askForFrame()

  onScopeDispose(() => {
    cancel()
    for (const source of heard) {
      for (const input of inputs) source.removeEventListener(input, noticeInput, { capture: true })
    }
  })

  return { drawNow }
}
