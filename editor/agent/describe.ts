/*
 * Turns the composition held by a store into plain records and changes nothing in it. The view of
 * the whole project finds the gaps on the main track first, since the warnings are worded from
 * them, and lists the clips as short rows in order of time. The view of one clip starts from the
 * same row and lays the full settings over it. Rows leave out what has its usual value, while the
 * full view says null or gives an empty list.
 */
import { ASPECT_PRESETS } from '../model/aspects'
import { clipEndMs, isImageMime, NO_LENGTH_LIMIT } from '../model/media'
import type { CompositionStore } from '../model/store'
import { lengthLabel, timecode } from '../model/time'
import type { AnimateAsset, EditorClip, EditorComposition } from '../model/types'

/** The structured views from which an assistant, who sees no screen, reasons about a project. */

const LARGEST_JOIN_MS = 40
/**
 * Applies unless the caller passes `maxClips`.
 */
const MOST_CLIPS = 200
const MOST_MESSAGES = 30

export function canvasAspectLabel(width: number, height: number): string {
  // Compares shapes, not pixel sizes, so 1920 × 1082 (1.774) still counts as 16:9 (1.778). The
  // first preset within 0.02 wins; with none that near, the label is the raw size.
  const preset = ASPECT_PRESETS.find(({ width: w, height: h }) => Math.abs(w / h - width / height) < 0.02)
  return preset?.key ?? `${width}:${height}`
}

/** Once generated, such a block is a file clip. */
const isEmptyAiBlock = ({ sourceType }: EditorClip) => sourceType === 'ai-video' || sourceType === 'ai-image'

export function clipSourceLabel(clip: EditorClip): string {
  const { unresolved, sourceType, voice, mimeType } = clip
  // Comes before the checks of `sourceType`, so a clip without its media is told as such whatever
  // its kind.
  if (unresolved) return `missing (${unresolved.fileName})`
  if (sourceType === 'text') return 'text'
  if (isEmptyAiBlock(clip)) return `${sourceType} (not generated)`
  if (sourceType === 'ai-voice')
    return voice?.status === 'done' ? 'voiceover (generated)' : 'voiceover (no audio yet)'
  return isImageMime(mimeType) ? 'image' : mimeType || 'file'
}

export function clipRow(clip: EditorClip) {
  const { id, trackId, label, orgFileId, startMs, durationMs, text, speed } = clip
  const endMs = clipEndMs(clip)
  // Spreading a false or undefined value adds no key, so an absent key means the usual value.
  // Volume and opacity are compared with 1 because 0 must be told. The end is rounded from the
  // exact sum: a start of 10.4 and a length of 20.4 give 10 and 20, but an end of 31.
  return {
    id,
    trackId,
    label,
    source: clipSourceLabel(clip),
    orgFileId: orgFileId ?? null,
    startMs: Math.round(startMs),
    durationMs: Math.round(durationMs),
    endMs: Math.round(endMs),
    at: `${timecode(startMs)}–${timecode(endMs)}`,
    ...(text && { text: text.content }),
    ...(clip.muted && { muted: true }),
    ...(clip.volume !== 1 && { volume: clip.volume }),
    ...(clip.opacity !== 1 && { opacity: clip.opacity }),
    ...(speed && speed !== 1 && { speed }),
    ...(clip.fadeInMs && { fadeInMs: Math.round(clip.fadeInMs) }),
    ...(clip.fadeOutMs && { fadeOutMs: Math.round(clip.fadeOutMs) }),
    ...(clip.transitionAfter && { transitionAfter: clip.transitionAfter.type }),
    ...(clip.effects?.length && { effects: clip.effects.map(({ type }) => type) }),
    ...(clip.color && { graded: true }),
    ...(clip.keyframes?.length && { keyframes: clip.keyframes.length }),
    ...(clip.isCaption && { caption: true }),
    ...(clip.linkGroupId && { linkedWith: clip.linkGroupId }),
    ...(clip.unresolved && { broken: clip.unresolved.reason }),
  }
}

