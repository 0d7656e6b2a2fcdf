import { renderPayload } from '../../model/store/payload'
import { carriedPictures } from '../../render/cloud/carriedPictures'
import { cloudOverlayPatches } from '../../render/prepare/cloudOverlayPatches'
import { messageOf } from '../../services/messageOf'
import { orderRender } from '../../services/orderRender'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { FilmOrder } from '../export/filmOrder'

interface Follower {
  isCancelled?: () => boolean
  onStage?: (stage: string) => void
}

/** Where an order came to nothing, and what was said there; who asked for the film puts it into words. */
export class CloudOrderError extends Error {
  constructor(
    readonly step: 'drawing' | 'sending' | 'starting',
    readonly reason: string | null,
  ) {
    super(reason ?? 'Could not start the render')
  }
}

/** Few pictures are drawn before anyone has read their number. */
const COUNTED_PICTURES = 4
const DRAWING = 'Drawing titles and shapes'

/**
 * Sends a film to the cloud's renderer, with the pictures that only the editor can draw. Answers the id of the new
 * job, or null when it was cancelled on the way; rejects with a `CloudOrderError`.
 */
export async function orderCloudRender(
  orgId: string,
  { composition, output, format }: FilmOrder,
  { isCancelled = () => false, onStage = () => {} }: Follower = {},
): Promise<string | null> {
  onStage(DRAWING)
  const pictures = await cloudOverlayPatches(composition, output.width, output.height, (done, total) => {
    if (total > COUNTED_PICTURES) onStage(`${DRAWING} — ${done} of ${total}`)
  }).catch(failedAt('drawing'))
  if (isCancelled()) return null

  onStage('Getting ready')
  const carried = await carriedPictures(orgId, pictures, () => onStage('Uploading titles and shapes')).catch(
    failedAt('sending'),
  )
  if (isCancelled()) return null

  const { data, error } = await orderRender(orgId, {
    payload: {
      ...renderPayload(composition),
      ...output,
      quality: format.quality,
      excludeAudio: format.excludeAudio,
      extraAspects: (composition.extraAspects ?? []).filter(Boolean),
      ...carried,
    },
    tier: 'normal',
    emailOnComplete: false,
    projectName: format.outputName || null,
  })
  if (!data?.id) throw new CloudOrderError('starting', scrubErrorMessage(error))
  if (!isCancelled()) return data.id
  void VideoEditorApi.cancelRenderJob(orgId, data.id)
  return null
}

const failedAt =
  (step: CloudOrderError['step']) =>
  (failure: unknown): never => {
    throw new CloudOrderError(step, messageOf(failure, 'unknown'))
  }
