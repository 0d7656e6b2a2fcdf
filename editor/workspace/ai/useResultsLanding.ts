import { watch } from 'vue'
import {
  type AwaitedResult,
  awaitedResults,
  isUnderWay,
  type MadeFile,
  recoverResult,
  settleResult,
} from '../../services/project/awaitedResults'
import type { EditorContext } from '../editorContext'
import { addressOfMade } from './addressOfMade'
import type { useVoiceResults } from './useVoiceResults'

const INTERRUPTED =
  'The application closed while this was being made. Look for it in your cloud files, or try again.'

/**
 * Brings what the cloud made to the clip that it was made for: at once, when its project is opened again, or when
 * undo brings the clip back.
 */
export function useResultsLanding(
  { comp, props, shelf, showToast }: EditorContext,
  voices: Pick<ReturnType<typeof useVoiceResults>, 'placeGeneratedVoiceover' | 'applyCleanedVoice'>,
) {
  const results = awaitedResults()
  const landing = new Set<string>()

  const waiting = () =>
    props.modelValue
      ? results.value.filter(({ orgId, clipId }) => orgId === (props.orgId ?? '') && comp.clipById(clipId))
      : []

  watch(waiting, ready => ready.forEach(result => void land(result)), { immediate: true })

  async function land(result: AwaitedResult): Promise<void> {
    const { id, made } = result
    if (landing.has(id) || (!made && isUnderWay(result))) return
    landing.add(id)
    const found = made ?? (await recover(result))
    if (found === undefined) return // nobody can be asked now: the next start tries again
    if (!found || (await place(result, found))) settleResult(id)
    landing.delete(id)
  }

  /** For a request whose page has gone. */
  async function recover(result: AwaitedResult): Promise<MadeFile | null | undefined> {
    setStatus(result, { status: 'generating', error: undefined })
    const made = await recoverResult(result)
    if (!made) setStatus(result, { status: 'error', error: INTERRUPTED })
    return made
  }

  function setStatus(
    { clipId, kind }: AwaitedResult,
    patch: { status: 'generating' | 'error'; error: string | undefined },
  ): void {
    if (kind === 'voiceover') comp.setVoiceState(clipId, patch)
    else if (kind !== 'cleanup') comp.setAiState(clipId, patch)
  }

  /** False when the project was closed meanwhile. */
  async function place({ clipId, kind }: AwaitedResult, made: MadeFile): Promise<boolean> {
    if (kind === 'cleanup') return voices.applyCleanedVoice(clipId, made)
    if (kind === 'voiceover') return voices.placeGeneratedVoiceover(clipId, made)
    return placeGeneratedPicture(clipId, kind, made)
  }

  async function placeGeneratedPicture(
    clipId: string,
    kind: 'video' | 'image',
    { orgFileId, streamPath, durationMs, ...made }: MadeFile,
  ): Promise<boolean> {
    const mimeType = made.mimeType ?? (kind === 'image' ? 'image/png' : 'video/mp4')
    const label = kind === 'image' ? 'AI image' : 'AI video'
    const srcUrl = await addressOfMade(props, { id: orgFileId, name: label, mimeType }, streamPath)
    const clip = comp.clipById(clipId)
    if (!clip) return false
    if (clip.ai) comp.resolveAiBlock(clipId, { orgFileId, srcUrl, mimeType, durationMs })
    shelf.add({ orgFileId, srcUrl, mimeType, durationMs, label })
    showToast(`✨ ${label} ready`)
    return true
  }
}
