import { makeId } from '../../model/media'
import { copyOf } from '../../model/store/copies'
import type { CompositionStore } from '../../model/store'
import type { EditorClip, VoiceBlock, VoiceScriptLine } from '../../model/types'
import { refusalFrom, withReason } from '../../services/cloudRefusal'
import { messageOf } from '../../services/messageOf'
import { madeIn } from '../../services/orderOnce'
import { askForResult, type MadeFile } from '../../services/project/awaitedResults'
import { VideoEditorApi } from '../../services/videoEditorApi'

export const EMPTY_VOICEOVER = 'The voiceover came back empty'

/** The script that the cloud writes from a brief, or from what a video shows; empty when it wrote none. */
export async function writtenScript(
  orgId: string,
  { voice, durationMs }: EditorClip,
  source: 'prompt' | 'video',
  video: EditorClip | null,
): Promise<VoiceScriptLine[]> {
  const answer = await VideoEditorApi.voiceoverScript(orgId, {
    source,
    prompt: voice?.prompt ?? '',
    instruction: voice?.instruction ?? '',
    ...(source === 'video' && { orgFileId: video?.orgFileId ?? '' }),
    cast: voice?.cast ?? [],
    targetMs: durationMs,
  })
  const refusal = refusalFrom(answer)
  if (refusal) throw refusal
  return (answer.data?.lines ?? []).map(({ characterId, text, mode, startMs }) => ({
    id: makeId('line'),
    characterId,
    text,
    ...(mode && { mode }),
    ...(startMs != null && { startMs }),
  }))
}

interface Asked {
  comp: CompositionStore
  clip: EditorClip
  orgId: string
  /** This cloud can't speak a take in another voice: the take itself is cleaned. */
  keepsOwnVoice: boolean
}

/**
 * Has a voice block spoken. The sound finds the block by itself, so nobody has to wait here. Rejects with the reason;
 * the block keeps a text for people.
 */
export async function requestVoiceover({
  comp,
  clip,
  orgId,
  keepsOwnVoice,
}: Asked): Promise<MadeFile | null> {
  if (!clip.voice) return null
  const { id: clipId, durationMs, label } = clip
  const block: SpokenBlock = { voice: copyOf(clip.voice), targetMs: durationMs, label }
  comp.setVoiceState(clipId, { status: 'generating', error: undefined })
  const speak = keepsOwnVoice ? cleanTake : speakTake
  const ask = block.voice.source === 'recording' ? speak : speakScript
  try {
    return await askForResult<MadeFile>(
      { orgId, clipId, kind: 'voiceover' },
      block,
      requestId => ask(orgId, block, requestId),
      EMPTY_VOICEOVER,
    )
  } catch (failure) {
    const otherwise = messageOf(failure, "Couldn't generate that voiceover.")
    const error = withReason(EMPTY_VOICEOVER, failure, otherwise)
    comp.setVoiceState(clipId, { status: 'error', error })
    throw failure instanceof Error ? failure : new Error(error, { cause: failure })
  }
}

/** As it was when it was asked for. */
interface SpokenBlock {
  voice: VoiceBlock
  targetMs: number
  label?: string
}

async function speakScript(orgId: string, { voice, targetMs, label }: SpokenBlock, requestId: string) {
  const { cast, script, fit } = voice
  const body = { cast, script, targetMs, fit, label, requestId }
  return madeIn(await VideoEditorApi.generateVoiceover(orgId, body), EMPTY_VOICEOVER)
}

async function speakTake(orgId: string, { voice, targetMs }: SpokenBlock, requestId: string) {
  const answer = await VideoEditorApi.restyleVoiceover(orgId, {
    orgFileId: voice.recordingOrgFileId,
    cleanup: voice.cleanup ?? 'natural',
    character: voice.cast[0],
    targetMs,
    requestId,
  })
  return madeIn(answer, EMPTY_VOICEOVER)?.result
}

async function cleanTake(orgId: string, { voice, label }: SpokenBlock, requestId: string) {
  const orgFileId = voice.recordingOrgFileId ?? ''
  return madeIn(
    await VideoEditorApi.voiceCleanup(orgId, { orgFileId, strength: 'standard', label, requestId }),
    EMPTY_VOICEOVER,
  )
}
