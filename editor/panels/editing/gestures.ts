import { inject, onScopeDispose, provide, readonly, ref, type InjectionKey, type Ref } from 'vue'
import type { PlaybackClock } from '../../model/playbackClock'
import type { CompositionStore } from '../../model/store'

/** Tells controls deep inside a panel how to make one undo step of whatever a gesture writes. */
export interface Gestures {
  begin(): void
  end(): void
  /** Does a one-shot edit as a step of its own, or as part of the gesture that is going on. */
  edit<T>(work: () => T): T
  /** While a gesture goes on, the time at which it began: the values being changed are those of that moment. */
  readonly heldMs: Readonly<Ref<number | null>>
}

const key: InjectionKey<Gestures> = Symbol('gestures')

const withoutHistory: Gestures = { begin() {}, end() {}, edit: work => work(), heldMs: ref(null) }

/** For controls, which also work where nobody keeps a history. */
export const useGestures = () => inject(key, withoutHistory)

/** For panels. One inside another shares the gestures of the outer one. */
export function provideGestures(comp: CompositionStore, playback: PlaybackClock): Gestures {
  const outer = inject(key, null)
  if (outer) return outer

  const heldMs = ref<number | null>(null)
  let open = 0
  const gestures: Gestures = {
    heldMs: readonly(heldMs),
    begin() {
      if (open === 0) {
        heldMs.value = playback.playheadMs.value
        comp.beginGesture()
      }
      open += 1
    },
    end() {
      if (open === 0) return
      open -= 1
      if (open > 0) return
      heldMs.value = null
      comp.endGesture()
    },
    edit: work => (open > 0 ? work() : comp.asOneStep(work)),
  }
  onScopeDispose(() => {
    while (open > 0) gestures.end()
  })
  provide(key, gestures)
  return gestures
}
