import { CompositionChanges } from '../model/compositionChanges'
import type { EditorContext } from './editorContext'

/** A crash may take no edit older than 400 ms; the rest of that time is for the way to the disk. */
const LONGEST_WAIT_MS = 200

/** Tells the host what changed, in short steps also while the editing never pauses. */
export function createChangeSignal({ comp, emit }: Pick<EditorContext, 'comp' | 'emit'>) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let changes: CompositionChanges | null = null

  function sendNow(): void {
    clearTimeout(timer)
    timer = undefined
    emit('changed', changes?.take() ?? { clips: [] })
  }
  function sendOwed(): void {
    if (timer !== undefined) sendNow()
  }

  return {
    sendNow,
    /** What happened before does not count: a project that was only opened is not saved. */
    start(): void {
      changes = new CompositionChanges(
        comp.composition,
        () => (timer ??= setTimeout(sendNow, LONGEST_WAIT_MS)),
      )
      window.addEventListener('pagehide', sendOwed, true) // before the host's own, which saves it
    },
    /** Sends what is still owed. */
    stop(): void {
      window.removeEventListener('pagehide', sendOwed, true)
      changes?.stop()
      sendOwed()
      changes = null
    },
  }
}
