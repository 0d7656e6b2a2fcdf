import type { OrgFolder } from '../../../services/filesApi'
import { isProjectsFolder } from '../../../services/project/library/libraryFolders'

interface LocationRow {
  id: string
  name: string
  /** Folders above it. */
  depth: number
}

const DEEPEST = 12

/** The folders that a video can be put into. A project's own one is none: it is deleted with the project. */
export function locationRows(folders: readonly OrgFolder[]): LocationRow[] {
  const byId = new Map(folders.map(folder => [folder.id, folder]))
  const above = (folder: OrgFolder): OrgFolder[] => {
    const found: OrgFolder[] = []
    let parent = byId.get(folder.parentFolderId ?? '')
    while (parent && found.length < DEEPEST) {
      found.push(parent)
      parent = byId.get(parent.parentFolderId ?? '')
    }
    return found
  }
  const isProject = ({ kind }: OrgFolder) => kind === 'video_project'
  const home = folders.find(isProjectsFolder)
  return folders
    .filter(folder => folder !== home && !isProject(folder) && !above(folder).some(isProject))
    .map(folder => ({ id: folder.id, name: folder.name, depth: above(folder).length }))
    .sort((a, b) => a.name.localeCompare(b.name))
}
