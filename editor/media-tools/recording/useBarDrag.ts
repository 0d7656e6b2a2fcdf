/*
 * Holds the position of a floating bar and keeps it inside the window. The position is read from
 * the shell's storage on mount, changed by dragging or resizing, and stored again when a drag
 * ends. Both kinds of change go through `moveTo`, which clamps them, and both are left out while
 * the bar is detached.
 */
import { onBeforeUnmount, onMounted, ref, type Ref } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import { clampBarPosition, restoreBarPosition, type Point, type Size } from './barPosition'

const POSITION_KEY = 'tovu-mallo-recorder-bar-pos'
const ASSUMED_SIZE: Size = { width: 320, height: 48 }

/** The bar's place over the editor; it comes back where it was left. */
export function useBarDrag(bar: Ref<HTMLElement | null>, isDetached: Ref<boolean>) {
  const position = ref<Point>({ x: 0, y: 0 })
  const dragging = ref(false)

  // A width or height of 0, as before the bar is laid out, gives way to the assumed one, so that
  // clamping has a real size to work with.
  const barSize = (): Size => ({
    width: Math.round(bar.value?.offsetWidth ?? 0) || ASSUMED_SIZE.width,
    height: Math.round(bar.value?.offsetHeight ?? 0) || ASSUMED_SIZE.height,
  })
  const viewport = (): Size => ({ width: window.innerWidth, height: window.innerHeight })
  const moveTo = (point: Point) => (position.value = clampBarPosition(point, barSize(), viewport()))

  function keepInside(): void {
    if (!isDetached.value) moveTo(position.value)
  }
  onMounted(() => {
    const stored = currentEditorShell()?.storage?.get(POSITION_KEY)
    position.value = restoreBarPosition(stored, barSize(), viewport())
    window.addEventListener('resize', keepInside)
  })
  onBeforeUnmount(() => window.removeEventListener('resize', keepInside))

  function beginBarDrag(press: PointerEvent): void {
    const element = bar.value
    if (isDetached.value || press.button !== 0 || !element) return
    press.preventDefault()
    // Where in the bar it was gripped. Pressed at x 150 with the bar at 100, `grab.x` is 50; a
    // pointer at 170 then puts the bar at 120.
    const grab = { x: press.clientX - position.value.x, y: press.clientY - position.value.y }
    const follow = ({ clientX, clientY }: PointerEvent) =>
      moveTo({ x: clientX - grab.x, y: clientY - grab.y })
    const end = () => {
      dragging.value = false
      element.removeEventListener('pointermove', follow)
      element.removeEventListener('lostpointercapture', end)
      currentEditorShell()?.storage?.set(POSITION_KEY, JSON.stringify(position.value))
    }
    // Captured, the pointer goes on reporting to the bar when it outruns it.
    element.setPointerCapture(press.pointerId)
    element.addEventListener('pointermove', follow)
    element.addEventListener('lostpointercapture', end) // at release and at cancellation
    dragging.value = true
  }

  return { position, dragging, beginBarDrag, keepInside }
}
