/*
 * Plans all copies first, with their new names and folders, and then fetches and uploads them one
 * after another. Names are chosen against the listing as it stands before the first upload.
 * Progress is kept in `copying`, and a file that fails is reported while the rest go on. A
 * selection that holds a video project is refused as a whole, before anything is made.
 */
import { ref } from 'vue'
import { isProjectFile } from '../services/fileKinds'
import { isBundle, pathNames, pathText, type FileManagerFile } from './fileRecords'
import { useFailedUploads } from './flows/useUploads'
import type { OrgFiles } from './listing/useOrgFiles'
import { fetchProtected } from './preview/protectedFile'
import { uniqueFileName, uniqueFolderName } from './views/uniqueNames'

interface Copy {
  file: FileManagerFile
  fileName: string
  /** Path text of the folder that gets it; folders that are missing are made. */
  folder: string | null
}

/** Copies files and folders inside the workspace. The cloud has no way to do it, so their bytes pass through here. */
export function useFileCopies(listing: OrgFiles) {
  /** How far it is, while something is being copied. */
  const copying = ref<{ done: number; count: number } | null>(null)
  const { tell } = useFailedUploads() // many can fail, and their person may be somewhere else by then

  const filesIn = (folder: string | null) =>
    listing.files.value.filter(file => (file.folder || null) === folder).map(({ fileName }) => fileName)

  // Direct children alone: for the parent "A", the path "A/B" gives "B", while "A/B/C" has a name
  // too many. A null parent has depth 0 and compares as the empty text.
  function foldersIn(parent: string | null): string[] {
    const depth = pathNames(parent).length
    return listing.realFolderPaths.value
      .map(path => path.split('/'))
      .filter(names => names.length === depth + 1 && pathText(names.slice(0, depth)) === (parent ?? ''))
      .map(names => names.at(-1) ?? '')
  }

  // Moves each file's folder from the source path to the new one and keeps what follows. With
  // "A/B" copied to "X/B", a file in "A/B/C" goes to "X/B" plus "/C". The "/" in the filter keeps
  // files of a neighbour such as "A/Bc" out.
  function copiesOfFolder(name: string, sourcePath: readonly string[], target: string | null): Copy[] {
    const source = pathText([...sourcePath, name])
    const copied = pathText([...pathNames(target), uniqueFolderName(name, foldersIn(target))])
    return listing.files.value
      .filter(({ folder }) => folder === source || folder?.startsWith(`${source}/`))
      .map(file => ({
        file,
        fileName: file.fileName,
        folder: copied + (file.folder ?? '').slice(source.length),
      }))
  }

  /** Why it failed, for people. */
  async function copyOne({ file, fileName, folder }: Copy): Promise<string | null> {
    // A refused answer and a failed request both end as null, so they give the same message
    // instead of ending the whole run.
    const bytes = await fetchProtected(file.fileUrl)
      .then(answer => (answer.ok ? answer.blob() : null))
      .catch(() => null)
    if (!bytes) return 'It couldn’t be read.'
    // The type in the record comes first; the one that came with the bytes fills in when the
    // record has none.
    const copy = new File([bytes], fileName, { type: file.fileType ?? bytes.type })
    const result = await listing.engineUploadHandler(copy, folder)
    return result.success ? null : result.error
  }

  return {
    copying,
    async copyInto(
      files: readonly FileManagerFile[],
      folderNames: readonly string[],
      sourcePath: readonly string[],
      target: string | null,
    ): Promise<void> {
      // A list of its own that grows with each name given out. Two chosen files can share a name
      // when they come from different folders, and the second must see what the first became.
      const taken = filesIn(target)
      const ofFiles = files.map(file => {
        const fileName = uniqueFileName(file.fileName, taken)
        taken.push(fileName)
        return { file, fileName, folder: target }
      })
      // The file list is read here in full, before any upload. A folder copied into itself
      // therefore doesn't pick up its own copies.
      const ofFolders = folderNames.flatMap(name => copiesOfFolder(name, sourcePath, target))
      const copies = [...ofFiles, ...ofFolders]
      // Looks at the files, also those deep in chosen folders, and at the chosen folders
      // themselves, since a bundle is marked in its folder's record.
      const holdsProject =
        copies.some(({ file }) => isProjectFile(file.fileName)) ||
        folderNames.some(name => isBundle(listing.folderMetaByPath.value[pathText([...sourcePath, name])]))
      if (holdsProject) {
        listing.actionError.value = 'Video projects are copied on the Projects tab.'
        return
      }
      // A folder without any file below it yields no copies, so no upload would bring it into
      // being. It is created by itself instead.
      const isEmpty = (name: string) => copiesOfFolder(name, sourcePath, target).length === 0
      for (const name of folderNames.filter(isEmpty)) {
        await listing.handleCreateFolder(pathNames(target), uniqueFolderName(name, foldersIn(target)))
      }
      if (copies.length === 0) return
      copying.value = { done: 0, count: copies.length }
      // One at a time, so the bytes of one file are fetched and sent before the next is read.
      for (const copy of copies) {
        const failure = await copyOne(copy)
        if (failure) tell(copy.fileName, failure)
        // Failed files count as done too, so that the progress reaches its end.
        copying.value.done++
      }
      copying.value = null
    },
  }
}
