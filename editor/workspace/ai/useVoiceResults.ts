/*
 * Turns finished voice files into changes of a clip, the shelf and a message. The returned
 * functions make their changes through `comp` before they call `sendChanged`, so the host is told
 * of the finished state. The two that switch between recording and cleaned form share
 * `findAddress`, which looks up an address only when `comp` hands back a file id.
 */
import type { MadeFile } from '../../services/project/awaitedResults'
import type { EditorContext } from '../editorContext'
import { addressOfMade } from './addressOfMade'

const mimeType = 'audio/mpeg'

/** Puts spoken and cleaned voices in their clips, and switches between a recording and its cleaned form. */
export function useVoiceResults(
  { comp, props, shelf, showToast }: Pick<EditorContext, 'comp' | 'props' | 'shelf' | 'showToast'>,
  sendChanged: () => void,
) {
  function placeGeneratedVoiceover(
    clipId: string,
    { orgFileId, durationMs }: MadeFile,
    srcUrl: string,
  ): void {
    const media = { orgFileId, srcUrl, mimeType, durationMs }
    const clip = comp.clipById(clipId)
    // Without a clip that has a voice, the file still goes to the shelf below, so the result isn't
    // lost.
    if (clip?.voice) comp.resolveVoiceBlock(clipId, media)
    shelf.add({ ...media, label: clip?.label ?? 'Voiceover' })
    sendChanged()
    showToast('Voiceover added to the timeline')
  }

  function applyCleanedVoice(clipId: string, made: MadeFile, srcUrl: string): void {
    const { orgFileId, streamPath = '', strength = 'standard', noiseFloorBeforeDb, noiseFloorAfterDb } = made
    comp.applyVoiceCleanup(clipId, {
      orgFileId,
      srcUrl,
      streamPath,
      strength,
      noiseFloorBeforeDb,
      noiseFloorAfterDb,
    })
    sendChanged()
    // Both measurements are needed for a figure: floors of -48.2 and -60 dB give 11.8, told as 12
    // dB. A missing one gives 0 and a rise gives a negative drop, and both lead to the plain
    // message.
    const isMeasured = noiseFloorBeforeDb != null && noiseFloorAfterDb != null
    const drop = isMeasured ? Math.round(noiseFloorBeforeDb - noiseFloorAfterDb) : 0
    showToast(drop > 0 ? `🎙️ Voice enhanced — background noise down ${drop} dB` : '🎙️ Voice enhanced')
  }

  /** The store names the file whose address it doesn't know. */
  async function findAddress(clipId: string, fileId: string | null, path?: string): Promise<void> {
    const url = fileId && (await addressOfMade(props, { id: fileId, name: 'Audio', mimeType }, path))
    if (fileId && url) comp.setCleanupSrcUrl(clipId, fileId, url)
  }

  async function switchCleanupBypass(clipId: string, bypass: boolean): Promise<void> {
    // The returned id decides whether an address is looked up at all; null skips the lookup and
    // leaves the clip alone.
    const unknownId = comp.setCleanupBypass(clipId, bypass)
    const { originalStreamPath, cleanedStreamPath } = comp.clipById(clipId)?.voiceCleanup ?? {}
    await findAddress(clipId, unknownId, bypass ? originalStreamPath : cleanedStreamPath)
    sendChanged()
  }

  async function restoreOriginalVoice(clipId: string): Promise<void> {
    // Read before `removeVoiceCleanup` runs, because the path lives in the clip's `voiceCleanup`,
    // which may be gone afterwards.
    const path = comp.clipById(clipId)?.voiceCleanup?.originalStreamPath
    await findAddress(clipId, comp.removeVoiceCleanup(clipId), path)
    sendChanged()
    showToast('Back to the original audio')
  }

  return { placeGeneratedVoiceover, applyCleanedVoice, switchCleanupBypass, restoreOriginalVoice }
}
