import { DEFAULT_ANIMATE_MS, DEFAULT_STILL_MS, MAX_ANIMATE_MS, MIN_ANIMATE_MS, MIN_CLIP_MS } from '../limits'
import { isImageMime, makeId, NO_LENGTH_LIMIT } from '../media'
import { clamp } from '../numbers'
import type { AnimateBlock, EditorClip, MediaItem, SourceType, VoiceBlock } from '../types'

export const AI_VIDEO_MS = 5000
export const TITLE_MS = 3000
export const VOICE_BLOCK_MS = 15_000

type NewFields = Partial<EditorClip> & Pick<EditorClip, 'label' | 'startMs' | 'durationMs'>

export function newClip(trackId: string, sourceType: SourceType, fields: NewFields): EditorClip {
  return {
    id: makeId('clip'),
    trackId,
    sourceType,
    inMs: 0,
    volume: 1,
    muted: false,
    opacity: 1,
    transitionAfter: null,
    ...fields,
  }
}

/** How long a file lies on the timeline when it is added. */
export function lengthOf(media: Pick<MediaItem, 'mimeType' | 'durationMs'>): number {
  if (isImageMime(media.mimeType) || !media.durationMs) return DEFAULT_STILL_MS
  return Math.max(MIN_CLIP_MS, media.durationMs)
}

export function sourceLengthOf(media: Pick<MediaItem, 'mimeType' | 'durationMs'>): number | undefined {
  return isImageMime(media.mimeType) ? NO_LENGTH_LIMIT : media.durationMs
}

export function fileClip(trackId: string, media: MediaItem, startMs: number): EditorClip {
  const { orgFileId, srcUrl, mimeType, label } = media
  const srcDurationMs = sourceLengthOf(media)
  return newClip(trackId, 'file', {
    orgFileId,
    srcUrl,
    mimeType,
    ...(srcDurationMs !== undefined && { srcDurationMs }),
    label: label || 'Clip',
    startMs,
    durationMs: lengthOf(media),
  })
}

export function animateLength(durationMs = DEFAULT_ANIMATE_MS): number {
  return clamp(Math.round(durationMs), MIN_ANIMATE_MS, MAX_ANIMATE_MS)
}

export function newAnimateBlock(
  canvas: Pick<AnimateBlock, 'width' | 'height' | 'fps' | 'durationMs'>,
): AnimateBlock {
  return { html: '', ...canvas, assets: [], transcript: [], status: 'empty', error: null, renders: 0 }
}

export function newVoiceBlock(): VoiceBlock {
  return {
    status: 'empty',
    source: 'manual',
    fit: 'none',
    cast: [
      {
        id: makeId('char'),
        name: 'Narrator',
        voiceId: 'xai:eve',
        voiceName: 'Eve',
        provider: 'xai',
        mode: 'neutral',
        speed: 1,
      },
    ],
    script: [],
  }
}
