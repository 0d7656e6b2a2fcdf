/*
 * Draws frames from a stretch of the timeline onto one sheet, with the mixed loudness of the same
 * stretch beneath them. The sample times come first, spread evenly or taken from the beats of the
 * music. The stage is then moved to each time in turn and painted into a cell, and the sound is
 * decoded after that. The same lists of cuts and beats mark both the frame labels and the sound
 * strip, so the two can be compared. What could not be drawn or decoded is named in the summary
 * and does not fail the call.
 */
import { clipEndMs, isImageMime } from '../model/media'
import { clamp, times } from '../model/numbers'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import { drawAspectOverlays } from '../render/capture/aspectOverlays'
import type { StripClip } from '../render/capture/audioStrip'
import { contactSheet, defaultSheetColumns, type SheetFrame } from '../render/capture/contactSheet'
import { repaintStage } from '../render/capture/repaintStage'
import { decodeToMono } from '../timeline/media/decodeAudio'
import { optionalBoolean, optionalNumber, optionalString } from './arguments'
import { aspectGuidesFor } from './aspectGuides'
import { analyseTimelineAudio, type TimelineBeats } from './beatTools'
import { shownTime, showsSomething } from './frameTool'
import { quoted, requireProject, requireStage } from './openProject'
import { ASPECT_GUIDES_SCHEMA, flag, number, record, text } from './schema'
import { mixEnvelope, type EnvelopeSource } from './sound/mixEnvelope'
import { withStage } from './stageTurns'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'

/**
 * Must stay at 2 or more, because evenSamples divides by the count less one.
 */
const FEWEST_FRAMES = 2
const MOST_FRAMES = 36
const MOST_COLUMNS = 12
const DEFAULT_WIDTH = 1200
const WIDEST = 4096
const FRAME_PATIENCE_MS = 2500
/** Media that came too late for its frame is there when the others are drawn. */
const ROUNDS = 2
/**
 * Looked at before each clip and not during one, so a decode that has begun may run past it.
 */
const DECODING_BUDGET_MS = 12_000
/** A cut or beat this near to a frame belongs to it. */
const NEAR_MS = 60

/**
 * `fromMs` and `toMs` give the stretch that `peaks` is spread over. `clips` holds only clips on
 * audio tracks, although the loudness includes the sound of videos.
 */
interface AudioLane {
  /** The loudness of everything audible, one value per pixel of the sheet. */
  peaks: number[]
  fromMs: number
  toMs: number
  clips: StripClip[]
}

/**
 * A null lane means that there were audible clips but none could be decoded. That nothing is
 * audible is told by a null in place of the whole result, and soundNote words the two differently.
 */
interface AudioLaneResult {
  lane: AudioLane | null
  sources: string[]
  skipped: string[]
}

