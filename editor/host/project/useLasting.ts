import { readonly, ref, watch, type WatchSource } from 'vue'

/** True once the source has been true for that long: what is over at once should not flash by. */
export function useLasting(source: WatchSource<boolean>, afterMs: number) {
  const isLasting = ref(false)
  watch(
    source,
    (isOn, _, onCleanup) => {
      if (!isOn) {
        isLasting.value = false
        return
      }
      const timer = setTimeout(() => (isLasting.value = true), afterMs)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return readonly(isLasting)
}
