import type { Cloud } from '../cloud'
import { placeFor, type WantedPlace } from '../files/folders'
import { checkRoom } from '../files/quota'
import { addFile, type FileRow, findFile, noSuchFile, streamPathOf } from '../files/records'
import { type Content, findProject, projectOf } from './records'
import { filesNamedIn, type MediaRef, parseDocument, readDocument } from './document'

/** A project as the editor opens it. */
export async function openProject(cloud: Cloud, workspaceId: string, id: string) {
  const file = findFile(cloud, workspaceId, id)
  if (!file) return openShared(cloud, workspaceId, id)
  const { name, visibility, contentHash } = await projectOf(cloud, file)
  const content = { ...(await readDocument(cloud, file)), projectName: name }
  const updatedAt = new Date(file.updatedAt).toISOString()
  return {
    fileId: id,
    foreign: false,
    visibility,
    contentHash,
    updatedAt,
    ...opened(cloud, workspaceId, content),
  }
}

/** A project file from a device: it belongs to no workspace until the editor first saves it. */
export function openUploaded(cloud: Cloud, workspaceId: string, content: string) {
  return { ...unsaved, ...opened(cloud, workspaceId, parseDocument(content)) }
}

const unsaved = { fileId: null, foreign: true, visibility: 'org_only', contentHash: null, updatedAt: null }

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

/**
 * A project that its owner made public, opened from another workspace: the caller gets a copy of its media
 * and a document that names the copies.
 */
async function openShared(cloud: Cloud, workspaceId: string, id: string) {
  const file = cloud.db.get<FileRow>(
    `SELECT files.* FROM files JOIN projects ON projects.id = files.id
     WHERE files.id = ? AND visibility = 'public' AND deletedAt IS NULL`,
    id,
  )
  if (!file) throw noSuchFile()
  const document = await readDocument(cloud, file)
  const named = new Set([
    ...document.mediaRefs.map(ref => ref.orgFileId),
    ...filesNamedIn(document.composition),
  ])
  const media = [...named].flatMap(mediaId => findFile(cloud, file.workspaceId, mediaId) ?? [])
  let text = JSON.stringify(document)
  const folderPath = `Video Projects/${document.projectName.replaceAll('/', '-')} – shared media`
  for (const source of media)
    text = text.replaceAll(source.id, (await copyInto(cloud, workspaceId, source, { folderPath })).id)
  const projectName = findProject(cloud, id)?.name ?? document.projectName
  return { ...unsaved, ...opened(cloud, workspaceId, { ...parseDocument(text), projectName }) }
}

type CopySource = Pick<FileRow, 'blob' | 'displayName' | 'mimeType' | 'size'>

/** The file in another workspace; what was copied there before is used again. */
export async function copyInto(
  cloud: Cloud,
  workspaceId: string,
  source: CopySource,
  wanted: WantedPlace,
): Promise<FileRow> {
  const earlier = cloud.db.get<FileRow>(
    'SELECT * FROM files WHERE workspaceId = ? AND copiedFrom = ? AND deletedAt IS NULL',
    workspaceId,
    source.blob,
  )
  if (earlier) return earlier
  await checkRoom(cloud, workspaceId, source.size)
  const blob = await cloud.blobs.duplicate(source.blob)
  const { displayName, mimeType, size } = source
  const place = placeFor(cloud, workspaceId, wanted)
  return addFile(cloud, { ...place, workspaceId, displayName, mimeType, size, blob, copiedFrom: source.blob })
}
