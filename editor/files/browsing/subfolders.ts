import { isImageFile } from '../../services/fileKinds'
import type { FileManagerFile, FolderPreview } from '../fileRecords'

interface FolderContents {
  /** Files in the folder and below it. */
  count: number
  /** Of the first files that lie in the folder itself. */
  previews: FolderPreview[]
}

const PREVIEWS = 3

/** What lies in each direct subfolder that holds a file. `prefix` is the parent's path with its "/"; empty at the root. */
export function contentsOfSubfolders(
  files: readonly FileManagerFile[],
  prefix: string,
): Map<string, FolderContents> {
  const contents = new Map<string, FolderContents>()
  for (const file of files) {
    const name = nameBelow(file.folder, prefix)
    if (!name) continue
    const folder = contents.get(name) ?? { count: 0, previews: [] }
    contents.set(name, folder)
    folder.count++
    const isInside = file.folder?.length === prefix.length + name.length
    if (isInside && folder.previews.length < PREVIEWS) folder.previews.push(previewOf(file))
  }
  return contents
}

/** The first folder name of a path after the prefix; empty when the path doesn't lead below it. */
export function nameBelow(path: string | null, prefix: string): string {
  if (!path?.startsWith(prefix)) return ''
  const end = path.indexOf('/', prefix.length)
  return end < 0 ? path.slice(prefix.length) : path.slice(prefix.length, end)
}

const previewOf = (file: FileManagerFile): FolderPreview => ({
  fileName: file.fileName,
  thumbnailUrl: thumbnailOf(file),
})

/** The service's small picture or, where it made none, a picture itself. */
export function thumbnailOf(file: FileManagerFile): string | undefined {
  if (file.thumbnailUrl) return file.thumbnailUrl
  return isImageFile(file.fileName, file.fileType) ? file.fileUrl || undefined : undefined
}