export interface Gap {
  startMs: number
  durationMs: number
}

/**
 * Looks at the clips of all tracks. The 0 makes an empty list end at 0 rather than at -Infinity.
 */
const endOf = ({ clips }: Pick<EditorComposition, 'clips'>) => Math.max(0, ...clips.map(clipEndMs))

/** Where the main track has nothing to show before the video ends. */
export function mainTrackGaps({ tracks, clips }: Pick<EditorComposition, 'tracks' | 'clips'>): Gap[] {
  const main = tracks.find(({ isMain }) => isMain)
  if (!main) return []
  const gaps: Gap[] = []
  // The furthest end met so far on the main track; whatever lies between it and the next start is
  // bare.
  let reachedMs = 0
  const noteGap = (untilMs: number) => {
    // Exactly 40 ms still counts as joined, 41 ms is a gap.
    if (untilMs - reachedMs > LARGEST_JOIN_MS)
      gaps.push({ startMs: Math.round(reachedMs), durationMs: Math.round(untilMs - reachedMs) })
  }
  // The order matters: a later clip taken first would push `reachedMs` past a gap that comes
  // before it.
  for (const clip of inStartOrder(clips.filter(({ trackId }) => trackId === main.id))) {
    noteGap(clip.startMs)
    // Keeps a short clip that lies within a longer one from moving the mark back.
    reachedMs = Math.max(reachedMs, clipEndMs(clip))
  }
  // The tail counts too: music until 12000 over pictures that stop at 8000 gives a gap of 4000.
  noteGap(endOf({ clips }))
  return gaps
}

/**
 * Sorts into a new array, so the composition keeps its own order; clips with the same start stay
 * as they were.
 */
const inStartOrder = (clips: readonly EditorClip[]) => clips.toSorted((a, b) => a.startMs - b.startMs)

function warningsFor(composition: EditorComposition, gaps: readonly Gap[]): string[] {
  const { clips } = composition
  const missing = clips.filter(({ unresolved }) => unresolved).length
  const notGenerated = clips.filter(isEmptyAiBlock).length
  const gapMs = gaps.reduce((sum, { durationMs }) => sum + durationMs, 0)
  // The floor of 1 avoids dividing by zero on an empty timeline. A share under 25% is not
  // mentioned, though the gaps still are.
  const gapShare = Math.round((100 * gapMs) / Math.max(1, endOf(composition)))
  const share = gapShare >= 25 ? ` — ${gapShare}% of the video` : ''
  return [
    clips.length === 0 && 'The timeline is empty.',
    missing > 0 &&
      `${missing} clip(s) point at media that is not available — they will be skipped on export.`,
    notGenerated > 0 &&
      `${notGenerated} AI block(s) have not been generated yet and will not appear in the export.`,
    gaps.length > 0 &&
      `${gaps.length} gap(s) on the main track totalling ${lengthLabel(gapMs)}${share}; those stretches export as black.`,
  ].filter(warning => warning !== false)
}

export function describeComposition(
  comp: CompositionStore,
  options: { clips?: boolean; maxClips?: number } = {},
) {
  const { clips: withClips = true, maxClips = MOST_CLIPS } = options
  const { composition, durationMs, canUndo, canRedo, selectedClipIds, selectedClipId } = comp
  const { width, height, fps, extraAspects = [], tracks, clips } = composition
  const gaps = mainTrackGaps(composition)
  // Zero or less when all clips fit, and then no notice is added. `clipCount` tells the full
  // number either way.
  const left = clips.length - maxClips
  // A selection of several wins over the single id, which is used when the list is empty.
  const selection = selectedClipIds.length > 0 ? [...selectedClipIds] : selectedClipId ? [selectedClipId] : []
  return {
    canvas: { width, height, fps, aspect: canvasAspectLabel(width, height), extraAspects: [...extraAspects] },
    durationMs: Math.round(durationMs),
    duration: timecode(durationMs),
    trackCount: tracks.length,
    clipCount: clips.length,
    tracks: tracks.map(({ id, kind, label, isMain, disabled }) => ({
      id,
      kind,
      label,
      isMain: isMain === true,
      disabled: disabled === true,
      clipCount: comp.clipsOf(id).length,
    })),
    ...(withClips && { clips: inStartOrder(clips).slice(0, maxClips).map(clipRow) }),
    ...(withClips && left > 0 && { clipsTruncated: `${left} more — ask for a track or a range` }),
    gaps,
    warnings: warningsFor(composition, gaps),
    history: { canUndo, canRedo },
    selection,
  }
}

