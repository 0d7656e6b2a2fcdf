import type { UncleanProject } from '../../bridge/durability'
import { currentEditorShell } from '../services/editorShell'
import { useEditorSession } from '../services/project/useEditorSession'

const shownNames = 3

/** Projects that were open when the application last stopped; of many, the first few. */
export async function projectsLeftOpen(): Promise<UncleanProject[]> {
  try {
    const session = useEditorSession()
    const projects = (await currentEditorShell()?.projectVault?.unclean()) ?? []
    // The one that this window has open or has just closed was not left, and one without a copy has nothing to
    // recover.
    const isOwn = session.open.value || session.projectFileId.value !== null
    const openKey = isOwn ? session.vaultKey() : null
    return projects
      .filter(({ projectKey, projectName, savedAtMs }) => projectName && savedAtMs && projectKey !== openKey)
      .slice(0, shownNames)
  } catch {
    return []
  }
}
