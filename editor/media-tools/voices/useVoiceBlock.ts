/*
 * Holds the reading and editing side of a voice block. Values are computed from the clip as the
 * store has it, and each edit builds new arrays and sends them through `update` to
 * `setVoiceState`, after which the computed values follow. No copy of the block is kept here. A
 * clip without a voice record reads as an empty one.
 */
import { computed } from 'vue'
import { clipEndMs, makeId } from '../../model/media'
import { speechDurationMs } from '../../model/sound/speechLength'
import type { CompositionStore } from '../../model/store'
import type { EditorClip, VoiceBlock, VoiceCastMember, VoiceScriptLine } from '../../model/types'
import { MAX_VOICE_CAST } from './voiceTexts'

const NO_RECORD: VoiceBlock = { status: 'empty', source: 'manual', fit: 'none', cast: [], script: [] }

/** A little over is no matter: the clip grows with its sound. */
const TOLERANCE = 1.02

/** Who says what in a voice block. Nothing here is an undo step: the block is a form until it has its sound. */
export function useVoiceBlock(comp: () => CompositionStore, clip: () => EditorClip) {
  const voice = computed(() => clip().voice ?? NO_RECORD)
  const estimateMs = computed(() => speechDurationMs(voice.value.script, voice.value.cast))
  // A clip of 10,000 ms allows an estimate of up to 10,200 ms; only beyond that is it over.
  const isOver = computed(() => estimateMs.value > TOLERANCE * clip().durationMs)
  const linkedVideo = computed(() => findLinkedVideo(comp(), clip()))

  const update = (fields: Partial<VoiceBlock>) => comp().setVoiceState(clip().id, fields)

  function addCharacter(): void {
    const { cast } = voice.value
    // At the limit the call does nothing and reports nothing.
    if (cast.length >= MAX_VOICE_CAST) return
    const added: VoiceCastMember = {
      id: makeId('char'),
      name: `Character ${cast.length + 1}`,
      voiceId: 'xai:ara',
      voiceName: 'Ara',
      provider: 'xai',
      mode: 'neutral',
      speed: 1,
    }
    update({ cast: [...cast, added] })
  }

  function updateCharacter(id: string, fields: Partial<VoiceCastMember>): void {
    // An id that matches nobody leaves every member as it was.
    update({ cast: voice.value.cast.map(member => (member.id === id ? { ...member, ...fields } : member)) })
  }

  /** The first who stays takes over the lines. */
  function removeCharacter(id: string): void {
    const cast = voice.value.cast.filter(member => member.id !== id)
    const [heir] = cast
    // Removing the only member leaves no heir, so nothing is written and the cast never becomes
    // empty this way.
    if (!heir) return
    const script = voice.value.script.map(line =>
      line.characterId === id ? { ...line, characterId: heir.id } : line,
    )
    // Both go in one update, so no line points in between to a character who has left.
    update({ cast, script })
  }

  function addScriptLine(): void {
    const { cast, script } = voice.value
    // A new line goes to the first of the cast, or to an empty id while there is nobody.
    update({ script: [...script, { id: makeId('line'), characterId: cast[0]?.id ?? '', text: '' }] })
  }

  function updateScriptLine(id: string, fields: Partial<VoiceScriptLine>): void {
    update({ script: voice.value.script.map(line => (line.id === id ? { ...line, ...fields } : line)) })
  }

  function removeScriptLine(id: string): void {
    update({ script: voice.value.script.filter(line => line.id !== id) })
  }

  return {
    voice,
    estimateMs,
    isOver,
    linkedVideo,
    update,
    addCharacter,
    updateCharacter,
    removeCharacter,
    addScriptLine,
    updateScriptLine,
    removeScriptLine,
  }
}

export type VoiceBlockEdits = ReturnType<typeof useVoiceBlock>

/** The footage that is seen while a voice block is heard. */
export function findLinkedVideo(comp: CompositionStore, block: EditorClip): EditorClip | null {
  const { startMs, voice } = block
  // A link that was set wins over what overlaps in time. If its clip no longer exists the answer
  // is null, and no other footage is searched for.
  if (voice?.linkedClipId) return comp.clipById(voice.linkedClipId) ?? null
  // Both comparisons are strict, so clips that merely touch don't count: footage from 0 to 2000 ms
  // isn't seen with a block that starts at 2000.
  const isSeenWithIt = (clip: EditorClip) =>
    clip.sourceType === 'file' &&
    Boolean(clip.orgFileId) &&
    comp.trackKindOf(clip.trackId) === 'video' &&
    clip.startMs < clipEndMs(block) &&
    clipEndMs(clip) > startMs
  // The first in the order of the composition's list, which need not be the earliest in time.
  return comp.composition.clips.find(isSeenWithIt) ?? null
}
