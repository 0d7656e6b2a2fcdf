/**
 * Rates each reading of busyness and free memory, and holds a change of level back until enough
 * readings agree. The streaks live in the closure of one classifier, so readings must be fed to it
 * in order.
 */
export type PressureLevel = 'ok' | 'elevated' | 'critical'

const LEVELS: readonly PressureLevel[] = ['ok', 'elevated', 'critical']
const ELEVATED_BUSY = 0.2
const CRITICAL_BUSY = 0.45
const CALM_BUSY = 0.08
const LOW_FREE_MEMORY_MB = 250

/** Consecutive readings that change the level; a critical one does so alone. */
const RAISE_READINGS = 2
const LOWER_READINGS = 4

function levelOf(busy: number, freeMemoryMb: number | null): PressureLevel {
  // Scarce memory counts only on a busy machine: with 100 MB free, 0.1 is still ok but 0.3 is
  // critical.
  if (busy < ELEVATED_BUSY) return 'ok'
  const isShortOfMemory = freeMemoryMb !== null && freeMemoryMb < LOW_FREE_MEMORY_MB
  return busy >= CRITICAL_BUSY || isShortOfMemory ? 'critical' : 'elevated'
}

/** Makes a steady level of single readings. */
export function createPressureClassifier() {
  let current: PressureLevel = 'ok'
  let raising = 0
  let calm = 0

  function feed(busy: number, freeMemoryMb: number | null): PressureLevel {
    const reading = levelOf(busy, freeMemoryMb)
    if (LEVELS.indexOf(reading) > LEVELS.indexOf(current)) {
      calm = 0
      raising++
      if (raising >= RAISE_READINGS || reading === 'critical') {
        current = reading
        raising = 0
      }
    } else {
      raising = 0
      // A reading of 0.1 rates as ok yet breaks the calm streak, so the level holds between 0.08
      // and 0.2.
      calm = busy < CALM_BUSY ? calm + 1 : 0
      if (calm >= LOWER_READINGS && current !== 'ok') {
        // One step at a time: critical needs two streaks of four to become ok.
        current = current === 'critical' ? 'elevated' : 'ok'
        calm = 0
      }
    }
    return current
  }

  return { feed, current: () => current }
}
