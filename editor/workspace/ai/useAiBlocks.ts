/*
 * Adds blocks for footage and speech at the playhead, and orders the picture or film of a block
 * from its prompt. An order passes the checks, may pick up a frame from a neighbouring clip, and
 * then goes to `askForPicture`, which keeps the block's status. The finished file is not placed
 * here: `useResultsLanding` brings it to the clip.
 */
import { closestAspectKey } from '../../model/aspects'
import { trackForBlock } from '../../model/blockTrack'
import type { CompositionStore } from '../../model/store'
import { VOICE_BLOCK_MS } from '../../model/store/newClips'
import type { EditorClip } from '../../model/types'
import { useEditorSession } from '../../services/project/useEditorSession'
import type { EditorContext } from '../editorContext'
import type { AiRequest } from '../editorContract'
import { soundTrackWithRoom } from '../importing/placing'
import { grabSeedFrame } from '../media/seedFrame'
import { askForPicture } from './askForPicture'

/** Puts blocks on the timeline that become footage or speech, and has their pictures generated. */
export function useAiBlocks({ comp, playback, props, showToast }: EditorContext) {
  function addAiBlockAtPlayhead(kind: 'video' | 'image'): void {
    const block = comp.asOneStep(() => {
      const track = trackForBlock(comp)
      return track && comp.addAiBlock(track.id, kind, playback.playheadMs.value)
    })
    if (block) showToast(`✨ AI ${kind} block — add a prompt`)
    else showToast('Add a video layer first', 'warning')
  }

  function addVoiceBlockAtPlayhead(): void {
    const atMs = playback.playheadMs.value
    comp.asOneStep(() => comp.addVoiceBlock(soundTrackWithRoom(comp, atMs, VOICE_BLOCK_MS).id, atMs))
  }

  /** Blocks whose neighbour is just being looked at, which doesn't show yet. */
  const starting = new Set<string>()

  async function generateAiClip(clipId: string): Promise<void> {
    const clip = comp.clipById(clipId)
    if (!clip?.ai || clip.ai.status === 'generating' || starting.has(clipId)) return
    const { aiGenerate, orgId } = props
    if (!aiGenerate) return showToast('AI generation isn’t available here', 'warning')
    const prompt = clip.ai.prompt.trim()
    if (!prompt) return
    const kind = clip.sourceType === 'ai-image' ? 'image' : 'video'
    const { project } = useEditorSession()
    // Remembered to notice, after the wait for the frame, that another project has been opened.
    const mine = project.value
    starting.add(clipId)
    const seedBlob = await seedOf(comp, clip).finally(() => starting.delete(clipId))
    // Read again, since length and settings may have changed during the wait. The prompt stays as
    // it was at the click.
    const { ai, durationMs } = comp.clipById(clipId) ?? clip
    if (!ai || project.value !== mine) return // nothing is ordered for a project that was closed
    const { width, height } = comp.composition
    const request: AiRequest & { kind: typeof kind } = {
      kind,
      prompt,
      durationSeconds: Math.round(durationMs / 1000),
      aspectRatio: ai.aspect ?? closestAspectKey(width, height),
      quality: ai.quality ?? 'standard',
      resolution: ai.resolution,
      seedBlob,
    }
    // The block already keeps the reason, so the rejection ends here as a toast and callers see
    // the promise resolve.
    await askForPicture({ comp, orgId: orgId ?? '', clipId }, request, aiGenerate).catch(() =>
      showToast('Generation failed — try again', 'error'),
    )
  }

  return { addAiBlockAtPlayhead, addVoiceBlockAtPlayhead, generateAiClip }
}

/** The frame that a video goes on from. Without one it begins from the words alone. */
async function seedOf(comp: CompositionStore, clip: EditorClip): Promise<Blob | null> {
  if (clip.sourceType !== 'ai-video' || clip.ai?.mode !== 'continuous') return null
  const { left, right } = comp.aiNeighbors(clip.id)
  // The clip before the block wins when there are two neighbours. The one after it counts only if
  // none comes before.
  if (left) return grabSeedFrame(left, 'left')
  return right && grabSeedFrame(right, 'right')
}
