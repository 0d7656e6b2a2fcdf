import { selectedSocials } from '../exportDestinations'
import type { ExportResult } from '../exportResult'
import { fileRender } from './fileRender'
import type { DeliveryOrder } from './order'
import { publishRender, socialKey } from './publishRender'
import { createReport } from './report'
import { saveOnDevice } from './saveOnDevice'
import { uploadRender, uploadVersions } from './uploadRender'

/**
 * Sends a finished video to each chosen place in turn and tells what became of each. What an earlier try achieved is
 * kept and not done again.
 */
export async function deliver(
  order: DeliveryOrder,
  earlier: readonly ExportResult[] = [],
): Promise<ExportResult[]> {
  const { destinations } = order
  const report = createReport(earlier)
  const socials = selectedSocials(destinations).filter(({ accountId }) => !report.find(socialKey(accountId)))

  if (destinations.device.enabled) await saveOnDevice(order, report)
  if (!destinations.file.enabled && socials.length === 0) return report.rows

  if (!(await uploadRender(order, report))) return report.rows
  if (destinations.file.enabled) {
    if (!report.find('file')) await fileRender(order, report)
    await uploadVersions(order, report)
  }
  if (socials.length > 0) await publishRender(order, socials, report)
  return report.rows
}
