import { usesDeviceFootage } from '../../model/exportBlockers'
import type { RenderPayload } from '../../model/store/payloadTypes'
import type { EditorComposition } from '../../model/types'
import { carriedPictures } from '../../render/cloud/carriedPictures'
import { compileRenderPlan } from '../../render/plan/compileRenderPlan'
import { cloudOverlayPatches } from '../../render/prepare/cloudOverlayPatches'
import { messageOf } from '../../services/messageOf'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import { VideoEditorApi } from '../../services/videoEditorApi'
import { exportOutputSize, type ExportSettings } from '../export/exportSettings'

/** What a render is made from, wherever it is made. */
export interface RenderWork {
  /** What the editor wanted exported, and the composition that it was made from. */
  payload: RenderPayload
  composition: EditorComposition
  settings: ExportSettings
  projectName: string
  isCancelled: () => boolean
  onStage: (stage: string) => void
}

/** Few pictures are drawn before anyone has read their number. */
const COUNTED_PICTURES = 4
const DRAWING = 'Drawing titles and shapes'

/**
 * Sends an edit to the cloud's renderer, with the pictures that only the editor can draw. Answers the id of the new
 * job, or null when it was cancelled on the way; rejects with a sentence for people.
 */
export async function orderCloudRender(orgId: string, work: RenderWork): Promise<string | null> {
  const { payload, composition, settings, projectName, isCancelled, onStage } = work
  if (usesDeviceFootage(composition)) throw new Error(deviceFootageText(composition))
  const { width, height } = exportOutputSize(settings)

  onStage(DRAWING)
  const pictures = await cloudOverlayPatches(composition, width, height, (done, total) => {
    if (total > COUNTED_PICTURES) onStage(`${DRAWING} — ${done} of ${total}`)
  }).catch(because('Could not draw the titles and shapes for this render'))
  if (isCancelled()) return null

  onStage('Getting ready')
  const carried = await carriedPictures(orgId, pictures, () => onStage('Uploading titles and shapes')).catch(
    because('Could not send the titles and shapes for this render'),
  )
  if (isCancelled()) return null

  const { data, error } = await VideoEditorApi.createRenderJob(orgId, {
    payload: {
      ...payload,
      width,
      height,
      fps: settings.fps,
      quality: settings.quality,
      excludeAudio: settings.excludeAudio,
      extraAspects: (composition.extraAspects ?? []).filter(Boolean),
      ...carried,
    },
    tier: 'normal',
    emailOnComplete: false,
    projectName: projectName || null,
  })
  if (!data?.id) throw new Error(scrubErrorMessage(error) ?? 'Could not start the render')
  if (!isCancelled()) return data.id
  void VideoEditorApi.cancelRenderJob(orgId, data.id)
  return null
}

const because =
  (sentence: string) =>
  (failure: unknown): never => {
    throw new Error(`${sentence} — ${messageOf(failure, 'unknown')}`)
  }

function deviceFootageText(composition: EditorComposition): string {
  const { reasons } = compileRenderPlan(composition, { assumeAssets: true })
  if (reasons.length === 0) {
    return 'This project uses footage from this device, which cannot be rendered in the cloud.'
  }
  return `${reasons.join(' and ')} can't be rendered on this device yet, and footage from this device can't be sent to the cloud. Remove it, or add the media to your library first.`
}
