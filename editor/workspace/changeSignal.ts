import { watchComposition } from '../model/watchComposition'
import type { EditorContext } from './editorContext'

const QUIET_MS = 400

/** Tells the host what to save, once a burst of edits is over. */
export function createChangeSignal({ comp, emit }: Pick<EditorContext, 'comp' | 'emit'>) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopWatching = () => {}

  function sendNow(): void {
    clearTimeout(timer)
    timer = undefined
    emit('changed', comp.snapshotForSave())
  }

  return {
    sendNow,
    /** What happened before does not count: a project that was only opened is not saved. */
    start(): void {
      stopWatching = watchComposition(comp.composition, () => {
        clearTimeout(timer)
        timer = setTimeout(sendNow, QUIET_MS)
      })
    },
    /** Sends what is still owed. */
    stop(): void {
      stopWatching()
      if (timer !== undefined) sendNow()
    },
  }
}
