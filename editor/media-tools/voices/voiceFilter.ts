/*
 * Decides which voices a list shows and how each is described. Gender and accent must match
 * exactly where they are set, and the search text must occur in the name, the accent or one of the
 * tones.
 */
import type { VoiceInfo } from '../../services/videoEditorRecords'

interface VoiceFilter {
  search: string
  /** Null lets all pass. */
  gender: string | null
  accent: string | null
}

export const GENDER_CHIPS = [
  { value: 'feminine', label: 'Female' },
  { value: 'masculine', label: 'Male' },
]

const MOST_ACCENT_CHIPS = 6

export function passesFilter(voice: VoiceInfo, { search, gender, accent }: VoiceFilter): boolean {
  if (gender && voice.gender !== gender) return false
  if (accent && voice.accent !== accent) return false
  const query = search.trim().toLowerCase()
  // A blank search becomes an empty string, which every text includes, so the name alone lets the
  // voice pass.
  return [voice.name, voice.accent ?? '', ...(voice.tone ?? [])].some(text =>
    text.toLowerCase().includes(query),
  )
}

/** The first of all accents that there are, whatever passes the filter. */
export function accentChips(voices: readonly VoiceInfo[]): string[] {
  // A missing or empty accent becomes an empty array, which `flatMap` drops.
  const accents = new Set(voices.flatMap(({ accent }) => accent || []))
  // Sorted before the cut, so the choice doesn't depend on the order of the voices.
  return [...accents].sort().slice(0, MOST_ACCENT_CHIPS)
}

/** "British · warm, deep". */
export const voiceSummary = ({ accent, tone = [] }: VoiceInfo): string =>
  [accent, tone.join(', ')].filter(Boolean).join(' · ')