/** Mixes what is heard over a stretch of the timeline; null when nothing is. */
export async function audioLaneFor(
  comp: CompositionStore,
  fromMs: number,
  toMs: number,
  columns: number,
): Promise<AudioLaneResult | null> {
  const { tracks, clips } = comp.composition
  const heard = new Set(tracks.filter(track => !track.disabled && track.kind !== 'text').map(({ id }) => id))
  // Keeps clips that can be heard, have a source and overlap the range. Touching is not
  // overlapping: for 2000 to 5000, a clip that ends at 2000 or starts at 5000 is out.
  const candidates = clips.filter(
    clip =>
      heard.has(clip.trackId) &&
      !clip.muted &&
      clip.volume > 0 &&
      clip.srcUrl &&
      ['file', 'ai-video', 'ai-voice'].includes(clip.sourceType) &&
      !isImageMime(clip.mimeType) &&
      clip.startMs < toMs &&
      clipEndMs(clip) > fromMs,
  )
  if (candidates.length === 0) return null

  const isOnAudio = (trackId: string) => comp.trackKindOf(trackId) === 'audio'
  const decoded: EnvelopeSource[] = []
  const sources: string[] = []
  const skipped: string[] = []
  const deadline = Date.now() + DECODING_BUDGET_MS
  for (const clip of candidates) {
    const { label = '', srcUrl = '', trackId } = clip
    // Once the time is up, the remaining clips are named as skipped and the strip is made from
    // what was decoded so far.
    if (Date.now() > deadline) {
      skipped.push(`${label} (out of time)`)
      continue
    }
    const sound = await decodeToMono(srcUrl)
    if (sound) {
      // The decoded fields are spread last, so they win over fields of the clip with the same
      // name.
      decoded.push({ ...clip, ...sound })
      sources.push(label)
    } else if (isOnAudio(trackId)) skipped.push(label) // many films have no sound, and nobody misses it
  }
  if (decoded.length === 0) return { lane: null, sources, skipped }
  // Built from all candidates on audio tracks, so a clip that failed to decode still shows its
  // place. Its times are not cut to the range.
  const bands = candidates
    .filter(({ trackId }) => isOnAudio(trackId))
    .map(({ label = '', startMs, durationMs }) => ({ label, startMs, endMs: startMs + durationMs }))
  const peaks = [...mixEnvelope(decoded, fromMs, toMs, columns)]
  return { lane: { peaks, fromMs, toMs, clips: bands }, sources, skipped }
}

/**
 * `atMs` holds the frames to draw, `beatMs` every beat of the range, sampled or not, and `note` a
 * sentence for the summary, or nothing.
 */
interface Samples {
  atMs: number[]
  beatMs: number[]
  note: string
}

/**
 * Includes both ends of the range: 0 to 10000 with a count of 5 gives 0, 2500, 5000, 7500 and
 * 10000.
 */
function evenSamples(fromMs: number, toMs: number, count: number): Samples {
  const atMs = times(count, i => Math.round(fromMs + ((toMs - fromMs) * i) / (count - 1)))
  return { atMs, beatMs: [], note: '' }
}

function beatSamples({ clip, analysis, beatMs }: TimelineBeats, fromMs: number, toMs: number, count: number) {
  const beats = beatMs.filter(ms => ms >= fromMs && ms <= toMs)
  if (beats.length < 2) refuseTool('There are no beats inside that range to sample on.')
  // Rounded up so that the samples span the whole range without exceeding the count. With 50 beats
  // and a count of 12 the step is 5, which gives 10 frames, from the first beat to the 46th.
  const step = Math.max(1, Math.ceil(beats.length / count))
  const { bpm, confidence } = analysis
  return {
    atMs: beats.filter((_, index) => index % step === 0).slice(0, count),
    beatMs: beats,
    note: ` Sampled on the beat of ${quoted(clip.label)} (${bpm} BPM, confidence ${confidence}).`,
  }
}

/**
 * The limit itself counts as near: with a cut at 1000, a frame at 1060 belongs to it and one at
 * 1061 does not.
 */
const isNear = (times: readonly number[], atMs: number) => times.some(ms => Math.abs(ms - atMs) <= NEAR_MS)

