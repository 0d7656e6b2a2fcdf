import type { EditorClip, VoiceCleanup } from '../../model/types'
import { madeIn } from '../../services/orderOnce'
import { askForResult } from '../../services/project/awaitedResults'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { VoiceCleanupAnswer } from '../../services/videoEditorRecords'

const FAILED = 'Couldn’t enhance this audio — try again.'

/** Has the noise taken out of a clip. The cleaned sound finds its clip by itself. Rejects with a text for people. */
export function askForCleanVoice(
  orgId: string,
  { id: clipId, orgFileId = '', voiceCleanup, label }: EditorClip,
  strength: VoiceCleanup['strength'],
): Promise<VoiceCleanupAnswer> {
  const order = { orgFileId: voiceCleanup?.originalOrgFileId ?? orgFileId, strength, label }
  return askForResult(
    { orgId, clipId, kind: 'cleanup' },
    order,
    async requestId => madeIn(await VideoEditorApi.voiceCleanup(orgId, { ...order, requestId }), FAILED),
    FAILED,
  )
}
