import { onScopeDispose, shallowRef, watch, type ShallowRef } from 'vue'

/** So many clips get their detail in one frame. */
const PER_FRAME = 10
/** The lanes are at rest after both: on a busy machine one frame can take that long. */
const REST_MS = 120
const REST_FRAMES = 4

const waiting = new Set<() => void>()
let isRunning = false
let movedAtMs = -Infinity
let restFrames = Infinity

const isMoving = () => performance.now() - movedAtMs < REST_MS || restFrames <= REST_FRAMES

/** Tells that the lanes are scrolled or zoomed fast. What comes into view gets its detail once they rest. */
export function noticeMotion(view: Window): void {
  movedAtMs = performance.now()
  restFrames = 0
  if (!isRunning) nextFrame(view)
}

function nextFrame(view: Window): void {
  isRunning = true
  view.requestAnimationFrame(() => {
    restFrames++
    if (!isMoving()) {
      for (const update of [...waiting].slice(0, PER_FRAME)) {
        waiting.delete(update)
        update()
      }
    }
    if (waiting.size > 0 || isMoving()) nextFrame(view)
    else isRunning = false
  })
}

/** Runs an update of a clip's detail in one of the next frames in which the lanes are at rest. */
export function updateAtRest(view: Window, update: () => void): void {
  waiting.add(update)
  if (!isRunning) nextFrame(view)
}

/** Runs an update now, or once the lanes are at rest. */
export function updateUnlessMoving(view: Window, update: () => void): void {
  if (isMoving()) updateAtRest(view, update)
  else update()
}

export function forgetUpdate(update: () => void): void {
  waiting.delete(update)
}

/** Whether a clip that has room for its detail shows it yet. */
export function useDetail(hasRoom: () => boolean, ownerWindow: () => Window): Readonly<ShallowRef<boolean>> {
  const isShown = shallowRef(false)
  const show = () => (isShown.value = true)
  watch(
    hasRoom,
    room => {
      forgetUpdate(show)
      if (room) updateUnlessMoving(ownerWindow(), show)
      else isShown.value = false
    },
    { immediate: true },
  )
  onScopeDispose(() => forgetUpdate(show))
  return isShown
}
