import { onScopeDispose, ref, shallowRef, watch, type ShallowRef } from 'vue'
import { clamp } from '../../model/numbers'
import type { CompositionStore } from '../../model/store'
import type { Size } from '../stageContract'

export const STAGE_ZOOM_MIN = 0.3
export const STAGE_ZOOM_MAX = 2.5
const MARGIN_PX = 16

/** The largest stage of the composition's shape within the room, times the zoom. */
function stageSizeWithin(room: Size, composition: Size, zoom: number): Size | null {
  const width = room.width - MARGIN_PX
  const height = room.height - MARGIN_PX
  if (width <= 0 || height <= 0) return null
  const aspect = composition.width / composition.height
  return width / height > aspect
    ? { width: height * zoom * aspect, height: height * zoom }
    : { width: width * zoom, height: (width * zoom) / aspect }
}

/** How far something in the middle of the room has to move to begin on a whole pixel. */
const toWholePixel = (room: number, size: number) => Math.round((room - size) / 2) - (room - size) / 2

/** Keeps the stage fitted into its wrap, also while that is shown in another window. */
export function useStageFit(comp: CompositionStore, wrap: Readonly<ShallowRef<HTMLElement | null>>) {
  const stageSize = shallowRef<Size>({ width: 640, height: 360 })
  /** Between pixels the browser would leave a dark line at the edge of the footage. */
  const stageShift = shallowRef({ left: 0, top: 0 })
  const zoom = ref(1)
  const roomWidth = ref(640)

  function fitStage() {
    const element = wrap.value
    const room = element && { width: element.clientWidth, height: element.clientHeight }
    if (room) roomWidth.value = room.width
    const fitted = room && stageSizeWithin(room, comp.composition, zoom.value)
    if (!fitted) return
    stageSize.value = fitted
    stageShift.value = {
      left: toWholePixel(room.width, fitted.width),
      top: toWholePixel(room.height, fitted.height),
    }
  }

  const observer = new ResizeObserver(fitStage)
  watch(
    wrap,
    element => {
      observer.disconnect()
      if (element) observer.observe(element)
    },
    { flush: 'post', immediate: true },
  )
  watch([() => comp.composition.width, () => comp.composition.height, zoom], fitStage)
  watch(zoom, value => (zoom.value = clamp(value, STAGE_ZOOM_MIN, STAGE_ZOOM_MAX)), { flush: 'sync' })
  onScopeDispose(() => observer.disconnect())

  return { stageSize, stageShift, roomWidth, zoom, fitStage }
}
