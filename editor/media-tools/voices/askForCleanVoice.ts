import { recordingOf } from '../../model/media'
import type { EditorClip, VoiceCleanup } from '../../model/types'
import { madeIn } from '../../services/orderOnce'
import { askForResult } from '../../services/project/awaitedResults'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { VoiceCleanupAnswer } from '../../services/videoEditorRecords'

const FAILED = 'Couldn’t enhance this audio — try again.'

/** Has the noise taken out of a clip. The cleaned sound finds its clip by itself. Rejects with a text for people. */
export function askForCleanVoice(
  orgId: string,
  clip: EditorClip,
  strength: VoiceCleanup['strength'],
): Promise<VoiceCleanupAnswer> {
  const { id: clipId, label } = clip
  const recordingId = recordingOf(clip) ?? ''
  const order = { orgFileId: recordingId, strength, label }
  return askForResult(
    { orgId, clipId, kind: 'cleanup', recordingId },
    order,
    async requestId => madeIn(await VideoEditorApi.voiceCleanup(orgId, { ...order, requestId }), FAILED),
    FAILED,
  )
}
