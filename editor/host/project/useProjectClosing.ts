import { nextTick, onScopeDispose, ref, watch } from 'vue'
import { useEditorMedia } from '../../services/editorMedia'
import { currentEditorShell } from '../../services/editorShell'
import { releasePhotoCopies } from '../../services/photoCopies'
import { markVaultCopy } from '../../services/project/projectVault'
import { useEditorSession } from '../../services/project/useEditorSession'
import { clearThumbnailCache } from '../../timeline/media/clipThumbnails'
import { clearWaveformCache } from '../../timeline/media/clipWaveform'
import { clearMediaFetchCache } from '../../timeline/media/mediaFetch'
import type { ProjectSaving } from './useProjectSaving'

interface Options {
  saving: ProjectSaving
  /** The editor has let go of the project; it is not saved yet. */
  onClosing: () => void
  /** What played in the editor is gone. */
  onMediaReleased: () => void
}

/** The last save of a project, and everything that is given back after it. */
export function useProjectClosing({ saving, onClosing, onMediaReleased }: Options) {
  const session = useEditorSession()
  const { releaseEditorMedia } = useEditorMedia()
  /** The window closes after the last save. */
  const isLastSaveAwaited = ref(false)
  let isWindowGoing = false
  /** The cloud holds something else than was last saved there. */
  const isServerCopyWrong = ref(false)
  let closing: Promise<void> = Promise.resolve()

  // ---- The mark by which the next start knows what was open when the application died ----

  const openKey = () => (saving.isEdited() && saving.isSaved() ? session.project.value.vaultKey : null)
  watch(
    openKey,
    (key, before) => {
      if (key) void markVaultCopy(key, true, session.projectName.value)
      if (before) void markVaultCopy(before, false)
    },
    { immediate: true },
  )

  // ---- Closing a project ----

  /** For the editor's `closed` event. */
  function onClosed(): void {
    if (session.open.value) return // its editor is made anew
    onClosing()
    releasePictures()
    closing = close()
  }

  /** At once: the next project, which needs its own, may open before this one is saved. */
  function releasePictures(): void {
    releasePhotoCopies()
    clearThumbnailCache()
    clearWaveformCache()
    clearMediaFetchCache()
  }

  async function close(): Promise<void> {
    const isEdited = saving.isSaved() && !session.readOnly.value
    await saving.flush()
    session.filesChangedSignal.value++
    if (session.open.value) return // the next project is here, and this one's lease was given back for it
    if (!session.opening.value) {
      releaseEditorMedia()
      onMediaReleased()
    }
    if (!isEdited || !session.projectFileId.value) return
    const isRight = await session.giveBack(() => !isWindowGoing)
    isServerCopyWrong.value = !isRight && !session.open.value
  }

  onScopeDispose(() => void closing.then(releaseEditorMedia))

  // ---- Closing the window ----

  const lifecycle = currentEditorShell()?.lifecycle
  const stop = lifecycle?.onCloseRequested(async () => {
    isWindowGoing = true
    session.close() // the editor hands over what it has not yet sent to be saved
    await nextTick()
    isLastSaveAwaited.value = saving.isSaved() && session.hasUnsyncedWork()
    await closing
    closeWindow()
  })
  onScopeDispose(() => stop?.())

  function closeWindow(): void {
    isLastSaveAwaited.value = false
    lifecycle?.closeNow()
  }

  return { onClosed, isLastSaveAwaited, isServerCopyWrong, closeWindow }
}
