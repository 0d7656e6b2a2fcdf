import { watchComposition } from '../model/watchComposition'
import type { EditorContext } from './editorContext'

const QUIET_MS = 400
/** Steady editing is handed over this often: a crash must not take minutes of it. */
const LONGEST_WAIT_MS = 2000

/** Tells the host what to save, once a burst of edits is over. */
export function createChangeSignal({ comp, emit }: Pick<EditorContext, 'comp' | 'emit'>) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let owedSinceMs = 0
  let stopWatching = () => {}

  function sendNow(): void {
    clearTimeout(timer)
    timer = undefined
    emit('changed', comp.snapshotForSave())
  }
  function sendOwed(): void {
    if (timer !== undefined) sendNow()
  }
  function onChange(): void {
    if (timer === undefined) owedSinceMs = Date.now()
    clearTimeout(timer)
    const leftMs = owedSinceMs + LONGEST_WAIT_MS - Date.now()
    timer = setTimeout(sendNow, Math.max(0, Math.min(QUIET_MS, leftMs)))
  }

  return {
    sendNow,
    /** What happened before does not count: a project that was only opened is not saved. */
    start(): void {
      stopWatching = watchComposition(comp.composition, onChange)
      window.addEventListener('pagehide', sendOwed, true) // before the host's own, which saves it
    },
    /** Sends what is still owed. */
    stop(): void {
      window.removeEventListener('pagehide', sendOwed, true)
      stopWatching()
      sendOwed()
    },
  }
}
