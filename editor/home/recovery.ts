import type { UncleanProject } from '../../bridge/durability'
import { keptProjects } from '../services/project/keptProjects'
import { lookAtVaultCopy } from '../services/project/projectVault'
import { useEditorSession } from '../services/project/useEditorSession'

const shownNames = 3

interface ProjectLeftOpen extends UncleanProject {
  /** This device's newest copy can't be read. */
  isDamaged: boolean
}

/** Projects of this person that were open when the application last stopped; of many, the first few. */
export async function projectsLeftOpen(): Promise<ProjectLeftOpen[]> {
  const projects = await keptProjects('left open')
  // The one that this window has open or has just closed was not left, and one without a copy has nothing to
  // recover.
  const { isOwn } = useEditorSession()
  const left = projects
    .filter(({ projectKey, projectName, savedAtMs }) => projectName && savedAtMs && !isOwn(projectKey))
    .slice(0, shownNames)
  return Promise.all(
    left.map(async project => {
      const copy = await lookAtVaultCopy(project.projectKey)
      return { ...project, isDamaged: copy === null || copy.isRevision }
    }),
  )
}

/** What a person should know after a crash; null when nothing was left open. */
export function recoveryNotice(projects: readonly ProjectLeftOpen[]): string | null {
  if (projects.length === 0) return null
  const closed = `Tovu-Mallo closed unexpectedly with ${namesOf(projects)} open.`
  const damaged = projects.filter(({ isDamaged }) => isDamaged)
  if (damaged.length === 0)
    return `${closed} Your changes are safe on this device — open the project to recover them.`
  const whose = projects.length === 1 ? 'it' : namesOf(damaged)
  return `${closed} This device’s copy of ${whose} is damaged, so the last changes may be missing — open the project to see what is left.`
}

const namesOf = (projects: readonly UncleanProject[]) =>
  `“${projects.map(({ projectName }) => projectName).join('”, “')}”`