export type CompositionView = ReturnType<typeof describeComposition>

/** Everything about one clip; null when there is none of that id. */
export function describeClip(comp: CompositionStore, clipId: string) {
  const clip = comp.clipById(clipId)
  if (!clip) return null
  const track = comp.composition.tracks.find(({ id }) => id === clip.trackId)
  const { srcDurationMs, speedCurve } = clip
  // The row has to be spread first: its number of keyframes and its bare effect types are then
  // replaced by the full lists under the same keys. A source length at or above `NO_LENGTH_LIMIT`,
  // as a still image can have, is told as null.
  return {
    ...clipRow(clip),
    track: track ? { id: track.id, kind: track.kind, label: track.label } : null,
    inMs: Math.round(clip.inMs),
    srcDurationMs:
      srcDurationMs === undefined || srcDurationMs >= NO_LENGTH_LIMIT ? null : Math.round(srcDurationMs),
    mimeType: clip.mimeType ?? null,
    linkGroupId: clip.linkGroupId ?? null,
    textStyle: clip.text ?? null,
    shape: clip.shape ?? null,
    transform: clip.transform ?? null,
    keyframes: clip.keyframes ?? [],
    color: clip.color ?? null,
    eq: clip.eq ?? null,
    frame: clip.frame ?? null,
    fx: (clip.fx ?? []).map(({ id, type, startMs, durationMs, easing, params }) => ({
      id,
      type,
      startMs,
      durationMs,
      easing,
      params,
    })),
    effects: clip.effects ?? [],
    ai: clip.ai ?? null,
    voice: clip.voice ?? null,
    speedCurve: speedCurve ? { points: speedCurve.points, smooth: speedCurve.smooth } : null,
    animate: clip.animate ? describeAnimateBlock(clip) : null,
  }
}

export function describeAnimateBlock(clip: EditorClip) {
  const { animate, sourceType, durationMs } = clip
  if (!animate) return null
  const { html, renderedHtml } = animate
  // A block that has been rendered plays as a file clip, so the source type tells it. Without a
  // `renderedHtml` to compare with, the page is reported as unchanged. A block length of 0 falls
  // back to the length of the clip.
  const rendered = sourceType === 'file'
  return {
    status: animate.status,
    rendered,
    htmlChangedSinceRender: rendered && renderedHtml !== undefined && renderedHtml !== html,
    width: animate.width,
    height: animate.height,
    fps: animate.fps,
    durationMs: Math.round(animate.durationMs || durationMs),
    clipDurationMs: Math.round(durationMs),
    error: animate.error ?? null,
    assets: animate.assets.map(describeAsset),
    transcript: animate.transcript.slice(-MOST_MESSAGES).map(({ role, text }) => ({ role, text })),
    html,
  }
}

/**
 * Adds the `asset:` form of the token under `use`. An empty MIME type becomes null, whereas a
 * width, height or length of 0 stays 0.
 */
function describeAsset(asset: AnimateAsset) {
  const { token, name, kind, mimeType, width, height, durationMs } = asset
  return {
    token,
    use: `asset:${token}`,
    name,
    kind,
    mimeType: mimeType || null,
    width: width ?? null,
    height: height ?? null,
    durationMs: durationMs ?? null,
  }
}