export const captureFilmstrip: ToolRecord = {
  name: 'capture_filmstrip',
  title: 'See the whole cut at once',
  description:
    'Draws frames from across the video on one sheet, each with its number and time, and under them the sound of the same stretch: the waveform of everything audible, with every cut (✂), beat (♪) and frame marked. Call it after you have put a sequence together, and before you call anything finished. Only here do you see what lives in the sequence and not in one frame: a beat that drags, a title left over after its shot, a grade that jumps at a cut, a black hole where media did not load, a voice that runs over a change of shot, music that ends before the picture. `capture_frame` tells how a frame looks; this tells whether the cut works.',
  inputSchema: record({
    from_ms: number('Default 0.'),
    to_ms: number('Default: the end of the video.'),
    count: number(
      `How many frames to sample, ${FEWEST_FRAMES}–${MOST_FRAMES}. Default 12; more of them inspect one moment closely.`,
    ),
    columns: number('Default: roughly square.'),
    max_width: number(`Width of the whole sheet in pixels. Default ${DEFAULT_WIDTH}.`),
    aspect_guides: ASPECT_GUIDES_SCHEMA,
    on_beats: flag('Sample on the beats of the music, to check the sync, and not at even intervals.'),
    music_clip_id: text('The audio that sets the beat. Default: the longest.'),
    audio: flag(
      'Draw the sound under the frames. Default true wherever anything is audible; false saves a second.',
    ),
  }),
  readOnly: true,
  async run(args, context) {
    const comp = requireProject(context)
    const stage = requireStage(context, 'there are no frames')
    if (comp.durationMs <= 0) refuseTool('The timeline is empty — there is nothing to look at yet.')
    const fromMs = Math.max(0, optionalNumber(args, 'from_ms') ?? 0)
    // A range that reaches outside the video is trimmed to it. One that lies wholly behind the end
    // turns negative and is refused below: from 9000 in a video of 8000 leaves −1000.
    const toMs = Math.min(comp.durationMs, optionalNumber(args, 'to_ms') ?? comp.durationMs)
    if (toMs - fromMs < 1) refuseTool(`That range is empty (${timecode(fromMs)}–${timecode(toMs)}).`)

    // Out-of-range counts are pulled to the nearest limit and not refused, so 100 gives 36 frames.
    const count = clamp(Math.round(optionalNumber(args, 'count') ?? 12), FEWEST_FRAMES, MOST_FRAMES)
    const { columns, cellWidth, cellHeight } = gridFor(comp, args, count)
    const guides = aspectGuidesFor(comp, args.aspect_guides)
    const onBeats = optionalBoolean(args, 'on_beats') === true
    const { atMs, beatMs, note } = onBeats
      ? beatSamples(await musicOf(args, context), fromMs, toMs, count)
      : evenSamples(fromMs, toMs, count)
    // A cut is the start of any clip on a video track, so starts on text and audio tracks do not
    // count.
    const cutMs = comp.composition.clips
      .filter(({ trackId }) => comp.trackKindOf(trackId) === 'video')
      .map(({ startMs }) => Math.round(startMs))
      .sort((a, b) => a - b)

    const frames: SheetFrame[] = atMs.map(ms => ({ atMs: ms, canvas: null }))
    const size = { width: cellWidth, height: cellHeight }
    // Times at which nothing is shown are not counted as missing, so no waiting is spent on gaps
    // in the timeline.
    const isMissing = (frame: SheetFrame) =>
      !frame.canvas && showsSomething(comp, shownTime(comp, frame.atMs))
    // Pausing comes first, since running playback would move the playhead away from the time that
    // is being painted.
    await withStage(async () => {
      context.playback?.pause()
      // The missing frames are worked out anew in each round, so the second one goes only to those
      // that are still without a picture.
      for (let round = 0; round < ROUNDS; round++) {
        for (const frame of frames.filter(isMissing)) {
          const shownMs = shownTime(comp, frame.atMs)
          context.playback?.seek(shownMs)
          frame.canvas = await repaintStage(stage, shownMs, size, FRAME_PATIENCE_MS)
          // Drawn onto the frame itself. As a filled frame is not visited again, the guides are
          // laid on just once.
          if (frame.canvas) drawAspectOverlays(frame.canvas, guides)
        }
      }
    })

    const wantsSound = optionalBoolean(args, 'audio') !== false
    // Asks for one loudness value per pixel of the cells' joint width. Cells are whole pixels, so
    // 7 columns in 1200 are 171 wide each and need 1197 values.
    const sound = wantsSound ? await audioLaneFor(comp, fromMs, toMs, cellWidth * columns) : null
    const lane = sound?.lane
    const sheet =
      contactSheet(frames, {
        cellWidth,
        cellHeight,
        columns,
        // The sheet hands over only a time, so the frame's number is found by looking that time up
        // in `atMs`.
        label: ms => {
          const marks = `${isNear(beatMs, ms) ? ' ♪' : ''}${isNear(cutMs, ms) ? ' ✂' : ''}`
          return `${atMs.indexOf(ms) + 1} ${timecode(ms)}${marks}`
        },
        audio: lane && { ...lane, cutMs, beatMs, sampleMs: atMs },
      }) ?? refuseTool('The frames could not be laid out.')

    // Counts the sampled beats, not all beats of the range, as the summary sets the number against
    // the count of frames.
    const beatsWithCut = onBeats ? atMs.filter(ms => isNear(cutMs, ms)).length : 0
    const emptyAtMs = frames.filter(({ canvas }) => !canvas).map(frame => frame.atMs)
    const range = `${timecode(fromMs)} to ${timecode(toMs)}`
    // Parts that do not apply are false or empty and are filtered out. The parts after the first
    // bring their own leading space, so they are joined without one.
    const summary = [
      `${frames.length} frames from ${range}, ${columns} across, numbered 1–${frames.length}.`,
      note,
      onBeats && ` ${beatsWithCut}/${frames.length} sampled beats have a cut on them.`,
      guides.length > 0 && ` Crop guides shown for ${guides.map(({ key }) => key).join(', ')}.`,
      wantsSound && soundNote(sound),
      emptyAtMs.length > 0 &&
        ` ${emptyAtMs.length} frame(s) came back empty (${emptyAtMs.map(timecode).join(', ')}) — those stretches have nothing on the timeline, or their media failed to load.`,
    ]
    return toolOk(summary.filter(Boolean).join(''), {
      dataUrl: sheet.toDataURL('image/png'),
      mimeType: 'image/png',
      fromMs,
      toMs,
      count: frames.length,
      columns,
      atMs,
      cutMs,
      ...(onBeats && { onBeats, beatsWithCut, beatsSampled: frames.length }),
      ...(lane && { audio: { sources: sound?.sources, skipped: sound?.skipped, bands: lane.clips } }),
      ...(emptyAtMs.length > 0 && { emptyAtMs }),
    })
  },
}

