/*
 * Keeps the limit, the choices and the wording for voiceovers in one place, with small functions
 * that turn a mode, a speed or a length into text.
 */
import { lengthLabel } from '../../model/time'
import type { VoiceBlock, VoiceMode } from '../../model/types'

export const MAX_VOICE_CAST = 5

/** How a voiceover is made. */
export const VOICEOVER_SOURCES: readonly { value: VoiceBlock['source']; label: string }[] = [
  { value: 'manual', label: 'Write it' },
  { value: 'prompt', label: 'Ask AI' },
  { value: 'video', label: 'From video' },
  { value: 'recording', label: 'Record' },
]

/** What becomes of a recorded take before it is spoken again. */
export const CLEANUP_STYLES: readonly {
  value: NonNullable<VoiceBlock['cleanup']>
  label: string
  hint: string
}[] = [
  { value: 'verbatim', label: 'As spoken', hint: 'Every word, exactly as you said it' },
  { value: 'natural', label: 'Natural', hint: 'Keeps a few human hesitations' },
  { value: 'polished', label: 'Polished', hint: 'Fillers and stumbles removed' },
]

/**
 * The `Record` type makes the compiler ask for a label whenever a mode is added.
 */
const DELIVERY_MODE_LABELS: Record<VoiceMode, string> = {
  neutral: 'Neutral',
  energetic: 'Energetic',
  calm: 'Calm',
  sympathetic: 'Sympathetic',
  serious: 'Serious',
  excited: 'Excited',
  whisper: 'Whisper',
}

/**
 * The fallback serves a mode that is outside the type at run time, as stored or received data may
 * hold.
 */
export const deliveryLabel = (mode: VoiceMode): string => DELIVERY_MODE_LABELS[mode] ?? 'Neutral'

/**
 * Two decimals even for whole numbers: 1 gives "1.00×".
 */
export const speedText = (speed: number): string => `${speed.toFixed(2)}×`

/** "15.0s"; from a minute on "1m 5s". */
export function formatSpokenLength(ms: number): string {
  if (ms < 60_000) return lengthLabel(ms)
  // Rounded before it is split, so the seconds can't come out as 60: 119,600 ms become 120 s and
  // read "2m 0s", not "1m 60s".
  const seconds = Math.round(ms / 1000)
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}
