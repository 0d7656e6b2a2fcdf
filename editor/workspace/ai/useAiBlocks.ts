import { closestAspectKey } from '../../model/aspects'
import { trackForBlock } from '../../model/blockTrack'
import type { CompositionStore } from '../../model/store'
import { VOICE_BLOCK_MS } from '../../model/store/newClips'
import type { EditorClip } from '../../model/types'
import { messageOf } from '../../services/messageOf'
import { askForResult } from '../../services/project/awaitedResults'
import type { EditorContext } from '../editorContext'
import { soundTrackWithRoom } from '../importing/placing'
import { grabSeedFrame } from '../media/seedFrame'

const LONGEST_ERROR = 120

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
    starting.add(clipId)
    const seedBlob = await seedOf(comp, clip).finally(() => starting.delete(clipId))
    const { ai, durationMs } = comp.clipById(clipId) ?? clip
    if (!ai) return
    comp.setAiState(clipId, { status: 'generating', error: undefined })
    const { width, height } = comp.composition
    const request = {
      kind,
      prompt,
      durationSeconds: Math.round(durationMs / 1000),
      aspectRatio: ai.aspect ?? closestAspectKey(width, height),
      quality: ai.quality ?? 'standard',
      resolution: ai.resolution,
      seedBlob,
    }
    try {
      await askForResult(
        { orgId: orgId ?? '', clipId, kind },
        requestId => aiGenerate({ ...request, requestId }),
        'No media returned',
      )
    } catch (failure) {
      const error = messageOf(failure).slice(0, LONGEST_ERROR)
      comp.setAiState(clipId, { status: 'error', error })
      showToast('Generation failed — try again', 'error')
    }
  }

  return { addAiBlockAtPlayhead, addVoiceBlockAtPlayhead, generateAiClip }
}

/** The frame that a video goes on from. Without one it begins from the words alone. */
async function seedOf(comp: CompositionStore, clip: EditorClip): Promise<Blob | null> {
  if (clip.sourceType !== 'ai-video' || clip.ai?.mode !== 'continuous') return null
  const { left, right } = comp.aiNeighbors(clip.id)
  if (left) return grabSeedFrame(left, 'left')
  return right && grabSeedFrame(right, 'right')
}
