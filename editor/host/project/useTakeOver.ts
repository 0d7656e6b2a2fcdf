/*
 * Carries out a person's answer when a project is held elsewhere: leave it, open it here by
 * takeover, close it, or reclaim the open one. The question lives in the session's heldElsewhere,
 * and errors from opening or reclaiming end up in a notification.
 */
import { useEditorSession } from '../../services/project/useEditorSession'
import type { Notify } from '../../workspace/editorToast'
import type { ProjectSync } from './useProjectSync'
import { useActiveOrg } from '../../services/sharedState'

/** One project is edited in one place at a time; a person decides in which. */
export function useTakeOver(sync: ProjectSync, notify: Notify) {
  const session = useEditorSession()
  const { orgId } = useActiveOrg()

  return {
    leaveAlone: () => void (session.heldElsewhere.value = null),

    async takeOver(): Promise<void> {
      const held = session.heldElsewhere.value
      // Cleared before the first await, so a second call finds null and does nothing.
      session.heldElsewhere.value = null
      if (!held || !orgId.value) return
      const error = await session.openProject(orgId.value, held.fileId, held.name, { takeover: true })
      if (error) notify(error, 'error')
    },

    closeProject: () => session.close(),

    async reclaim(): Promise<void> {
      const project = sync.here()
      const error = project && (await session.reclaim(project.orgId))
      if (error) notify(error, 'error')
    },
  }
}
