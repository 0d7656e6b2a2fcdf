import type { UncleanProject } from '../../bridge/durability'
import { keptProjects } from '../services/project/keptProjects'
import { useEditorSession } from '../services/project/useEditorSession'

const shownNames = 3

/** Projects of this person that were open when the application last stopped; of many, the first few. */
export async function projectsLeftOpen(): Promise<UncleanProject[]> {
  const projects = await keptProjects('left open')
  // The one that this window has open or has just closed was not left, and one without a copy has nothing to
  // recover.
  const { isOwn } = useEditorSession()
  return projects
    .filter(({ projectKey, projectName, savedAtMs }) => projectName && savedAtMs && !isOwn(projectKey))
    .slice(0, shownNames)
}
