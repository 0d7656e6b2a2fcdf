import { onScopeDispose, watch } from 'vue'
import { GRADE_DEFAULTS } from '../../model/look/grade'
import { recordingOf } from '../../model/media'
import { placeGrade } from '../../panels/colour/placeGrade'
import {
  type AwaitedResult,
  awaitedResults,
  isFile,
  isResultFor,
  isUnderWay,
  type Made,
  type MadeFile,
  recoverResult,
  settleResult,
} from '../../services/project/awaitedResults'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { LookAnswer } from '../../services/videoEditorRecords'
import type { EditorContext } from '../editorContext'
import { addressOfMade } from './addressOfMade'
import type { useVoiceResults } from './useVoiceResults'

const INTERRUPTED =
  'The application closed while this was being made. Look for it in your cloud files, or try again.'

/** What a file of each kind is called, and its type where the cloud doesn't say. */
const FILES = {
  video: { label: 'AI video', mimeType: 'video/mp4' },
  image: { label: 'AI image', mimeType: 'image/png' },
  voiceover: { label: 'Voiceover', mimeType: 'audio/mpeg' },
  cleanup: { label: 'Audio', mimeType: 'audio/mpeg' },
}

export type LandingContext = Pick<EditorContext, 'comp' | 'playback' | 'props' | 'shelf' | 'showToast'>

/**
 * Brings what the cloud made to the clip that it was made for: at once, when its project is opened again, or when
 * undo brings the clip or its recording back.
 */
export function useResultsLanding(
  { comp, playback, props, shelf, showToast }: LandingContext,
  voices: Pick<ReturnType<typeof useVoiceResults>, 'placeGeneratedVoiceover' | 'applyCleanedVoice'>,
) {
  const results = awaitedResults()
  const { project, readOnly, sessionEpoch } = useEditorSession()
  const landing = new Set<string>()
  let isOver = false
  onScopeDispose(() => (isOver = true))

  function isHere(result: AwaitedResult): boolean {
    if (isOver || !props.modelValue || readOnly.value || result.orgId !== (props.orgId ?? '')) return false
    const clip = comp.clipById(result.clipId)
    if (!clip || !isResultFor(project.value, result)) return false
    return !result.recordingId || result.recordingId === recordingOf(clip)
  }
  const waiting = () => results.value.filter(isHere)

  // Whose results these are can change when somebody signs in again over the open editor.
  watch([waiting, sessionEpoch], () => waiting().forEach(result => void land(result)), { immediate: true })

  async function land(result: AwaitedResult): Promise<void> {
    const { id } = result
    if (landing.has(id) || (!result.made && isUnderWay(result))) return
    landing.add(id)
    const made = result.made ?? (await recover(result))
    if (made === undefined) return // nobody can be asked now: the next start tries again
    if (!made || (await place(result, made))) settleResult(id)
    landing.delete(id)
  }

  /** For a request whose page has gone. */
  async function recover(result: AwaitedResult): Promise<Made | null | undefined> {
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
    else if (kind === 'video' || kind === 'image') comp.setAiState(clipId, patch)
  }

  /** False when the project was closed meanwhile, or the clip deleted: the result waits for their return. */
  async function place(result: AwaitedResult, made: Made): Promise<boolean> {
    const { clipId, kind } = result
    if (kind === 'look' || !isFile(made)) {
      const isStillHere = isHere(result)
      if (isStillHere) placeLook(clipId, made as LookAnswer)
      return isStillHere
    }
    const { label, mimeType } = { ...FILES[kind], ...(made.mimeType && { mimeType: made.mimeType }) }
    const srcUrl = await addressOfMade(props, { id: made.orgFileId, name: label, mimeType }, made.streamPath)
    if (!isHere(result)) return false
    if (kind === 'cleanup') voices.applyCleanedVoice(clipId, made, srcUrl)
    else if (kind === 'voiceover') voices.placeGeneratedVoiceover(clipId, made, srcUrl)
    else placeGeneratedPicture(clipId, made, { srcUrl, mimeType, label })
    return true
  }

  function placeGeneratedPicture(
    clipId: string,
    { orgFileId, durationMs }: MadeFile,
    { srcUrl, mimeType, label }: { srcUrl: string; mimeType: string; label: string },
  ): void {
    const media = { orgFileId, srcUrl, mimeType, durationMs }
    if (comp.clipById(clipId)?.ai) comp.resolveAiBlock(clipId, media)
    shelf.add({ ...media, label })
    showToast(`✨ ${label} ready`)
  }

  function placeLook(clipId: string, { color, effects }: LookAnswer): void {
    placeGrade(comp, clipId, playback.playheadMs.value, { ...GRADE_DEFAULTS, ...color }, effects)
  }
}
