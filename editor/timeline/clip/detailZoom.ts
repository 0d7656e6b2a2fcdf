import { onScopeDispose, shallowRef, watch, type ShallowRef } from 'vue'
import { useTimeline } from '../useTimeline'
import { forgetUpdate, updateAtRest } from './detailQueue'

/**
 * The zoom that a clip's pictures and waveform are drawn for. After a change of zoom they are stretched at first
 * and then drawn anew, a few clips in each frame.
 */
export function useDetailZoom(): Readonly<ShallowRef<number>> {
  const { view } = useTimeline()
  const zoom = shallowRef(view.laidOutZoom.value)
  const update = () => (zoom.value = view.laidOutZoom.value)
  watch(view.laidOutZoom, () => updateAtRest(view.ownerWindow(), update))
  onScopeDispose(() => forgetUpdate(update))
  return zoom
}
