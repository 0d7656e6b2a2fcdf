/*
 * Builds new clips and the blocks inside them, with defaults for what the caller leaves out. The
 * functions answer plain objects and add nothing to a composition; that is up to the caller.
 * Lengths pass through knownLength first, so a missing, zero or infinite length never reaches a
 * clip made from a file or an animate block.
 */
import { DEFAULT_ANIMATE_MS, DEFAULT_STILL_MS, MAX_ANIMATE_MS, MIN_ANIMATE_MS, MIN_CLIP_MS } from '../limits'
import { isImageMime, makeId, NO_LENGTH_LIMIT } from '../media'
import { clamp } from '../numbers'
import type { AnimateBlock, EditorClip, MediaItem, SourceType, VoiceBlock } from '../types'
import { copyOf } from './copies'

export const AI_VIDEO_MS = 5000
export const TITLE_MS = 3000
export const VOICE_BLOCK_MS = 15_000

type NewFields = Partial<EditorClip> & Pick<EditorClip, 'label' | 'startMs' | 'durationMs'>

export function newClip(trackId: string, sourceType: SourceType, fields: NewFields): EditorClip {
  // The fields come last, so a caller can replace any default, the id included.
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

/** A length that somebody measured. Players call the length of an unfinished recording infinite. */
export function knownLength(durationMs: number | undefined): number | undefined {
  return durationMs && durationMs > 0 && Number.isFinite(durationMs) ? durationMs : undefined
}

/** How long a file lies on the timeline when it is added. */
function lengthOf(media: Pick<MediaItem, 'mimeType' | 'durationMs'>): number {
  if (isImageMime(media.mimeType)) return DEFAULT_STILL_MS
  // A file whose length is not known yet lies there as long as a still, and a very short one is
  // raised to the minimum.
  return Math.max(MIN_CLIP_MS, knownLength(media.durationMs) ?? DEFAULT_STILL_MS)
}

export function sourceLengthOf(media: Pick<MediaItem, 'mimeType' | 'durationMs'>): number | undefined {
  // Two cases to keep apart: an image can be stretched without limit, while undefined means that
  // the length is not known. fileClip then leaves srcDurationMs out altogether.
  return isImageMime(media.mimeType) ? NO_LENGTH_LIMIT : knownLength(media.durationMs)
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

/** Takes back the mark of a generation or render that nobody is working on. */
export function settleBlocks({ ai, voice, animate }: EditorClip): void {
  if (ai?.status === 'generating') ai.status = 'empty'
  if (voice?.status === 'generating') voice.status = 'empty'
  if (animate?.status === 'thinking' || animate?.status === 'rendering') {
    // An earlier result is still there to show, so a broken-off run falls back to it and not to an
    // empty block.
    animate.status = animate.html ? 'ready' : 'empty'
  }
}

/** A clip of its own that is like another one. */
export function duplicateOf(clip: EditorClip): EditorClip {
  const copy = copyOf(clip)
  copy.id = makeId('clip')
  delete copy.captionLine
  // Effects get ids of their own, so that an id leads to one span and not to the original's as
  // well.
  for (const span of copy.fx ?? []) span.id = makeId('fx')
  // A generation under way belongs to the original; without this the copy would wait for a result
  // that is not meant for it.
  settleBlocks(copy)
  return copy
}

export function animateLength(durationMs = DEFAULT_ANIMATE_MS): number {
  // The default parameter covers only undefined; knownLength also sends 0, negative, NaN and
  // infinite values to the default. Rounding comes before the limits.
  return clamp(Math.round(knownLength(durationMs) ?? DEFAULT_ANIMATE_MS), MIN_ANIMATE_MS, MAX_ANIMATE_MS)
}

export function newAnimateBlock(
  canvas: Pick<AnimateBlock, 'width' | 'height' | 'fps' | 'durationMs'>,
): AnimateBlock {
  // The fixed fields after the canvas would win over any of the same name in it. The lists are new
  // with each call, so blocks do not share them.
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
