/*
 * Turns an order into one request that files a cloud video in the workspace, then reports the
 * outcome. The request either replaces the edited file or creates a new one, and the versions
 * travel along in it. On success the order's video takes on the id of the filed copy, which later
 * steps of the same delivery use.
 */
import { scrubErrorMessage } from '../../../services/scrubErrorMessage'
import { VideoEditorApi } from '../../../services/videoEditorApi'
import type { FileExport } from '../../../services/videoEditorRecords'
import { canReplace } from '../exportDestinations'
import { aspectSuffix } from '../exportResult'
import { workspaceFileName, type DeliveryOrder } from './order'
import type { Report } from './report'

/** Puts a video that the cloud has already among the workspace's files, or in the place of the one being edited. */
export async function fileRender(order: DeliveryOrder, report: Report): Promise<void> {
  const { orgId, rendered } = order
  // Leaves no row behind; deliver calls uploadRender first, which sets the id.
  if (!orgId || !rendered.fileId) return
  const request = requestFor(order, rendered.fileId)
  const { data, error } = await VideoEditorApi.exportToFiles(orgId, request)
  if (!data?.orgFileId) {
    const reason = scrubErrorMessage(error) ?? 'Could not save the file'
    report.add({ key: 'file', ok: false, label: 'Tovu Files', error: reason })
    return
  }
  // deliver publishes after this step with the same order, so the post refers to the filed copy
  // and no longer to the render.
  rendered.fileId = data.orgFileId
  const name = data.fileName ?? request.fileName
  report.add({
    key: 'file',
    ok: true,
    label: request.mode === 'replace' ? `Replaced “${name}”` : `Saved “${name}” to your files`,
    open: { kind: 'cloud-file', orgFileId: data.orgFileId },
  })
  // The versions are keyed by file id here, whereas uploadVersions keys them by aspect.
  for (const { orgFileId, fileName } of data.variantFiles ?? []) {
    report.add({
      key: `file-${orgFileId}`,
      ok: true,
      label: `Saved “${fileName}”`,
      open: { kind: 'cloud-file', orgFileId },
    })
  }
}

function requestFor(order: DeliveryOrder, renderedOrgFileId: string): FileExport {
  const { rendered, destinations, home } = order
  const { file } = destinations
  const target = home.fileTarget
  // The choice alone is not enough: if canReplace refuses the target, the request becomes a new
  // file, with its folder and scope taken from the choice or else from the home.
  const isReplacing = file.mode === 'replace' && canReplace(target, rendered.where)
  return {
    renderedOrgFileId,
    mode: isReplacing ? 'replace' : 'new',
    targetOrgFileId: isReplacing ? (target?.orgFileId ?? null) : null,
    fileName: workspaceFileName(order),
    folderId: isReplacing ? null : (file.folderId ?? home.defaultFolderId),
    scopeType: isReplacing ? null : (file.scopeType ?? home.defaultScopeType),
    scopeId: isReplacing ? null : (file.scopeId ?? home.defaultScopeId),
    variants: rendered.cloudVariants.map(({ orgFileId, aspectKey }) => ({
      orgFileId,
      suffix: aspectSuffix(aspectKey),
    })),
  }
}
