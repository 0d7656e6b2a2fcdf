import { onScopeDispose, watch } from 'vue'
import type { LeaveEvent } from '../../../bridge/host'
import type { CompositionChange } from '../../model/compositionChanges'
import type { SaveSnapshot } from '../../model/types'
import { inTime } from '../../services/inTime'
import { useIsMakersCloud } from '../../services/missingServices'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { ProjectVisibility } from '../../services/videoEditorRecords'
import type { EditorHandle } from '../../workspace/editorContract'
import type { Notify } from '../../workspace/editorToast'
import { resolvePlaceholderIds } from './placeholderIds'

/** What it did not get it is sent when the project is opened again. */
const cloudLimitMs = 3000

interface Options {
  /** The mounted editor, open or not. */
  editor: () => Pick<EditorHandle, 'comp'> | null | undefined
  notify: Notify
}

export type ProjectSaving = ReturnType<typeof useProjectSaving>

/** What of the open project is saved, and when. */
export function useProjectSaving({ editor, notify }: Options) {
  const session = useEditorSession()
  const { workspace } = session
  const isMakersCloud = useIsMakersCloud()

  /** An edit of a post's media is no project. */
  const isSaved = () => session.mode.value !== 'variant'
  /** A project is here to be changed. */
  const isEdited = () => session.open.value && !session.readOnly.value

  function payloadOf(comp: EditorHandle['comp'] | undefined): SaveSnapshot {
    const nothing = { composition: {} as SaveSnapshot['composition'], mediaRefs: [] }
    return resolvePlaceholderIds(comp?.snapshotForSave() ?? nothing, session.realIdFor)
  }
  const currentSavePayload = () => payloadOf(editor()?.comp)

  /** The project is read when the save happens, so that a queued one always carries the newest edit. */
  function queueSave(change?: CompositionChange): void {
    const comp = editor()?.comp // its last edits are saved when the editor is gone
    if (workspace.value && isSaved()) session.queueSave(workspace.value, () => payloadOf(comp), change)
  }
  async function flush(): Promise<void> {
    if (workspace.value && isSaved()) await session.flushSave(workspace.value)
  }
  async function saveNow(): Promise<void> {
    queueSave()
    await flush()
  }

  function onChanged(change: CompositionChange): void {
    queueSave(change)
    if (!session.projectFileId.value) void flush() // the first change of a new video creates its project
  }
  function rename(name: string): void {
    session.rename(name)
    queueSave()
  }
  async function setVisibility(visibility: ProjectVisibility): Promise<void> {
    if (!workspace.value) return
    const error = await session.setVisibility(workspace.value, visibility)
    if (error) notify(error, 'error')
    else if (visibility === 'public') {
      const everybody = isMakersCloud.value ? 'Anyone using Tovu-Pella' : 'Anyone with an account here'
      notify(`${everybody} can now open this project`)
    } else notify('This project is private to your organisation')
  }

  watch(session.saveError, error => {
    if (error) notify(`Couldn't save this project — ${error}`, 'error')
  })

  const saveAtOnce = () => void flush()
  /** The device has the copy first. The application's own quit also waits a little for the cloud. */
  function keepOnDevice(event: LeaveEvent): void {
    event.waitUntil?.(session.vaultNow())
    const lastSave = Promise.resolve().then(flush) // after the editor, which may still hand over an edit
    event.waitUntil?.(inTime(lastSave, cloudLimitMs))
  }
  window.addEventListener('beforeunload', saveAtOnce)
  window.addEventListener('online', saveAtOnce) // the next try may be two minutes away
  window.addEventListener('pagehide', keepOnDevice)
  onScopeDispose(() => {
    window.removeEventListener('beforeunload', saveAtOnce)
    window.removeEventListener('online', saveAtOnce)
    window.removeEventListener('pagehide', keepOnDevice)
  })

  return {
    workspace,
    isSaved,
    isEdited,
    currentSavePayload,
    flush,
    saveNow,
    onChanged,
    rename,
    setVisibility,
  }
}
