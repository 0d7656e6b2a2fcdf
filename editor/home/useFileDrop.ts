import { useOutsideDrop } from '../files/views/useOutsideDrop'
import type { PreparedFile } from '../services/project/library/droppedFiles'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'

/** A new project that begins with one media file. */
export type StartFromRequest = Exclude<PreparedFile, { error: string }>

/** Media dropped from outside the application starts a project. */
export function useFileDrop(
  library: ProjectLibrary,
  start: (request: StartFromRequest) => void,
  isTaken: () => boolean,
) {
  return useOutsideDrop(async ([file, ...others]) => {
    if (!file || !isTaken()) return
    library.error.value =
      others.length > 0 ? 'Drop one file at a time — each one starts its own project.' : ''
    const prepared = await library.prepareDroppedFile(file)
    if ('error' in prepared) library.error.value = prepared.error
    else start(prepared)
  })
}
