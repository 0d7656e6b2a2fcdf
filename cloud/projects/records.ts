/*
 * Keeps a project in step across its stored document, its file row, its project row and the list
 * of media it uses. Creating and saving both write the document first, then change the rows in one
 * `atOnce` step, and finally remove whichever document is no longer wanted. Creating a project and
 * taking in an uploaded one meet in `register`, and every way in ends in `noteMedia`, so the media
 * list follows the content.
 */
import type { Cloud } from '../cloud'
import { bringBackMedia } from '../files/bin'
import { addFolder, freeFolderName, placeFor, type WantedPlace } from '../files/folders'
import { addFile, type FileRow, liveFile } from '../files/records'
import { Refusal } from '../refusal'
import { projectFileName, renameProject } from './bundle'
import { contentHashOf, filesNamedIn, newDocument, type ProjectDocument, readDocument } from './document'

const projectType = 'application/x-tovu-mallo-project'
const projectsFolder = 'Video Projects'

/**
 * `id` is the id of the project's file. `bundleId` is null for a project that was taken in from an
 * upload, and `contentHash` covers the composition only, not the name or the media references.
 */
export interface ProjectRow {
  id: string
  bundleId: string | null
  name: string
  visibility: string
  contentHash: string
}

export type Content = Omit<ProjectDocument, 'format' | 'version'>

interface NewProject {
  workspaceId: string
  visibility: string
  place: WantedPlace
  content: Content
  /** Files uploaded for this project, which from now on lie with it. */
  adopt?: string[]
}

export async function createProject(cloud: Cloud, project: NewProject): Promise<ProjectRow> {
  const { workspaceId, visibility, content, adopt = [] } = project
  const { blob, size } = await writeDocument(cloud, content)
  try {
    return cloud.db.atOnce(() => {
      // A chosen folder wins; without one the project goes below the common folder.
      const wanted = project.place.folderId ? project.place : { ...project.place, folderPath: projectsFolder }
      const place = placeFor(cloud, workspaceId, wanted)
      const name = content.projectName
      const folderName = freeFolderName(cloud, workspaceId, place, name)
      const bundle = addFolder(cloud, workspaceId, place, folderName, true)
      const inside = { ...place, folderId: bundle.id }
      const displayName = projectFileName(name)
      const file = addFile(cloud, { ...inside, workspaceId, displayName, mimeType: projectType, size, blob })
      // Ids of another workspace or of files in the bin match no row and are passed over without
      // an error.
      for (const id of adopt)
        cloud.db.run(
          'UPDATE files SET folderId = ? WHERE id = ? AND workspaceId = ? AND deletedAt IS NULL',
          bundle.id,
          id,
          workspaceId,
        )
      return register(cloud, file, content, { bundleId: bundle.id, visibility })
    })
  } catch (error) {
    // No row points to this document if the step failed, so it would stay behind for good.
    cloud.blobs.remove([blob])
    throw error
  }
}

/** The project of a file. One that came as an upload is taken in when it is first asked for. */
export async function projectOf(cloud: Cloud, file: FileRow): Promise<ProjectRow> {
  const known = findProject(cloud, file.id)
  if (known) return known
  if (!/\.(tmvx|tvpx)$/i.test(file.displayName)) throw new Refusal(422, 'That file is not a video project.')
  const content = await readDocument(cloud, file)
  // Looks again because another request may have taken the file in while this one was reading; a
  // second `register` would insert the same id twice.
  return findProject(cloud, file.id) ?? cloud.db.atOnce(() => takeIn(cloud, file, content))
}

/**
 * A file that already lies in a folder stays there. No bundle is made, so later saves have no
 * folder to touch.
 */
function takeIn(cloud: Cloud, file: FileRow, content: Content): ProjectRow {
  if (file.folderId === null) {
    const { folderId } = placeFor(cloud, file.workspaceId, { ...file, folderPath: projectsFolder })
    cloud.db.run('UPDATE files SET folderId = ? WHERE id = ?', folderId, file.id) // where people look for it
  }
  return register(cloud, file, content, { bundleId: null, visibility: 'org_only' })
}

export function findProject(cloud: Cloud, id: string): ProjectRow | undefined {
  return cloud.db.get('SELECT * FROM projects WHERE id = ?', id)
}

