/*
 * Turns the time that long tasks take into a pressure level. Tasks add up in `busyMs`; on a tick
 * their share of the time goes to the classifier with the last known free memory, and the level
 * lands in a ref that all users of the module share. Only one monitor runs at a time, and stopping
 * it puts the level back to ok.
 */
import { readonly, ref, shallowReadonly, shallowRef } from 'vue'
import { readHardwareProfile, systemResources, type HardwareProfile } from './hardwareProfile'
import { createPressureClassifier, type PressureLevel } from './pressureClassifier'

const PRESSURE_TICK_MS = 2000
const TICKS_PER_MEMORY_READING = 3

const pressure = ref<PressureLevel>('ok')
const profile = shallowRef<HardwareProfile | null>(null)

let stop: (() => void) | null = null
let freeMemoryMb: number | null = null
let ticks = 0

/** How hard the machine struggles, for those who can do less meanwhile. */
export const useDevicePressure = () => ({
  pressure: readonly(pressure),
  profile: shallowReadonly(profile),
})

/** Watches the page's one thread; an open editor keeps this running. */
export function startPressureMonitor(): void {
  if (stop) return
  const classifier = createPressureClassifier()
  let busyMs = 0
  void readHardwareProfile().then(found => (profile.value = found))
  const observer = observeLongTasks(ms => (busyMs += ms))
  const timer = window.setInterval(() => {
    const busy = busyMs / PRESSURE_TICK_MS
    busyMs = 0
    // Not awaited, so this tick is still judged by the previous reading. Counts 0, 3 and 6 ask,
    // which is once in six seconds.
    if (ticks++ % TICKS_PER_MEMORY_READING === 0) void readFreeMemory()
    pressure.value = classifier.feed(busy, freeMemoryMb)
  }, PRESSURE_TICK_MS)

  stop = () => {
    observer?.disconnect()
    window.clearInterval(timer)
  }
}

export function stopPressureMonitor(): void {
  stop?.()
  stop = null
  pressure.value = 'ok'
}

function observeLongTasks(add: (ms: number) => void): PerformanceObserver | null {
  // Without long tasks to watch, the busy share stays 0 and only free memory can tell of pressure.
  if (!globalThis.PerformanceObserver?.supportedEntryTypes?.includes('longtask')) return null
  const observer = new PerformanceObserver(list => list.getEntries().forEach(task => add(task.duration)))
  observer.observe({ type: 'longtask' })
  return observer
}

async function readFreeMemory(): Promise<void> {
  try {
    const resources = await systemResources()
    freeMemoryMb = resources ? resources.freeMemBytes / 2 ** 20 : null
  } catch {
    // the last reading holds
  }
}
