import { ContentApi } from '../../../services/contentApi'
import { scrubErrorMessage } from '../../../services/scrubErrorMessage'
import type { DeliveryOrder } from './order'
import type { Report } from './report'
import { uploadRender } from './uploadRender'

/** The video of a post that is being edited. */
export interface VariantTarget {
  variantId: string
  oldOrgFileId: string
  onReplaced?: () => void | Promise<void>
}

/** Gives a post its edited video. One that was rendered here is uploaded first. */
export async function replacePostVideo(
  order: DeliveryOrder,
  target: VariantTarget | null,
  report: Report,
): Promise<void> {
  const { orgId, rendered } = order
  if (!target || !orgId) return
  if (!(await uploadRender(order, report)) || !rendered.fileId) return
  const { data, error } = await ContentApi.replaceVariantMedia(orgId, target.variantId, {
    oldOrgFileId: target.oldOrgFileId,
    newOrgFileId: rendered.fileId,
  })
  if (!data) {
    const reason = scrubErrorMessage(error) ?? 'Could not attach the edited video'
    return report.add({ key: 'variant', ok: false, label: 'Post video', error: reason })
  }
  report.add({ key: 'variant', ok: true, label: 'Post video replaced' })
  await target.onReplaced?.()
}
