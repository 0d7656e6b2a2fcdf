import { computed, watch } from 'vue'
import type { CompositionStore } from '../../model/store'
import { noteStashedFile } from '../../services/project/journal/stash'
import { retryJournalEntry, useUploadJournal } from '../../services/project/journal/uploadJournal'
import { uploadStashed } from '../../services/project/journal/uploadStashed'
import { sendKeptFile } from '../../services/project/uploads/sendKeptFile'
import { pendingMediaId, sendMedia } from '../../services/project/uploads/sendMedia'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { RecordedMedia } from '../recording/recordedMedia'

export interface SpokenFor {
  comp: CompositionStore
  /** The voice block. */
  clipId: string
  orgId: string
}

/** Makes a take the block's own at once, and sends it to the cloud: later, if that can't be had now. */
export async function keepVoiceTake(
  block: SpokenFor,
  { bytes, mimeType, durationMs, settle }: RecordedMedia,
): Promise<void> {
  const { comp, clipId, orgId } = block
  const name = `voiceover-take-${Date.now()}.webm`
  if ('kept' in bytes) {
    const extra = { label: 'Voiceover', durationMs }
    const { media, grantId } = noteStashedFile(bytes.kept, name, mimeType, orgId || null, extra)
    comp.setVoiceState(clipId, { recordingOrgFileId: media.orgFileId })
    settle(media) // it finds its block also when the project was closed meanwhile
    return sendTake(block, grantId)
  }
  const session = useEditorSession()
  const transferId = pendingMediaId()
  comp.setVoiceState(clipId, { recordingOrgFileId: transferId })
  session.beginMediaUpload({ placeholderId: transferId, name })
  const file = new File([bytes.blob], name, { type: mimeType })
  const target = () => ({ orgId: orgId || null, folderId: undefined })
  const adopt = () => comp.swapMediaId(transferId, session.realIdFor(transferId) ?? transferId)
  await sendMedia(session, { transferId, file, target, onSent: adopt })
}

async function sendTake({ comp, orgId }: Pick<SpokenFor, 'comp' | 'orgId'>, grantId: string): Promise<void> {
  const outcome = await uploadStashed(grantId, file => sendKeptFile(orgId || null, file))
  if ('orgFileId' in outcome) comp.swapMediaId(`local:${grantId}`, outcome.orgFileId)
}

/** How far the block's take is on its way to the cloud, which needs it to speak or clean it. */
export function useTakeUpload(
  block: () => Pick<SpokenFor, 'comp' | 'orgId'>,
  takeId: () => string | undefined,
) {
  const { journal } = useUploadJournal()
  const entry = computed(() => journal.value.find(({ grantId }) => takeId() === `local:${grantId}`))
  const status = computed(() => entry.value?.status)

  // Another window may have sent it.
  watch(
    () => entry.value?.realId,
    fileId => fileId && block().comp.swapMediaId(takeId() ?? '', fileId),
    { immediate: true },
  )

  return {
    isSent: computed(() => Boolean(takeId()) && !/^(local:|pending-)/.test(takeId() ?? '')),
    isElsewhere: computed(() => takeId()?.startsWith('local:') === true && !entry.value),
    /** It failed for now, and is tried again without anybody's doing. */
    isWaiting: computed(() => status.value === 'pending' && entry.value?.lastError !== null),
    /** Nobody tries again unasked. The text is the cloud's reason, where it refused for good. */
    refusal: computed(() => {
      if (status.value !== 'needs-attention') return null
      return entry.value?.failure?.retryable ? '' : (entry.value?.lastError ?? '')
    }),
    sendAgain(): void {
      if (!entry.value) return
      retryJournalEntry(entry.value.grantId)
      void sendTake(block(), entry.value.grantId)
    },
  }
}

export type TakeUpload = ReturnType<typeof useTakeUpload>
