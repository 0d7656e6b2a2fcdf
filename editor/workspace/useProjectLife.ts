/*
 * Ties everything that runs alongside a project to the time it is open. `modelValue` drives it:
 * true loads the project, starts the change signal, timers and listeners, and then does the slower
 * checks once the stage has its first frame; false, or the end of the scope, undoes all that in
 * `close`. `isOpen` is shared by both, and `open` looks at it after its waits because the project
 * may have been closed meanwhile.
 */
import { nextTick, onScopeDispose, ref, watch } from 'vue'
import { startPressureMonitor, stopPressureMonitor } from '../preview/controls/device/devicePressure'
import { setBackgroundWorkPaused } from '../services/backgroundWork'
import { adoptOrphanStash } from '../services/project/journal/stash'
import { adoptOrglessEntries, pruneUploadJournal } from '../services/project/journal/uploadJournal'
import { createChangeSignal } from './changeSignal'
import type { EditorContext } from './editorContext'
import { checkCloudSources, probeLocalSources } from './health/sourceChecks'
import type { useMediaHealth } from './health/useMediaHealth'
import { shelfOfLoaded } from './mediaShelf'

const CLOCK_MS = 30_000
const RETRY_MS = 10_000

interface Life {
  health: ReturnType<typeof useMediaHealth>
  retryPendingUploads: () => Promise<void>
  recoverRecordings: () => Promise<void>
  /** Called once the panels show the project; answers when the stage has its first frame. */
  onShown: () => Promise<void>
  /** The project is still in the store. */
  onClosing: () => void
}

/** Everything that begins when a project opens and ends when it closes. */
export function useProjectLife(editor: EditorContext, life: Life) {
  const { comp, playback, shelf, props, emit } = editor
  const { health, retryPendingUploads } = life
  const changes = createChangeSignal(editor)
  /** Moves on every 30 seconds, for texts such as "2 min ago". */
  const now = ref(Date.now())
  let timers: ReturnType<typeof setInterval>[] = []
  let isOpen = false

  function guardUnload(event: BeforeUnloadEvent): void {
    // The browser asks before leaving only while some media is not yet saved.
    if (!health.hasUnsavedMedia()) return
    event.preventDefault()
    event.returnValue = 'Some clips have not finished uploading and will be lost.'
  }

  async function open(): Promise<void> {
    isOpen = true
    const isNew = !props.initialComposition
    if (props.initialComposition) {
      comp.loadComposition(props.initialComposition, props.mediaUrls)
      shelf.set(shelfOfLoaded(comp))
    } else {
      comp.init(props.seedMedia ?? [], props.compositionSize ?? undefined)
      shelf.set([])
      props.seedMedia?.forEach(shelf.add)
    }
    playback.seek(0)
    // Begins after the store and shelf are filled, since loading a project is not an edit.
    changes.start()
    health.applyKnownUploads()
    if (!isNew) checkCloudSources(editor)

    now.value = Date.now()
    timers = [
      setInterval(() => (now.value = Date.now()), CLOCK_MS),
      setInterval(() => void retryPendingUploads(), RETRY_MS),
    ]
    window.addEventListener('beforeunload', guardUnload)
    startPressureMonitor()

    await nextTick()
    // `close` has already cleaned up by now; going on would start work for a closed project.
    if (!isOpen) return
    // Started here but awaited only below, so a new project is sent at once while the probing of
    // local files and the journal wait for the frame.
    const firstFrame = life.onShown()
    if (isNew) changes.sendNow()
    await firstFrame
    if (!isOpen) return
    if (!isNew) void probeLocalSources(editor).then(health.listClipsInNeed)
    void settleJournal()
  }

  async function settleJournal(): Promise<void> {
    if (props.orgId) adoptOrglessEntries(props.orgId)
    await pruneUploadJournal()
    await life.recoverRecordings() // first, or they would count as files that nobody knows
    await adoptOrphanStash(props.orgId)
    // The steps before this can take a while, so uploads are retried only if the project is still
    // open.
    if (isOpen) await retryPendingUploads()
  }

  function close(): void {
    // Both the prop and the end of the scope lead here; the second call finds nothing open, so
    // `closed` is emitted once per opening.
    if (!isOpen) return
    isOpen = false
    playback.pause()
    life.onClosing()
    timers.forEach(clearInterval)
    window.removeEventListener('beforeunload', guardUnload)
    stopPressureMonitor()
    setBackgroundWorkPaused(false)
    // Comes before `closed`, so that an edit still waiting is handed over first.
    changes.stop()
    emit('closed')
  }

  watch(
    () => props.modelValue,
    isWanted => void (isWanted ? open() : close()),
    { immediate: true },
  )
  onScopeDispose(close)
  watch(
    () => props.savedAt,
    () => (now.value = Date.now()), // the clock may have been set back
  )

  return { now, sendChanged: changes.sendNow }
}
