/*
 * Copies projects and folders by reading them from the cloud and asking it to make new ones. For a
 * folder, the new folder comes first and its entries follow one by one, projects directly and
 * folders by recursion. An error text passes up through the levels and ends the work, while what
 * was made until then stays.
 */
import { FilesApi } from '../../filesApi'
import { scrubErrorMessage } from '../../scrubErrorMessage'
import { VideoEditorApi } from '../../videoEditorApi'
import { withOwnMainLayer } from '../draftIdentity'
import { listingOf, type LibraryEntry } from './libraryEntry'

/**
 * The chosen folder has depth 0 and only a greater depth than this is refused, so 13 levels are
 * copied and the fourteenth ends the copy.
 */
const deepestCopy = 12

/** Null, or why it failed. */
export async function copyProject(
  orgId: string,
  entry: LibraryEntry,
  folderId: string,
  name: string,
): Promise<string | null> {
  const opened = await VideoEditorApi.openProject(orgId, entry.id)
  if (!opened.data?.composition) return `Could not read “${entry.name}”.`
  const { visibility, composition, exportSettings, media = [] } = opened.data
  // The media files are not duplicated: the new project refers to the same file ids, without those
  // marked as missing.
  const created = await VideoEditorApi.createProject(orgId, {
    projectName: name,
    scopeType: 'org',
    scopeId: null,
    folderId,
    visibility,
    composition: withOwnMainLayer(composition),
    exportSettings: exportSettings ?? {},
    mediaRefs: media
      .filter(item => !item.missing)
      .map(({ orgFileId, displayName = 'clip', mimeType = 'video/mp4', sizeBytes = 0 }) => ({
        orgFileId,
        displayName,
        mimeType,
        sizeBytes,
      })),
  })
  // Success is judged by the id of the new file, not by the status.
  return created.data?.fileId ? null : scrubErrorMessage(created.error) || couldNotCopy(entry)
}

/** Copies a folder with all folders and projects below it; the first failure ends it. */
export async function copyFolder(
  orgId: string,
  folder: LibraryEntry,
  parentFolderId: string,
  name: string,
  depth = 0,
): Promise<string | null> {
  if (depth > deepestCopy) return 'That folder is nested too deeply to copy.'
  // Listed first: a copy made inside its own source must not copy itself.
  const [folders, files] = await Promise.all([
    FilesApi.listFolders(orgId, { scope: 'org', parentFolderId: folder.id }),
    FilesApi.list(orgId, { scope: 'org', folderId: folder.id, recursive: false }),
  ])
  // Both listings must be there before the target is made, so a folder that cannot be read leaves
  // no empty copy.
  if (!folders.data || !files.data)
    return scrubErrorMessage(folders.error ?? files.error) || couldNotCopy(folder)
  const created = await FilesApi.createFolder(orgId, { scope: 'org', parentFolderId, name })
  const target = created.data?.folder?.id
  if (!target) return scrubErrorMessage(created.error) || couldNotCopy(folder)
  for (const entry of listingOf(folders.data.folders, files.data.files)) {
    const error =
      entry.kind === 'folder'
        ? await copyFolder(orgId, entry, target, entry.name, depth + 1)
        : await copyProject(orgId, entry, target, entry.name)
    if (error) return error
  }
  return null
}

const couldNotCopy = (entry: LibraryEntry) => `Could not copy “${entry.name}”.`
