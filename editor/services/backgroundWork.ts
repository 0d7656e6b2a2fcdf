import { computed, readonly, ref } from 'vue'

/** Jobs that run beside the editing: media fetches, thumbnails, waveforms. */
const pending = ref(0)
const done = ref(0)
const busySince = ref<number | null>(null)
const paused = ref(false)

const batchEndMs = 1_200
let batchEnd: ReturnType<typeof setTimeout> | undefined
let waiters: (() => void)[] = []

const total = computed(() => pending.value + done.value)
const progress = computed(() => (total.value ? done.value / total.value : 1))

export function useBackgroundWork() {
  return {
    pending: readonly(pending),
    total,
    progress,
    busySince: readonly(busySince),
    paused: readonly(paused),
  }
}

/** Counts a job; call the answer when it ends. */
export function beginBackgroundWork(): () => void {
  clearTimeout(batchEnd)
  pending.value += 1
  busySince.value ??= Date.now()
  let hasEnded = false
  return () => {
    if (hasEnded) return
    hasEnded = true
    pending.value -= 1
    done.value += 1
    if (pending.value === 0) batchEnd = setTimeout(endBatch, batchEndMs)
  }
}

function endBatch(): void {
  done.value = 0
  busySince.value = null
}

/** Await it before each job: it holds the job back while the person scrubs or the device is busy. */
export function backgroundGate(): Promise<void> {
  return paused.value ? new Promise(resolve => waiters.push(resolve)) : Promise.resolve()
}

export function setBackgroundWorkPaused(isPaused: boolean): void {
  if (paused.value === isPaused) return
  paused.value = isPaused
  if (isPaused) return
  const resumed = waiters
  waiters = []
  for (const resume of resumed) resume()
}
