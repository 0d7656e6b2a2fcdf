/*
 * Brings a project file from the operating system into the editor session. `open` keeps it in
 * `deferred` until the window is ready and has a workspace, moves it to `waiting` if a project is
 * already open, and otherwise opens it straight away. A waiting file is then settled by `cancel`,
 * `openHere` or `openInNewWindow`.
 */
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import { stripProjectExtension } from '../../services/fileKinds'
import { useProjectLibrary } from '../../services/project/library/useProjectLibrary'
import { useEditorSession } from '../../services/project/useEditorSession'

interface HandedOverFile {
  name: string
  data: ArrayBuffer
}

/** Project files that the operating system gives to this window. */
export function useHandedOverFiles(isReady: Readonly<Ref<boolean>>) {
  const session = useEditorSession()
  const library = useProjectLibrary()
  /** Came before there was a workspace to open it in. */
  const deferred = shallowRef<HandedOverFile | null>(null)
  /** Came while a project was open. */
  const waiting = shallowRef<HandedOverFile | null>(null)
  /** Why the waiting file did not open; the project that is being edited stays. */
  const failure = ref('')

  async function open(file: HandedOverFile): Promise<void> {
    const orgId = currentEditorShell()?.connection.orgId
    if (!isReady.value || !orgId) {
      // There is room for one file: a second that comes this early replaces the first.
      deferred.value = file
      return
    }
    deferred.value = null
    if (session.open.value) {
      waiting.value = file
      failure.value = ''
      return
    }
    library.error.value = (await session.openProjectFile(orgId, file.data, file.name)) ?? ''
  }
  watch(isReady, () => {
    if (isReady.value && deferred.value) void open(deferred.value)
  })

  function takeWaiting(): HandedOverFile | null {
    const file = waiting.value
    waiting.value = null
    return file
  }

  return {
    waiting,
    failure,
    waitingName: computed(() => stripProjectExtension(waiting.value?.name ?? '') || 'this project'),
    open,
    cancel: () => void takeWaiting(),
    async openHere(): Promise<void> {
      const file = waiting.value
      const orgId = currentEditorShell()?.connection.orgId
      if (!file || !orgId) return
      failure.value = (await session.openProjectFile(orgId, file.data, file.name)) ?? ''
      // Another file may have come in during the await, and it has to keep waiting, so only the
      // one that was opened is taken out. After a failure the file stays, and can be tried again.
      if (!failure.value && waiting.value === file) takeWaiting()
    },
    async openInNewWindow(): Promise<void> {
      const file = takeWaiting()
      if (file) await currentEditorShell()?.openInNewWindow?.(file)
    },
  }
}
