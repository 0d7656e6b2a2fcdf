import { ref } from 'vue'
import type { EditorClip, VoiceCleanup } from '../../model/types'
import { askForResult } from '../../services/project/awaitedResults'
import { VideoEditorApi } from '../../services/videoEditorApi'

const FAILED = 'Couldn’t enhance this audio — try again.'

/** Has recorded voices cleaned, one at a time. The cleaned sound finds its clip by itself. */
export function useVoiceCleanup(orgIdNow: () => string) {
  const strength = ref<VoiceCleanup['strength']>('standard')
  const runningClipId = ref<string | null>(null)
  const error = ref('')

  async function runVoiceCleanup({ id: clipId, orgFileId, voiceCleanup, label }: EditorClip): Promise<void> {
    const orgId = orgIdNow()
    const source = voiceCleanup?.originalOrgFileId ?? orgFileId
    if (!source || !orgId || runningClipId.value) return
    const body = { orgFileId: source, strength: strength.value, label }
    runningClipId.value = clipId
    error.value = ''
    try {
      await askForResult(
        { orgId, clipId, kind: 'cleanup' },
        async requestId => (await VideoEditorApi.voiceCleanup(orgId, { ...body, requestId })).data,
        FAILED,
      )
    } catch {
      error.value = FAILED
    } finally {
      runningClipId.value = null
    }
  }

  return { strength, runningClipId, error, runVoiceCleanup }
}

export type VoiceCleanupRuns = ReturnType<typeof useVoiceCleanup>
