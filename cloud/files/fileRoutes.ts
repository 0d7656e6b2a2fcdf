/*
 * Serves the workspace's files over HTTP: listing, upload, reading, changing, the recycle bin and
 * storage usage. Handlers look files up within the caller's workspace before they read or change
 * them. Uploaded bytes are stored before their record is written, while changes that belong
 * together run in one transaction. Moving and renaming go through two helpers that let a project
 * handle itself first and otherwise update the plain record.
 */
import type { Cloud } from '../cloud'
import { moveProject, renameProject } from '../projects/bundle'
import { heicToJpeg, thumbnail } from '../media/pictures'
import { type App, fields, listOf, oneOf, text } from '../shapes'
import { signedFileAddress } from './downloads'
import { receiveForm } from './form'
import { binFiles, binnedFile, binnedFiles, restoreFile } from './bin'
import { eraseBinned, eraseFiles } from './erase'
import { liveFolder, placeFor } from './folders'
import { previewOf } from './preview'
import { checkRoom, storageUsage } from './quota'
import { addFile, type FileRow, fileRecord, findFile, liveFile, mimeTypeOf } from './records'
import { sendFile } from './send'

const id = text({ min: 1, max: 100 })
const fileParams = fields({ file: id })

/** What an upload form may hold besides its file. */
const largestFormFrame = 16 * 1024

