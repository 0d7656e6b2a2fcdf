/*
 * Saves a finished rendering as a file of the workspace, either as a new record or by exchanging
 * the bytes of an existing one. Both ways duplicate the blob, so the rendered file stays and no
 * two records depend on the same name. Variants are saved after the main file, one by one, as new
 * files in the same place.
 */
import { extname } from 'node:path'
import type { Cloud } from '../cloud'
import { type App, fields, listOf, oneOf, text } from '../shapes'
import { placeFor, type WantedPlace } from './folders'
import { checkRoom } from './quota'
import { addFile, type FileRow, liveFile } from './records'

const id = text({ min: 1, max: 100 })

/** Puts a rendered video among the workspace's files, as a new one or in place of the one that was edited. */
export function exportRoutes(app: App, cloud: Cloud): void {
  const body = fields(
    { renderedOrgFileId: id, mode: oneOf('new', 'replace') },
    {
      targetOrgFileId: id,
      fileName: text({ max: 255 }),
      folderId: id,
      scopeType: id,
      scopeId: id,
      variants: listOf(fields({ orgFileId: id, suffix: text({ max: 40 }) })),
    },
  )
  app.post('/video-editor/export/files', { schema: { body } }, async ({ workspaceId, body }) => {
    const rendered = liveFile(cloud, workspaceId, body.renderedOrgFileId)
    const target =
      body.mode === 'replace' ? liveFile(cloud, workspaceId, body.targetOrgFileId ?? '') : undefined
    // When replacing, the target's own row serves as the place, so variants land beside it.
    const place = target ?? { folderId: body.folderId, scope: body.scopeType, scopeId: body.scopeId }
    // Without a name the rendering's own is used up to its last dot: 'trip.final.mp4' gives
    // 'trip.final'. A replaced file keeps its name, and this one then serves the variants.
    const name = body.fileName?.trim() || rendered.displayName.replace(/\.[^.]+$/, '')
    const saved = target
      ? await replaceBytes(cloud, target, rendered)
      : await copyAs(cloud, rendered, place, withExtension(name, rendered))
    const variantFiles: { orgFileId: string; fileName: string }[] = []
    for (const { orgFileId, suffix } of body.variants ?? []) {
      const variant = liveFile(cloud, workspaceId, orgFileId)
      const copy = await copyAs(cloud, variant, place, withExtension(`${name}-${suffix}`, variant))
      variantFiles.push({ orgFileId: copy.id, fileName: copy.displayName })
    }
    return { data: { orgFileId: saved.id, fileName: saved.displayName, variantFiles } }
  })
}

function withExtension(name: string, file: FileRow): string {
  const extension = extname(file.displayName)
  // Case is ignored: for an .mp4 file 'Trip.MP4' stays as it is, while 'Trip.mov' becomes
  // 'Trip.mov.mp4'.
  return name.toLowerCase().endsWith(extension.toLowerCase()) ? name : name + extension
}

async function copyAs(
  cloud: Cloud,
  file: FileRow,
  wanted: WantedPlace,
  displayName: string,
): Promise<FileRow> {
  const { workspaceId, mimeType, size } = file
  const place = placeFor(cloud, workspaceId, wanted)
  // Room is checked before the blob is duplicated, so a refusal leaves no bytes behind.
  await checkRoom(cloud, workspaceId, size)
  const blob = await cloud.blobs.duplicate(file.blob)
  return addFile(cloud, { ...place, workspaceId, displayName, mimeType, size, blob })
}

async function replaceBytes(cloud: Cloud, target: FileRow, source: FileRow): Promise<FileRow> {
  if (target.id === source.id) return target
  // Just the growth needs room: 100 MB in place of 80 MB asks for 20 MB, and a smaller file gives
  // a negative number.
  await checkRoom(cloud, target.workspaceId, source.size - target.size)
  const blob = await cloud.blobs.duplicate(source.blob)
  cloud.db.run(
    'UPDATE files SET blob = ?, size = ?, mimeType = ?, facts = NULL, updatedAt = ? WHERE id = ?',
    blob,
    source.size,
    source.mimeType,
    cloud.now(),
    target.id,
  )
  // The old blob goes after the update, because until then the record still points at it.
  cloud.blobs.remove([target.blob])
  return liveFile(cloud, target.workspaceId, target.id)
}