const musicOf = (args: ToolArguments, context: ToolContext) =>
  analyseTimelineAudio(context, optionalString(args, 'music_clip_id'))

/**
 * Derives the cells from the sheet. Four columns in 1200 pixels give cells of 300, and for a
 * 1920×1080 project a height of 168.75, rounded to 169. The width is at least 40 pixels per
 * column, so 12 columns need 480 even if less was asked for, and a height of at least 1 keeps very
 * flat canvases drawable.
 */
function gridFor({ composition }: CompositionStore, args: ToolArguments, count: number) {
  const { width, height } = composition
  const wanted = Math.round(optionalNumber(args, 'columns') ?? defaultSheetColumns(count))
  const columns = clamp(wanted, 1, MOST_COLUMNS)
  const sheetWidth = clamp(optionalNumber(args, 'max_width') ?? DEFAULT_WIDTH, columns * 40, WIDEST)
  const cellWidth = Math.floor(sheetWidth / columns)
  return { columns, cellWidth, cellHeight: Math.max(1, Math.round((cellWidth * height) / width)) }
}

/**
 * Tells apart silence, sound that could not be decoded at all, and a strip with or without gaps,
 * so that a missing waveform is not taken for a silent video.
 */
function soundNote(sound: AudioLaneResult | null): string {
  if (!sound) return ' Nothing on the timeline is audible, so there is no sound strip.'
  const { lane, sources, skipped } = sound
  const missing = skipped.join(', ')
  if (!lane) return ` No sound strip: none of the audible clips could be decoded (${missing}).`
  const note = ` Sound strip under the frames from ${sources.length} source(s): ${sources.join(', ')}.`
  return missing ? `${note} Could not decode: ${missing}.` : note
}
