import { Refusal } from '../refusal'

type JsonRecord = Record<string, unknown>

/** A clip as far as templates look into it; all else of it is carried along. */
export interface TemplateClip extends JsonRecord {
  id: string
  sourceType: string
  startMs: number
  durationMs: number
  orgFileId?: string
  mimeType?: string
  label?: string
  text?: JsonRecord
  slot?: ClipSlot
}

interface ClipSlot {
  key: string
  kind: 'media' | 'text'
  label: string
  hint?: string
}

export interface WantedSlot {
  clipId: string
  kind: 'media' | 'text'
  label: string
}

export interface TemplateComposition extends JsonRecord {
  clips: TemplateClip[]
}

/** All that tells of the footage that was in a clip. What is done to the picture stays for the next one. */
const ofTheFootage = [
  'orgFileId',
  'mimeType',
  'srcDurationMs',
  'hasAudio',
  'alphaVideo',
  'animate',
  'voiceCleanup',
  // The next footage fills the whole length as it is, so that a hole says truly what it needs.
  'speed',
  'speedCurve',
  'reversed',
]

/** The project as a template: the wanted clips become holes and texts to fill, the rest stays as it is. */
export function withHoles(composition: JsonRecord, wanted: readonly WantedSlot[]): TemplateComposition {
  const slots = new Map(wanted.map(({ clipId, kind, label }, index) => [clipId, slotOf(index, kind, label)]))
  const clips = clipsOf(composition).map(clip => {
    const { srcUrl: _address, unresolved: _mark, slot: _earlier, ...kept } = clip
    const slot = slots.get(clip.id)
    if (!slot || slot.kind !== (clip.sourceType === 'text' ? 'text' : 'media')) return kept as TemplateClip
    if (slot.kind === 'text') return { ...kept, slot } as TemplateClip
    const hole = { ...kept, inMs: 0, label: slot.label, slot } as TemplateClip
    for (const field of ofTheFootage) delete hole[field]
    return hole
  })
  checkReach(clips)
  return { ...composition, clips, shelf: [] }
}

const slotOf = (index: number, kind: ClipSlot['kind'], label: string): ClipSlot => ({
  key: `slot-${index + 1}`,
  kind,
  label,
})

export function clipsOf({ clips }: JsonRecord): TemplateClip[] {
  const isClip = (clip: unknown): clip is TemplateClip =>
    typeof clip === 'object' && clip !== null && 'id' in clip && 'durationMs' in clip
  return Array.isArray(clips) ? clips.filter(isClip) : []
}

/** A template that others open must not point at a file that only one computer has. */
function checkReach(clips: readonly TemplateClip[]): void {
  const local = clips.find(({ orgFileId }) => /^(local:|pending-)/.test(orgFileId ?? ''))
  if (!local) return
  throw new Refusal(
    422,
    `“${local.label || 'Clip'}” is only on this computer. Tick it to make it a slot, or make this a cloud project first.`,
  )
}

interface TemplateFacts {
  width: number
  height: number
  durationMs: number
  slots: (ClipSlot & { durationMs?: number })[]
}

export function factsOfTemplate(composition: JsonRecord): TemplateFacts {
  const clips = clipsOf(composition)
  const { width, height } = composition
  return {
    width: Number(width) || 1920,
    height: Number(height) || 1080,
    durationMs: Math.max(0, ...clips.map(({ startMs, durationMs }) => startMs + durationMs)),
    slots: clips
      .flatMap(({ slot, durationMs }) => (slot ? [{ slot, durationMs }] : []))
      .sort((a, b) => orderOf(a.slot) - orderOf(b.slot))
      .map(({ slot, durationMs }) => (slot.kind === 'media' ? { ...slot, durationMs } : slot)),
  }
}

const orderOf = ({ key }: ClipSlot) => Number(key.replace('slot-', ''))
