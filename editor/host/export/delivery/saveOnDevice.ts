import { apiUrl } from '../../../services/requestHeaders'
import { aspectSuffix, type ExportResult } from '../exportResult'
import { sourceUrlOf } from '../renderState'
import { saveVideoToDevice, type SaveStatus } from '../saveToDevice'
import { workspaceFileName, type DeliveryOrder } from './order'
import type { Report } from './report'

/** Saves the video and its further versions on this computer. */
export async function saveOnDevice(order: DeliveryOrder, report: Report): Promise<void> {
  const { rendered, destinations, defaultFileName } = order
  const { extension, localVariants, cloudVariants, missingVariants } = rendered
  // The name beside the folder is that of the workspace file, which the user sees only when there is one.
  const baseName = destinations.file.enabled ? workspaceFileName(order) : defaultFileName

  async function save(key: string, suffix: string, url: string | null): Promise<SaveStatus> {
    const earlier = report.find(key)
    if (earlier) return earlier.isCancelled ? 'cancelled' : 'saved'
    const { status, row } = await saveOne(url, `${baseName}${suffix}.${extension}`, key, extension)
    report.add(row)
    return status
  }

  const versions = [
    ...localVariants.map(({ key, previewUrl }) => ({ key, url: previewUrl ?? null })),
    ...cloudVariants.map(({ aspectKey, streamPath }) => ({
      key: aspectKey,
      url: streamPath ? apiUrl(streamPath) : null,
    })),
  ]
  if ((await save('device', '', sourceUrlOf(rendered))) !== 'cancelled') {
    for (const { key, url } of versions) await save(`device-${key}`, `-${aspectSuffix(key)}`, url)
  }
  for (const key of missingVariants) {
    if (report.find(`device-${key}`)) continue
    report.add({
      key: `device-${key}`,
      ok: false,
      isFinal: true,
      label: `${key} version`,
      error: 'It could not be made',
    })
  }
}

async function saveOne(
  url: string | null,
  name: string,
  key: string,
  extension: string,
): Promise<{ status: SaveStatus; row: ExportResult }> {
  const { status, path, error } = await saveVideoToDevice(url, name, extension)
  const savedName = path?.split(/[\\/]/).at(-1) || name
  const rows: Record<SaveStatus, ExportResult> = {
    saved: {
      key,
      ok: true,
      label: `Saved “${savedName}” to this computer`,
      open: path ? { kind: 'path', path } : undefined,
    },
    cancelled: { key, ok: true, isCancelled: true, label: `Not saved — cancelled (${name})` },
    failed: { key, ok: false, label: name, error: error ?? 'Could not write the file' },
  }
  return { status, row: rows[status] }
}
