import { isAudioMime, isImageMime, isOpenSlot } from '../../model/media'
import { roundTo } from '../../model/numbers'
import type { EditorClip, TrackKind } from '../../model/types'

/** The kind of a clip as its tile shows it. */
export type ClipFlavour =
  'animate' | 'aivideo' | 'aiimage' | 'text' | 'caption' | 'shape' | 'audio' | 'image' | 'video'

export function clipFlavour(clip: EditorClip, trackKind: TrackKind | null): ClipFlavour {
  if (clip.sourceType === 'animate') return 'animate'
  if (clip.sourceType === 'ai-video') return 'aivideo'
  if (clip.sourceType === 'ai-image') return 'aiimage'
  if (clip.sourceType === 'text') return clip.isCaption ? 'caption' : 'text'
  if (clip.sourceType === 'shape') return 'shape'
  if (isAudioMime(clip.mimeType)) return 'audio'
  if (isImageMime(clip.mimeType)) return 'image'
  return trackKind === 'audio' ? 'audio' : 'video'
}

/** What an AI block that has no media yet says of itself; null for every other clip. */
export function aiPlaceholder(clip: EditorClip): { icon: string; text: string; busy: boolean } | null {
  const isVideo = clip.sourceType === 'ai-video'
  if (clip.ai?.status === 'generating' || clip.voice?.status === 'generating')
    return { icon: 'mdi-loading mdi-spin', text: 'Generating…', busy: true }
  if (!isVideo && clip.sourceType !== 'ai-image') return null
  const kind = isVideo ? 'AI video' : 'AI image'
  return {
    icon: isVideo ? 'mdi-movie-filter' : 'mdi-image-filter-center-focus',
    text: clip.ai?.prompt ? 'Ready to generate' : kind,
    busy: false,
  }
}

/** Null where the tile says something else in its place. */
export function clipLabel(clip: EditorClip): string | null {
  if (aiPlaceholder(clip) || isOpenSlot(clip)) return null
  return clip.sourceType === 'text' ? (clip.text?.content ?? 'Text') : (clip.label ?? '')
}

/** Whether the sound of a clip that could be heard is off. */
export function isShownMuted(clip: EditorClip): boolean {
  return clip.sourceType === 'file' && clip.muted && !clip.linkGroupId && !clip.audioDetached
}

/** A speed as people read it: "2×" or "1.50×". */
export function speedLabel(speed: number): string {
  const rounded = roundTo(speed, 4) // drags leave a trace of rounding
  return `${Number.isInteger(rounded) ? rounded : rounded.toFixed(2)}×`
}
