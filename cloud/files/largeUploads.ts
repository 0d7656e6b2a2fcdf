/*
 * Takes in files too large for one request, as numbered parts written straight to their position
 * on the disk. Beginning checks the room, stores an upload row and hands out a signed address per
 * part; each part that arrives leaves a row with an etag, and completing compares those rows with
 * the client's list before the file is added. The upload row ties the steps together: its fileId
 * is null while parts may still come and names the file afterwards. That makes it possible to
 * resume after a break and to repeat the last step.
 */
import type { Cloud } from '../cloud'
import { Refusal } from '../refusal'
import { type App, digits, fields, listOf, text, wholeNumber } from '../shapes'
import { findFolder, placeFor } from './folders'
import { checkRoom } from './quota'
import { addFile, fileRecord, findFile, mimeTypeOf } from './records'

const megabyte = 1024 ** 2
/**
 * Part sizes start here and grow only when a file would otherwise need more than mostParts.
 */
const smallestPart = 16 * megabyte
const mostParts = 1000
const addressMs = 2 * 3_600_000

/**
 * sizeBytes and partSize are fixed when the upload begins. The number of parts, their offsets and
 * lengths are all worked out from these two, so changing either later would misplace bytes already
 * written.
 */
interface UploadRow {
  id: string
  workspaceId: string
  sizeBytes: number
  partSize: number
  category: string | null
  fileId: string | null
}

interface PartRow {
  partNumber: number
  etag: string
}

const id = text({ min: 1, max: 100 })
const name = text({ min: 1, max: 255 })
const place = { scope: id, scopeId: id, folderId: id, folderPath: text(), mimeType: text() }
/**
 * Both carry the same id, as the first answer shows; the routes look only at uploadId.
 */
const session = { key: id, uploadId: id }

/** Uploads in parts that can be sent side by side and resumed after a break. */
export function largeUploadRoutes(app: App, cloud: Cloud): void {
  const start = fields({ displayName: name, sizeBytes: wholeNumber({ min: 1 }) }, { ...place, category: id })
  app.post('/files/large-upload/initiate', { schema: { body: start } }, async ({ workspaceId, body }) => {
    const { sizeBytes, category = null } = body
    placeFor(cloud, workspaceId, { folderId: body.folderId }) // refuse a missing folder now, not after the last part
    await checkRoom(cloud, workspaceId, sizeBytes)
    // Rounded up to whole megabytes. 33 megabytes would need 1 per part and get the minimum of 16;
    // 20480 megabytes need 20.48 and get 21, which makes 976 parts.
    const partSize = Math.max(smallestPart, Math.ceil(sizeBytes / mostParts / megabyte) * megabyte)
    const upload = { id: crypto.randomUUID(), workspaceId, sizeBytes, partSize, category, fileId: null }
    // The disk comes first: if it fails, no row is left behind for an upload that can't take any
    // parts.
    await cloud.blobs.beginUpload(upload.id, sizeBytes)
    cloud.db.insert('uploads', { ...upload, createdAt: cloud.now() })
    return { key: upload.id, uploadId: upload.id, partSize, parts: addresses(cloud, upload, []) }
  })

  app.post(
    '/files/large-upload/status',
    { schema: { body: fields(session, { sizeBytes: wholeNumber() }) } },
    ({ workspaceId, body }) => {
      const upload = findUpload(cloud, workspaceId, body.uploadId)
      // A different size means the client has picked another file, and resuming would mix the two.
      // Without a size this check is skipped.
      const isOther = upload && body.sizeBytes != null && body.sizeBytes !== upload.sizeBytes
      // The upload was completed, but its file can no longer be found, so the client is told to
      // start afresh.
      const isGone = upload?.fileId && !findFile(cloud, workspaceId, upload.fileId)
      if (!upload || isOther || isGone) return { alive: false, parts: [], uploaded: [] }
      const uploaded = partsOf(cloud, upload.id)
      return { alive: true, partSize: upload.partSize, parts: addresses(cloud, upload, uploaded), uploaded }
    },
  )

  const finish = fields(
    { ...session, parts: listOf(fields({ partNumber: wholeNumber({ min: 1 }), etag: text() })) },
    { ...place, displayName: name },
  )
  app.post('/files/large-upload/complete', { schema: { body: finish } }, async ({ workspaceId, body }) => {
    const upload = findUpload(cloud, workspaceId, body.uploadId)
    if (!upload) throw noSuchUpload()
    const done = upload.fileId && findFile(cloud, workspaceId, upload.fileId)
    if (done) return { file: fileRecord(cloud, done) } // asked again because the first answer was lost
    checkParts(upload, partsOf(cloud, upload.id), body.parts)
    // Awaited before the database step, whose callback runs without waiting for anything.
    const blob = await cloud.blobs.finishUpload(upload.id)
    const { displayName } = body
    // If the folder has vanished during the upload, the id is dropped and placeFor goes by path
    // and scope, so the bytes sent are not lost to a 404.
    const folderId = body.folderId && findFolder(cloud, workspaceId, body.folderId)?.id // it may be gone by now
    const file = cloud.db.atOnce(() => {
      const added = addFile(cloud, {
        ...placeFor(cloud, workspaceId, { ...body, folderId }),
        workspaceId,
        displayName: displayName ?? 'Upload',
        mimeType: mimeTypeOf(body.mimeType, displayName ?? ''),
        size: upload.sizeBytes,
        blob,
        category: upload.category,
      })
      // Marks the upload as finished together with adding the file. Without this a repeated
      // request would not find the file and would go through finishing again.
      cloud.db.run('UPDATE uploads SET fileId = ? WHERE id = ?', added.id, upload.id)
      return added
    })
    return { file: fileRecord(cloud, file) }
  })

  app.post('/files/large-upload/abort', { schema: { body: fields(session) } }, ({ workspaceId, body }) => {
    const upload = findUpload(cloud, workspaceId, body.uploadId)
    // A finished upload is left alone, since its file is in use. An unknown one gets the same
    // answer, so aborting twice does no harm.
    if (upload && !upload.fileId) dropUpload(cloud, upload.id)
    return { ok: true }
  })
}