/** Listing, reading and changing the workspace's files. */
export function fileRoutes(app: App, cloud: Cloud): void {
  const listing = fields({}, { scope: id, scopeId: id, folderId: id, recursive: oneOf('true', 'false') })
  app.get('/files', { schema: { querystring: listing } }, ({ workspaceId, query }) => {
    // Asking for a folder takes precedence: with a folderId, recursive has no effect and just the
    // files directly in that folder are listed.
    const everywhere = query.recursive === 'true' && !query.folderId
    // IS also matches NULL, where = would not, so a missing folderId lists the files that lie in
    // no folder. The flag goes in as 0 or 1 because SQLite has no booleans; 1 makes the folder
    // condition true for every row.
    const rows = cloud.db.all<FileRow>(
      `SELECT * FROM files WHERE workspaceId = ? AND deletedAt IS NULL AND scope = ? AND scopeId IS ?
       AND (? OR folderId IS ?) ORDER BY displayName COLLATE NOCASE, id`,
      workspaceId,
      query.scope ?? 'org',
      query.scopeId ?? null,
      Number(everywhere),
      query.folderId ?? null,
    )
    // The result isn't used: the call is there to refuse a folder that can't be listed, instead of
    // answering with an empty list.
    if (query.folderId) liveFolder(cloud, workspaceId, query.folderId)
    return { files: rows.map(row => fileRecord(cloud, row)) }
  })

  app.post('/files', async request => {
    const { workspaceId } = request
    // The header counts the whole form, so the allowance for the other fields is taken off:
    // 10,000,000 becomes 9,983,616. This first check comes before the body is read; the room it
    // answers then goes to receiveForm. Without the header the number is negative.
    const sentBytes = Number(request.headers['content-length'] ?? 0) - largestFormFrame
    const room = await checkRoom(cloud, workspaceId, sentBytes)
    const form = await receiveForm(cloud, request, room)
    try {
      // The transaction takes synchronous work, which is why the form is received completely
      // before it begins.
      return cloud.db.atOnce(() => {
        const place = placeFor(cloud, workspaceId, form.fields)
        const { displayName = form.name, category = null } = form.fields
        const mimeType = mimeTypeOf(form.mimeType, form.name)
        const { blob, size } = form
        const file = addFile(cloud, { ...place, workspaceId, displayName, mimeType, size, blob, category })
        return { file: fileRecord(cloud, file) }
      })
    } catch (error) {
      // A rollback undoes the records but not the bytes on disk, so the blob has to be removed
      // here or nothing would ever point at it.
      cloud.blobs.remove([form.blob])
      throw error
    }
  })

  app.get('/files/:file', { schema: { params: fileParams } }, ({ workspaceId, params }) => {
    const file = liveFile(cloud, workspaceId, params.file)
    // The address is signed anew at each request, so its time to expire counts from now.
    return { file: fileRecord(cloud, file), downloadUrl: signedFileAddress(cloud, file) }
  })

  app.route({
    method: ['GET', 'HEAD'],
    url: '/files/:file/stream',
    schema: { params: fileParams },
    handler: (request, reply) =>
      sendFile(cloud, liveFile(cloud, request.workspaceId, request.params.file), request, reply),
  })

  app.get('/files/:file/thumbnail', { schema: { params: fileParams } }, async (request, reply) => {
    const picture = await thumbnail(cloud, liveFile(cloud, request.workspaceId, request.params.file))
    // The browser may keep the picture for a day, 86,400 seconds, but shared caches may not, since
    // it belongs to one workspace.
    return reply.type('image/jpeg').header('cache-control', 'private, max-age=86400').send(picture)
  })

  app.get('/files/:file/jpeg', { schema: { params: fileParams } }, async (request, reply) => {
    const picture = await heicToJpeg(cloud, liveFile(cloud, request.workspaceId, request.params.file))
    return reply.type('image/jpeg').send(picture)
  })

  app.get('/files/:file/preview', { schema: { params: fileParams } }, async ({ workspaceId, params }) => ({
    data: { preview: await previewOf(cloud, liveFile(cloud, workspaceId, params.file)) },
  }))

  const changes = fields({}, { displayName: text({ min: 1, max: 255 }), folderId: id, note: text() })
  app.patch(
    '/files/:file',
    { schema: { params: fileParams, body: changes } },
    ({ workspaceId, params, body }) => {
      // Move, note and name succeed or fail together: when the rename throws, the move is undone
      // too.
      cloud.db.atOnce(() => {
        const file = liveFile(cloud, workspaceId, params.file)
        if (body.folderId !== undefined) moveFile(cloud, file, body.folderId)
        // A missing note falls back to the present one, so the update below can write it in either
        // case.
        const { displayName, note = file.note } = body
        cloud.db.run('UPDATE files SET note = ?, updatedAt = ? WHERE id = ?', note, cloud.now(), file.id)
        if (displayName) renameFile(cloud, file, displayName)
      })
      // Read again, because the row from inside the transaction still has the old values.
      return { file: fileRecord(cloud, liveFile(cloud, workspaceId, params.file)) }
    },
  )

  app.delete('/files/:file', { schema: { params: fileParams } }, ({ workspaceId, params }, reply) => {
    // The lookup makes an unknown file an error here, while binFiles on its own would skip it.
    binFiles(cloud, workspaceId, [liveFile(cloud, workspaceId, params.file).id])
    return reply.status(204).send()
  })

  const fileIds = listOf(id)
  app.post('/files/bulk-delete', { schema: { body: fields({ fileIds }) } }, ({ workspaceId, body }) => {
    // Ids that are no longer found are skipped. That matters when a project in the list has
    // already taken its media to the bin and one of these follows later in the list.
    binFiles(cloud, workspaceId, body.fileIds)
    return { ok: true }
  })

  app.post(
    '/files/bulk-move',
    { schema: { body: fields({ fileIds }, { folderId: id }) } },
    ({ workspaceId, body }) => {
      // One file that can't be moved undoes the moves before it. Without a folderId the files end
      // up in no folder.
      cloud.db.atOnce(() => {
        for (const file of body.fileIds)
          moveFile(cloud, liveFile(cloud, workspaceId, file), body.folderId ?? null)
      })
      return { ok: true }
    },
  )

  app.get('/files/recycle-bin', ({ workspaceId }) => ({
    files: binnedFiles(cloud, workspaceId).map(file => fileRecord(cloud, file)),
  }))

  app.post('/files/recycle-bin/empty', ({ workspaceId }) => {
    // Without a time limit everything in the bin goes, however recently it was put there.
    eraseBinned(cloud, workspaceId)
    return { ok: true }
  })

  app.post('/files/:file/restore', { schema: { params: fileParams } }, ({ workspaceId, params }) => {
    // A file that came back with its project before its turn is fine already.
    if (!findFile(cloud, workspaceId, params.file))
      restoreFile(cloud, binnedFile(cloud, workspaceId, params.file))
    // Looked up again, since restoring may have put the file into another folder than the one it
    // was deleted from.
    return { file: fileRecord(cloud, liveFile(cloud, workspaceId, params.file)) }
  })

  app.delete('/files/:file/permanent', { schema: { params: fileParams } }, ({ workspaceId, params }) => {
    // The lookup finds binned files alone, so a file still in use can't be erased without going
    // through the bin first.
    eraseFiles(cloud, [binnedFile(cloud, workspaceId, params.file)])
    return { ok: true }
  })

  app.get('/storage/usage', async ({ workspaceId }) => ({ data: await storageUsage(cloud, workspaceId) }))
}

/** A project moves and is renamed together with the folder of its media. */
function moveFile(cloud: Cloud, file: FileRow, folderId: string | null): void {
  // The folder is checked before anything is written, for projects and plain files alike.
  if (folderId) liveFolder(cloud, file.workspaceId, folderId)
  // When moveProject answers true the move is done, and the plain update below must not run as
  // well.
  if (moveProject(cloud, file, folderId)) return
  cloud.db.run('UPDATE files SET folderId = ?, updatedAt = ? WHERE id = ?', folderId, cloud.now(), file.id)
}

function renameFile(cloud: Cloud, file: FileRow, displayName: string): void {
  // A renamed project is announced to the pages that listen to its channel, such as
  // 'org/w1/video-project/f1' for file f1 in workspace w1. Other files are renamed without an
  // event.
  if (renameProject(cloud, file, displayName)) {
    const channel = `org/${file.workspaceId}/video-project/${file.id}`
    return cloud.channels.publish(channel, { type: 'video-project:saved', data: {} })
  }
  // The time of change isn't set here, because the caller has just written it in the same
  // transaction.
  cloud.db.run('UPDATE files SET displayName = ? WHERE id = ?', displayName.trim(), file.id)
}