/**
 * A null `baseHash` overwrites whatever is stored, and a null `visibility` leaves the present one
 * as it is.
 */
export interface Save {
  clientId: string
  baseHash: string | null
  visibility: string | null
  content: Content
}

/** Puts a new version in place of the last one, unless that moved on since the client saw it. */
export async function saveProject(cloud: Cloud, workspaceId: string, id: string, save: Save) {
  const { content } = save
  const contentHash = contentHashOf(content.composition)
  // Turns a stale save away before anything is written to storage.
  checkBase(cloud, id, contentHash, save)
  const { blob, size } = await writeDocument(cloud, content)
  const now = cloud.now()
  try {
    const replaced = cloud.db.atOnce(() => {
      const project = checkBase(cloud, id, contentHash, save) // another save may have landed while writing
      // Read before the update, so `file.blob` still names the old document when it is returned
      // below.
      const file = liveFile(cloud, workspaceId, id)
      cloud.db.run('UPDATE files SET blob = ?, size = ?, updatedAt = ? WHERE id = ?', blob, size, now, id)
      cloud.db.run(
        'UPDATE projects SET contentHash = ?, visibility = ? WHERE id = ?',
        contentHash,
        save.visibility ?? project.visibility,
        id,
      )
      if (project.bundleId)
        cloud.db.run('UPDATE folders SET updatedAt = ? WHERE id = ?', now, project.bundleId)
      if (content.projectName !== project.name) renameProject(cloud, file, content.projectName)
      noteMedia(cloud, id, content)
      return file.blob
    })
    // The old document goes only after the rows name the new one; the other way round, a failed
    // step would leave the file without content.
    cloud.blobs.remove([replaced])
  } catch (error) {
    cloud.blobs.remove([blob])
    throw error
  }
  return { contentHash, savedAt: new Date(now).toISOString() }
}

/**
 * Passes when there is no base, when the base is the stored version, or when the new content is
 * what is stored already. With B stored and A as base, saving B again passes and saving C is
 * refused.
 */
function checkBase(cloud: Cloud, id: string, contentHash: string, { baseHash }: Save): ProjectRow {
  const project = findProject(cloud, id)
  if (!project) throw new Refusal(404, 'That project no longer exists.')
  if (baseHash === null || baseHash === project.contentHash) return project
  if (contentHash === project.contentHash) return project
  const updatedAt = cloud.db.get<{ updatedAt: number }>(
    'SELECT updatedAt FROM files WHERE id = ?',
    id,
  )?.updatedAt
  throw new Refusal(409, 'This project changed somewhere else.', {
    code: 'stale_write',
    serverHash: project.contentHash,
    serverUpdatedAt: new Date(updatedAt ?? 0).toISOString(),
  })
}

/**
 * Counts bytes and not characters: 'é' has length 1 but takes 2 bytes in UTF-8.
 */
async function writeDocument(cloud: Cloud, content: Content) {
  const written = JSON.stringify(newDocument(content))
  return { blob: await cloud.blobs.write(written), size: Buffer.byteLength(written) }
}

function register(
  cloud: Cloud,
  file: FileRow,
  content: Content,
  of: { bundleId: string | null; visibility: string },
): ProjectRow {
  cloud.db.insert('projects', {
    id: file.id,
    bundleId: of.bundleId,
    name: content.projectName,
    visibility: of.visibility,
    contentHash: contentHashOf(content.composition),
  })
  noteMedia(cloud, file.id, content)
  const project = findProject(cloud, file.id)
  if (!project) throw new Error(`project ${file.id} was not kept`)
  return project
}

/**
 * Rewrites the whole list on each save, so a file that is no longer named is let go. The set gives
 * a file named in both the references and the composition one row. Each named file is also offered
 * to `bringBackMedia`, which is how binned footage returns with a project that uses it.
 */
function noteMedia(cloud: Cloud, projectId: string, { mediaRefs, composition }: Content): void {
  const ids = new Set([...mediaRefs.map(ref => ref.orgFileId), ...filesNamedIn(composition)])
  cloud.db.run('DELETE FROM projectMedia WHERE projectId = ?', projectId)
  for (const fileId of ids) {
    cloud.db.insert('projectMedia', { projectId, fileId })
    bringBackMedia(cloud, projectId, fileId)
  }
}
