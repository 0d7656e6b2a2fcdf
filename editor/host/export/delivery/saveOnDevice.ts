import { cutName } from '../../../../media/fileNames'
import { apiUrl } from '../../../services/requestHeaders'
import { aspectSuffix, type ExportResult } from '../exportResult'
import { sourceUrlOf } from '../renderState'
import { saveVideoToDevice } from '../saveToDevice'
import { workspaceFileName, type DeliveryOrder } from './order'
import type { Report } from './report'

interface DeviceFile {
  /** Of its line in the results. */
  key: string
  name: string
  url: string | null
}

/** Saves the video and its further versions on this computer. Whoever cancels the first is not asked for the rest. */
export async function saveOnDevice(order: DeliveryOrder, report: Report): Promise<void> {
  let isCancelled = false
  for (const file of filesOf(order)) {
    if (report.find(file.key)) continue
    const row: ExportResult = isCancelled ? cancelledRow(file) : await saveFile(file, order)
    isCancelled ||= file.key === 'device' && row.isCancelled === true
    report.add(row)
  }
  for (const aspect of order.rendered.missingVariants) {
    const key = `device-${aspect}`
    if (report.find(key)) continue
    report.add({ key, ok: false, isFinal: true, label: `${aspect} version`, error: 'It could not be made' })
  }
}

/** Asks once more for a single one of the files, by the key of its line. */
export async function saveAgain(order: DeliveryOrder, key: string): Promise<ExportResult> {
  const file = filesOf(order).find(candidate => candidate.key === key)
  if (!file) throw new Error(`There is no file for “${key}”.`)
  return saveFile(file, order)
}

function filesOf(order: DeliveryOrder): DeviceFile[] {
  const { rendered, destinations, defaultFileName } = order
  // The name beside the folder is that of the workspace file, which the user sees only when there is one.
  const fullName = destinations.file.enabled ? workspaceFileName(order) : defaultFileName
  const baseName = cutName(fullName, 110, 190) // else the shape would be cut off, and one file replace the other
  const version = (aspect: string, url: string | null): DeviceFile => ({
    key: `device-${aspect}`,
    name: `${baseName}-${aspectSuffix(aspect)}.${rendered.extension}`,
    url,
  })
  return [
    { key: 'device', name: `${baseName}.${rendered.extension}`, url: sourceUrlOf(rendered) },
    ...rendered.localVariants.map(({ key, previewUrl }) => version(key, previewUrl ?? null)),
    ...rendered.cloudVariants.map(({ aspectKey, streamPath }) =>
      version(aspectKey, streamPath ? apiUrl(streamPath) : null),
    ),
  ]
}

async function saveFile(file: DeviceFile, { rendered }: DeliveryOrder): Promise<ExportResult> {
  const { key, name, url } = file
  const { status, path, error } = await saveVideoToDevice(url, name, rendered.extension)
  if (status === 'cancelled') return cancelledRow(file)
  if (status === 'failed') return { key, ok: false, label: name, error: error ?? 'Could not write the file' }
  const savedName = path?.split(/[\\/]/).at(-1) || name
  return {
    key,
    ok: true,
    label: `Saved “${savedName}” to this computer`,
    open: path ? { kind: 'path', path } : undefined,
  }
}

const cancelledRow = ({ key, name }: DeviceFile): ExportResult => ({
  key,
  ok: false,
  isCancelled: true,
  label: `Not saved — cancelled (${name})`,
})
