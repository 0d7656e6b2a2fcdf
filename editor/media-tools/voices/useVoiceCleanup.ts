/*
 * Sends a clip's sound off to be cleaned and shows which clip is busy and what went wrong.
 * `runningClipId` is both the display and the lock: while it is set, a call for any clip returns
 * without a message.
 */
import { ref } from 'vue'
import type { EditorClip, VoiceCleanup } from '../../model/types'
import { withReason } from '../../services/cloudRefusal'
import { askForCleanVoice } from './askForCleanVoice'

/** Has recorded voices cleaned, one at a time. The cleaned sound finds its clip by itself. */
export function useVoiceCleanup(orgIdNow: () => string) {
  const strength = ref<VoiceCleanup['strength']>('standard')
  const runningClipId = ref<string | null>(null)
  const error = ref('')

  async function runVoiceCleanup(clip: EditorClip): Promise<void> {
    const orgId = orgIdNow()
    if (!clip.orgFileId || !orgId || runningClipId.value) return
    runningClipId.value = clip.id
    error.value = ''
    try {
      await askForCleanVoice(orgId, clip, strength.value)
    } catch (failure) {
      error.value = withReason('Couldn’t enhance this audio — try again.', failure)
    } finally {
      // Cleared on failure too, or no further cleaning could start.
      runningClipId.value = null
    }
  }

  return { strength, runningClipId, error, runVoiceCleanup }
}

export type VoiceCleanupRuns = ReturnType<typeof useVoiceCleanup>
