/*
 * Lets a person settle a conflict between the device's and the cloud's copy by viewing each in its
 * own window. The main window closes its session and opens both sides; a window opened this way
 * takes its brief at setup and shows it read-only. Adopting a side is announced through the shell,
 * and windows showing that project then close their session. The same state also serves saving the
 * shown project under a new name.
 */
import { onScopeDispose, ref } from 'vue'
import { currentEditorShell } from '../../services/editorShell'
import { useEditorSession } from '../../services/project/useEditorSession'
import { useActiveOrg } from '../../services/sharedState'
import type { Notify } from '../../workspace/editorToast'
import type { ProjectSaving } from './useProjectSaving'
import type { ProjectSync } from './useProjectSync'
import { nextVersionName } from './versionName'

/** Shows the two copies of a project in a window each, where a person can play both before choosing one. */
export function useCompareWindows(saving: ProjectSaving, sync: ProjectSync, notify: Notify) {
  const session = useEditorSession()
  const { orgId } = useActiveOrg()
  const windows = currentEditorShell()?.compareWindows
  const isAdopting = ref(false)
  const isForking = ref(false)
  const forkName = ref('')

  async function compareSideBySide(): Promise<void> {
    const project = sync.here()
    const choice = sync.choice.value
    if (!choice || !project || !windows) return
    // Project, choice and held composition are read before the session closes, so the windows get
    // what was open at that moment.
    const { fileId, name: projectName } = project
    const composition = sync.heldOf(choice)
    session.close()
    await windows.open({ fileId, projectName, side: 'local', composition, savedAtMs: choice.savedAtMs })
    // A missing or unreadable date parses to NaN, which becomes undefined here.
    const cloudSavedAtMs = Date.parse(choice.cloud.updatedAt ?? '') || undefined
    await windows.open({ fileId, projectName, side: 'cloud', savedAtMs: cloudSavedAtMs })
  }

  /** A window may have been opened to show one side. */
  async function takeOwnSide(): Promise<void> {
    // Without a brief, or when taking it fails, this is an ordinary window and nothing is opened.
    const brief = await windows?.take().catch(() => null)
    if (!brief || !orgId.value) return
    const { composition, projectName, ...side } = brief
    const error = await session.openReadOnly({
      ...side,
      orgId: orgId.value,
      projectName: projectName ?? '',
      composition: composition as Parameters<typeof session.openReadOnly>[0]['composition'],
    })
    if (error) notify(error, 'error')
  }
  void takeOwnSide()

  async function useThisVersion(): Promise<void> {
    isAdopting.value = false
    const project = sync.here()
    if (!project) return
    const error = await session.adoptThisVersion(project.orgId, saving.currentSavePayload)
    if (error) return notify(error, 'error')
    // Announced after the adoption succeeded; on an error the other windows keep what they show.
    await windows?.resolved(project.fileId)
    notify('This version is now the project')
  }

  const stop = windows?.onResolved(({ fileId }) => {
    if (session.projectFileId.value !== fileId || !session.open.value) return
    // Read before closing, so that the answer cannot depend on what closing does to the session.
    const isSide = session.readOnly.value !== null
    session.close()
    if (isSide) window.close()
    else notify('This project was settled in another window', 'info')
  })
  onScopeDispose(() => stop?.())

  function askForkName(): void {
    forkName.value = nextVersionName(session.projectName.value)
    isForking.value = true
  }

  async function fork(): Promise<void> {
    // A name of nothing but spaces falls back to the next version name.
    const name = forkName.value.trim() || nextVersionName(session.projectName.value)
    isForking.value = false
    const project = sync.here()
    if (!project) return
    const error = await session.forkIntoNewProject(project.orgId, name, saving.currentSavePayload)
    if (error) notify(error, 'error')
    else notify(`Saved as “${name}”`)
  }

  return {
    canCompare: windows !== undefined,
    isAdopting,
    isForking,
    forkName,
    compareSideBySide,
    useThisVersion,
    askForkName,
    fork,
  }
}
