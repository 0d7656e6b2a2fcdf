/*
 * Keeps one wheel listener on whichever element the ref holds, and moves it when that changes.
 */
import { watch, type Ref, type ShallowRef } from 'vue'

/** Ctrl or Cmd with the wheel zooms the stage. */
export function useWheelZoom(wrap: Readonly<ShallowRef<HTMLElement | null>>, zoom: Ref<number>): void {
  function onWheel(event: WheelEvent) {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    // A deltaY of 100 gives a factor of about 0.82, and -100 undoes it.
    zoom.value *= Math.exp(-0.002 * event.deltaY)
  }
  watch(
    wrap,
    (element, before) => {
      before?.removeEventListener('wheel', onWheel)
      element?.addEventListener('wheel', onWheel, { passive: false })
    },
    { immediate: true },
  )
}
