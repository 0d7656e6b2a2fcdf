import { clamp } from '../../model/numbers'

const WINDOW = 120
const LIMIT_S = 0.5
const CORRECTION_GAP_MS = 1000
const REALIGN_S = 0.05

/** So many frames tell a lag from the jitter of a single reading. */
const RECENT = 9
/** Lags above the first are made up for until they are below the second. */
const CATCH_UP_S = 0.02
const CAUGHT_UP_S = 0.006
const MAX_TEMPO_CHANGE = 0.08
const MAX_TEMPO_CHANGE_UNSEEN = 0.5

interface Drift {
  clipId: string
  /** How far the element was behind, frame by frame. */
  offsets: number[]
  correctedAtMs: number
  tempo: number
}

interface Correction {
  seek: boolean
  /** Factor on the element's rate. */
  tempo: number
}

const NONE: Correction = { seek: false, tempo: 1 }

const middleOf = (values: readonly number[]) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0

/**
 * Tells how to keep a playing element with the clock. A new clip and a jump align it at once. After that each
 * seek could be heard, so that only a sudden departure from the usual lag is worth one; the usual lag, which
 * mostly comes from starting, is made up for by playing a little faster or slower.
 */
export function createDriftWatch() {
  const drifts = new Map<string, Drift>()

  function begin(key: string, clipId: string, nowMs: number) {
    drifts.set(key, { clipId, offsets: [], correctedAtMs: nowMs, tempo: 1 })
  }

  function tempoFor(drift: Drift, unseen: boolean): number {
    if (drift.offsets.length < RECENT) return drift.tempo
    const lag = middleOf(drift.offsets.slice(-RECENT))
    const isCatchingUp = drift.tempo !== 1
    if (Math.abs(lag) < (isCatchingUp ? CAUGHT_UP_S : CATCH_UP_S)) return 1
    // In steps, since each new rate costs the element some work.
    const change = Math.ceil(Math.abs(lag) * (unseen ? 200 : 50)) / 50
    return 1 + Math.sign(lag) * clamp(change, 0.02, unseen ? MAX_TEMPO_CHANGE_UNSEEN : MAX_TEMPO_CHANGE)
  }

  return {
    /** The element waits at its place; what it then lags behind is its start. */
    begin,
    correct(
      key: string,
      clipId: string,
      behindS: number,
      { jumped, nowMs, unseen }: { jumped: boolean; nowMs: number; unseen: boolean },
    ): Correction {
      const drift = drifts.get(key)
      if (!drift || drift.clipId !== clipId || jumped) {
        begin(key, clipId, nowMs)
        return { seek: Math.abs(behindS) > REALIGN_S, tempo: 1 }
      }
      drift.offsets.push(behindS)
      if (drift.offsets.length > WINDOW) drift.offsets.shift()
      const mayCorrect = drift.offsets.length === WINDOW && nowMs - drift.correctedAtMs > CORRECTION_GAP_MS
      if (mayCorrect && Math.abs(behindS - middleOf(drift.offsets)) > LIMIT_S) {
        Object.assign(drift, { offsets: [], correctedAtMs: nowMs, tempo: 1 })
        return { ...NONE, seek: true }
      }
      drift.tempo = tempoFor(drift, unseen)
      return { seek: false, tempo: drift.tempo }
    },
    forget: (key: string) => void drifts.delete(key),
  }
}