/** Where the parts themselves go; the signed address alone gives the right to write one. */
export function uploadPartRoutes(app: App, cloud: Cloud): void {
  // This changes the whole app instance passed in, so routes that expect parsed bodies must not
  // share it.
  app.removeAllContentTypeParsers()
  app.addContentTypeParser('*', (_request, _payload, done) => done(null)) // the handler reads the bytes itself

  app.put(
    '/uploads/:upload/:part',
    {
      schema: {
        params: fields({ upload: id, part: digits }),
        querystring: fields({ expires: digits, signature: text() }),
      },
    },
    async (request, reply) => {
      const { upload: uploadId, part } = request.params
      const { expires, signature } = request.query
      const partNumber = Number(part)
      // The signature covers upload, part and expiry, so none of them can be altered in the
      // address. It is checked before the database is asked.
      if (!cloud.signer.holds(signature, 'part', uploadId, partNumber, Number(expires)))
        throw new Refusal(403, 'This upload address is not valid.')
      if (Number(expires) < cloud.now()) throw new Refusal(403, 'This upload address has expired.')
      // Once a file has been made of the upload no more parts are accepted, even while their
      // addresses still run.
      const upload = cloud.db.get<UploadRow>(
        'SELECT * FROM uploads WHERE id = ? AND fileId IS NULL',
        uploadId,
      )
      if (!upload) throw noSuchUpload()
      // For 33 megabytes in parts of 16, part 3 starts at 32 and has min(16, 33 - 32) = 1
      // megabyte.
      const offset = (partNumber - 1) * upload.partSize
      const length = Math.min(upload.partSize, upload.sizeBytes - offset)
      // Checked before anything is written, as a longer body would run into the next part. A
      // missing header becomes NaN, which equals no length, and is refused too.
      if (Number(request.headers['content-length']) !== length)
        throw new Refusal(400, `Part ${partNumber} must have ${length} bytes.`)
      // When a part is sent again its old row goes first. If the new bytes break off halfway, the
      // part counts as missing and not as complete under its old etag.
      cloud.db.run('DELETE FROM uploadParts WHERE uploadId = ? AND partNumber = ?', uploadId, partNumber)
      await cloud.blobs.receivePart(uploadId, offset, request.raw)
      // Random, not worked out from the bytes: it tells one arrival of a part from another, so a
      // list holding the etag of an earlier arrival is refused at the end.
      const etag = `"${crypto.randomUUID()}"`
      cloud.db.run('INSERT OR REPLACE INTO uploadParts VALUES (?, ?, ?)', uploadId, partNumber, etag)
      return reply.header('etag', etag).send()
    },
  )
}

export function dropUpload(cloud: Cloud, id: string): void {
  cloud.db.run('DELETE FROM uploads WHERE id = ?', id)
  cloud.blobs.dropUpload(id)
}

/**
 * Asks for the workspace as well, so an upload of another one looks like one that doesn't exist.
 */
function findUpload(cloud: Cloud, workspaceId: string, uploadId: string): UploadRow | undefined {
  return cloud.db.get('SELECT * FROM uploads WHERE id = ? AND workspaceId = ?', uploadId, workspaceId)
}

function partsOf(cloud: Cloud, uploadId: string): PartRow[] {
  return cloud.db.all(
    'SELECT partNumber, etag FROM uploadParts WHERE uploadId = ? ORDER BY partNumber',
    uploadId,
  )
}

/** Fresh addresses for the parts that have not arrived. */
function addresses(cloud: Cloud, upload: UploadRow, arrived: PartRow[]) {
  // One time for all addresses of this answer. A client that needs longer asks for the status and
  // gets new ones.
  const expires = cloud.now() + addressMs
  const known = new Set(arrived.map(part => part.partNumber))
  // Rounded up so that the rest gets a part of its own: 33 / 16 makes 3.
  const count = Math.ceil(upload.sizeBytes / upload.partSize)
  const missing = Array.from({ length: count }, (_, index) => index + 1).filter(part => !known.has(part))
  return missing.map(partNumber => {
    // The values and their order must match the check in uploadPartRoutes, or no address would be
    // accepted.
    const signature = cloud.signer.sign('part', upload.id, partNumber, expires)
    const address = `${cloud.baseUrl}/uploads/${upload.id}/${partNumber}`
    return { partNumber, url: `${address}?expires=${expires}&signature=${signature}` }
  })
}

/**
 * The stored rows decide, and the client's list has to agree with them. Its order doesn't matter,
 * because etags are looked up by part number. The count catches parts that never came, the
 * comparison those sent again since.
 */
function checkParts(upload: UploadRow, arrived: PartRow[], given: PartRow[]): void {
  const etags = new Map(given.map(part => [part.partNumber, part.etag]))
  const isWhole =
    arrived.length === Math.ceil(upload.sizeBytes / upload.partSize) &&
    arrived.every(part => etags.get(part.partNumber) === part.etag)
  if (!isWhole) throw new Refusal(400, 'Some parts of this upload have not arrived. Upload the file again.')
}

const noSuchUpload = () => new Refusal(404, 'This upload no longer exists. Start it again.')
