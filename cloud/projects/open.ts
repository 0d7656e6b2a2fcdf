import type { Cloud } from '../cloud'
import { placeFor, type WantedPlace } from '../files/folders'
import { checkRoom } from '../files/quota'
import { addFile, type FileRow, findFile, liveFile, noSuchFile, streamPathOf } from '../files/records'
import { type Content, findProject, projectOf, type ProjectRow, saveProject } from './records'
import { filesNamedIn, type MediaRef, parseDocument, type ProjectDocument, readDocument } from './document'

/** A project as the editor opens it. */
export async function openProject(cloud: Cloud, workspaceId: string, id: string) {
  const file = findFile(cloud, workspaceId, id)
  if (!file) return openShared(cloud, workspaceId, id)
  const project = await projectOf(cloud, file)
  const document = { ...(await readDocument(cloud, file)), projectName: project.name }
  if (missingMediaOf(cloud, workspaceId, document).length === 0)
    return openedOwn(cloud, file, project, document)

  // Somebody else's project file that was uploaded among the files: from now on it names the copies.
  const { content, copiedMedia } = await withCopies(cloud, workspaceId, document)
  const { contentHash: baseHash } = project
  await saveProject(cloud, workspaceId, id, { clientId: '', baseHash, visibility: null, content })
  const saved = liveFile(cloud, workspaceId, id)
  return { ...openedOwn(cloud, saved, await projectOf(cloud, saved), content), copiedMedia }
}

function openedOwn(cloud: Cloud, file: FileRow, { visibility, contentHash }: ProjectRow, content: Content) {
  const updatedAt = new Date(file.updatedAt).toISOString()
  return {
    fileId: file.id,
    foreign: false,
    visibility,
    contentHash,
    updatedAt,
    ...opened(cloud, file.workspaceId, content),
  }
}

/** A project file from a device. */
export const openUploaded = (cloud: Cloud, workspaceId: string, content: string) =>
  openForeign(cloud, workspaceId, parseDocument(content))

function opened(cloud: Cloud, workspaceId: string, content: Content) {
  const { projectName, exportSettings, composition, mediaRefs } = content
  const media = mediaRefs.map(ref => mediaRecord(ref, findFile(cloud, workspaceId, ref.orgFileId)))
  return { projectName, exportSettings, composition, media }
}

/** What the editor learns of a file that a project uses. */
export function mediaRecord(ref: MediaRef, file: FileRow | undefined) {
  return {
    orgFileId: ref.orgFileId,
    displayName: file?.displayName ?? ref.displayName ?? 'clip',
    mimeType: file?.mimeType ?? ref.mimeType ?? 'video/mp4',
    sizeBytes: file?.size ?? 0,
    streamPath: file ? streamPathOf(file) : null,
    missing: !file,
  }
}

/** A project that its owner made public, opened from another workspace. */
async function openShared(cloud: Cloud, workspaceId: string, id: string) {
  const file = cloud.db.get<FileRow>(
    `SELECT files.* FROM files JOIN projects ON projects.id = files.id
     WHERE files.id = ? AND visibility = 'public' AND deletedAt IS NULL`,
    id,
  )
  if (!file) throw noSuchFile()
  const document = await readDocument(cloud, file)
  const projectName = findProject(cloud, id)?.name ?? document.projectName
  return openForeign(cloud, workspaceId, { ...document, projectName })
}

/** A project that belongs to no workspace until the editor first saves it. */
async function openForeign(cloud: Cloud, workspaceId: string, document: ProjectDocument) {
  const { content, copiedMedia } = await withCopies(cloud, workspaceId, document)
  return {
    fileId: null,
    foreign: true,
    visibility: 'org_only',
    contentHash: null,
    updatedAt: null,
    copiedMedia,
    ...opened(cloud, workspaceId, content),
  }
}

/** Copies the media that the document needs into the workspace. Answers a document that names the copies. */
async function withCopies(cloud: Cloud, workspaceId: string, document: ProjectDocument) {
  const shared = missingMediaOf(cloud, workspaceId, document)
  const uncopied = shared.filter(({ blob }) => !earlierCopy(cloud, workspaceId, blob))
  const bytes = uncopied.reduce((total, { size }) => total + size, 0)
  await checkRoom(cloud, workspaceId, bytes) // for all of it, before any of it is there
  let text = JSON.stringify(document)
  // Among the files: the projects' own folder shows no media, so a folder of it would look empty there.
  const folderPath = `Shared media/${document.projectName.replaceAll('/', '-')}`
  for (const source of shared)
    text = text.replaceAll(source.id, (await copyInto(cloud, workspaceId, source, { folderPath })).id)
  const isForeign = (source: FileRow) => source.workspaceId !== workspaceId
  return { content: parseDocument(text), copiedMedia: uncopied.filter(isForeign).length }
}

/** What the document names and the workspace lacks, as far as it may have it. */
function missingMediaOf(cloud: Cloud, workspaceId: string, document: ProjectDocument): FileRow[] {
  const named = new Set([
    ...document.mediaRefs.map(ref => ref.orgFileId),
    ...filesNamedIn(document.composition),
  ])
  const missing = [...named].filter(id => !findFile(cloud, workspaceId, id))
  return missing.flatMap(id => publicMedia(cloud, id) ?? binnedWithProject(cloud, workspaceId, id) ?? [])
}

/** A file that a public project of its own workspace uses. Whatever else a document may name stays private. */
function publicMedia(cloud: Cloud, id: string): FileRow | undefined {
  return cloud.db.get(
    `SELECT media.* FROM files AS media
     JOIN projectMedia ON projectMedia.fileId = media.id
     JOIN projects ON projects.id = projectId AND visibility = 'public'
     JOIN files AS project ON project.id = projectId AND project.workspaceId = media.workspaceId
     WHERE media.id = ? AND media.deletedAt IS NULL AND project.deletedAt IS NULL`,
    id,
  )
}

/** A file of the workspace that nobody deleted by itself: the project is being opened from a copy kept elsewhere. */
function binnedWithProject(cloud: Cloud, workspaceId: string, id: string): FileRow | undefined {
  return cloud.db.get(
    `SELECT files.* FROM files JOIN folders ON folders.id = folderId AND isBundle
     WHERE files.id = ? AND files.workspaceId = ? AND files.deletedAt = folders.deletedAt`,
    id,
    workspaceId,
  )
}

type CopySource = Pick<FileRow, 'blob' | 'displayName' | 'mimeType' | 'size'>

/** The file in another workspace; what was copied there before is used again. */
export async function copyInto(
  cloud: Cloud,
  workspaceId: string,
  source: CopySource,
  wanted: WantedPlace,
): Promise<FileRow> {
  const earlier = earlierCopy(cloud, workspaceId, source.blob)
  if (earlier) return earlier
  await checkRoom(cloud, workspaceId, source.size)
  const blob = await cloud.blobs.duplicate(source.blob)
  const { displayName, mimeType, size } = source
  const place = placeFor(cloud, workspaceId, wanted)
  return addFile(cloud, { ...place, workspaceId, displayName, mimeType, size, blob, copiedFrom: source.blob })
}

function earlierCopy(cloud: Cloud, workspaceId: string, blob: string): FileRow | undefined {
  return cloud.db.get(
    'SELECT * FROM files WHERE workspaceId = ? AND copiedFrom = ? AND deletedAt IS NULL',
    workspaceId,
    blob,
  )
}
