/*
 * Finds the beat of a music clip on the timeline and lays the shots of a track on it. Both tools
 * go through `analyseTimelineAudio`, which decodes and analyses the sound and turns source times
 * into timeline times. Cutting then thins the beats or bars to cut points and lays the shots
 * either into the slots between them or, on the magnetic main track, end to end. Clips left
 * without a cut point are parked behind the last shot. The clips to move are read after the last
 * wait and changed in one step.
 */
import { clipEndMs } from '../model/media'
import { MIN_CLIP_MS } from '../model/limits'
import type { ClipPlacement } from '../model/store/retiming'
import { timecode } from '../model/time'
import { clipMeanSpeed } from '../model/timing/speed'
import type { EditorClip } from '../model/types'
import { decodeToMono } from '../timeline/media/decodeAudio'
import { optionalBoolean, optionalNumber, optionalString, stringsIn } from './arguments'
import { projectTotals, quoted, requireClip, requireProject } from './openProject'
import { flag, listOf, number, record, text } from './schema'
import { analyseInBackground } from './sound/analyseInBackground'
import type { BeatAnalysis } from './sound/beats'
import { sourceToTimeline, withinClip } from './sound/clipTimes'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'
import { requireTrack } from './tracks'

/**
 * Below this confidence `cut_to_beat` refuses, while `analyze_audio` still answers and warns.
 */
const TRUSTED_FROM = 0.3
const STEADY_FROM = 0.5

/**
 * `analysis` keeps the times of the source; `beatMs` and `downbeatMs` are in timeline time,
 * ascending and limited to the part that the clip plays. `clip` is read after the analysis, so its
 * place fits these times.
 */
export interface TimelineBeats {
  clip: EditorClip
  analysis: BeatAnalysis
  /** On the timeline, where the clip plays them. */
  beatMs: number[]
  downbeatMs: number[]
}

/** The clip that is most likely the music. */
function longestSound({ comp }: ToolContext): EditorClip | undefined {
  // A clip counts when it is on an audio track, has a source and is not muted. On equal lengths
  // the earlier one in the list stays, because of the `>=`.
  return comp?.composition.clips
    .filter(({ trackId, srcUrl, muted }) => comp.trackKindOf(trackId) === 'audio' && srcUrl && !muted)
    .reduce<EditorClip | undefined>(
      (longest, clip) => (longest && longest.durationMs >= clip.durationMs ? longest : clip),
      undefined,
    )
}

export async function analyseTimelineAudio(context: ToolContext, clipId?: string): Promise<TimelineBeats> {
  requireProject(context)
  const clip =
    (clipId ? requireClip(context, clipId) : longestSound(context)) ??
    refuseTool(
      'There is no audible audio on the timeline to analyse. Add music with `add_music`, or name a clip with `clip_id`.',
    )
  // Kept from before the waits: the id finds the clip again, and the source shows whether the
  // sound is still the same.
  const { id, srcUrl } = clip
  const name = quoted(clip.label)
  const sound = await decodeToMono(srcUrl ?? refuseTool(`${name} has no loaded audio to analyse.`))
  if (!sound) {
    return refuseTool(`${name} could not be decoded — it may be silent, still loading, or not really audio.`)
  }
  const analysis = await analyseInBackground(sound)
  const placed = requireClip(context, id) // it may have moved meanwhile
  if (placed.srcUrl !== srcUrl) refuseTool(`${name} was given other sound while it was analysed. Try again.`)
  return {
    clip: placed,
    analysis,
    beatMs: onTimeline(placed, analysis.beatMs),
    downbeatMs: onTimeline(placed, analysis.downbeatMs),
  }
}

/**
 * Sorted because the callers rely on ascending times, for instance for the slot from one cut to
 * the next.
 */
const onTimeline = (clip: EditorClip, sourceTimes: readonly number[]) =>
  withinClip(
    clip,
    sourceTimes.map(ms => sourceToTimeline(clip, ms)),
  ).sort((a, b) => a - b)

/**
 * Both limits are inclusive: 0.5 reads as steady, 0.3 as wandering, 0.29 as no pulse.
 */
function verdictOn({ confidence }: BeatAnalysis): string {
  if (confidence >= STEADY_FROM) return 'Steady enough to cut on.'
  if (confidence >= TRUSTED_FROM) return 'A pulse is there but it wanders — check a few cuts by eye.'
  return 'No steady pulse. Do NOT cut to this grid; use `onsetMs`, or place cuts by eye.'
}

export const analyzeAudio: ToolRecord = {
  name: 'analyze_audio',
  title: 'Find the beat',
  description:
    'Finds the tempo of the music on the timeline, the times of its beats and bars, and where the track changes its energy. Call it before you cut a montage: shots that change on the beat look meant. Check `confidence` before you trust the grid, because a track without a steady pulse still yields evenly spaced numbers.',
  inputSchema: record({
    clip_id: text('The audio clip to listen to. Default: the longest audible one, usually the music.'),
  }),
  readOnly: true,
  async run(args, context) {
    const { clip, analysis, beatMs, downbeatMs } = await analyseTimelineAudio(
      context,
      optionalString(args, 'clip_id'),
    )
    const { bpm, confidence, onsetMs } = analysis
    // Sections are trimmed to the stretch that the clip plays. For a clip at 1000–4000 ms, a
    // section mapped to 500–1800 becomes 1000–1800, and one mapped to 4000–6000 is dropped because
    // nothing of it is left.
    const sections = analysis.sections.flatMap(section => {
      const [from = 0, to = 0] = [section.startMs, section.endMs]
        .map(ms => sourceToTimeline(clip, ms))
        .sort((a, b) => a - b)
      const startMs = Math.max(clip.startMs, from)
      const endMs = Math.min(clipEndMs(clip), to)
      return endMs > startMs ? [{ ...section, startMs, endMs }] : []
    })
    const [first, second] = beatMs
    const found = `${beatMs.length} beats, ${downbeatMs.length} bars`
    return toolOk(
      `${quoted(clip.label)} runs at ${bpm} BPM (confidence ${confidence}). ${found}. ${verdictOn(analysis)}`,
      {
        clipId: clip.id,
        bpm,
        confidence,
        beatMs,
        downbeatMs,
        onsetMs: onTimeline(clip, onsetMs),
        sections: sections.toSorted((a, b) => a.startMs - b.startMs),
        beatIntervalMs: first !== undefined && second !== undefined ? second - first : null,
      },
    )
  },
}

/** The times at which shots may change. */
function cutPointsOf({ beatMs, downbeatMs }: TimelineBeats, every: number, wantsBars: boolean) {
  // A single bar line makes no slot, so the plain beats are used then, even when bars are wanted.
  const onBars = wantsBars && downbeatMs.length >= 2
  // `every` counts beats, and a bar is taken as four of them: 8 keeps every second bar line, 4
  // keeps each one. So do 1 and 2, as the step cannot fall below 1.
  const step = onBars ? Math.max(1, Math.round(every / 4)) : every
  return { onBars, cuts: (onBars ? downbeatMs : beatMs).filter((_, index) => index % step === 0) }
}

/** How long a clip can run from its in-point. */
function footageMs(clip: EditorClip): number {
  // A source of unknown length sets no limit. Otherwise the rest after the in-point is divided by
  // the speed: 10,000 ms of source from 4000 on, at mean speed 2, last 3000 ms.
  return clip.srcDurationMs === undefined ? Infinity : (clip.srcDurationMs - clip.inMs) / clipMeanSpeed(clip)
}

/**
 * `slotMs` is the time the shot was meant to fill; a smaller `durationMs` marks a shot whose
 * footage ran out.
 */
interface Shot extends ClipPlacement {
  slotMs: number
}

/** Each shot starts on a cut point and holds until the next one, or as long as its footage lasts. */
function shotsBetween(clips: readonly EditorClip[], cuts: readonly number[]): Shot[] {
  return clips.flatMap((clip, index) => {
    const startMs = cuts[index]
    const endMs = cuts[index + 1]
    // The last cut only ends a slot, so n cuts hold n - 1 shots. The clips that miss out are the
    // tail of the list, which lets the caller find them by count.
    if (startMs === undefined || endMs === undefined) return []
    const slotMs = endMs - startMs
    const durationMs = Math.max(MIN_CLIP_MS, Math.floor(Math.min(slotMs, footageMs(clip))))
    return [{ clipId: clip.id, startMs, durationMs, slotMs }]
  })
}

/**
 * On the magnetic track nothing can wait for a beat: a shot begins where the last one ends, and ends on the last
 * beat that its footage reaches. The first change comes no earlier than `changesFromMs`.
 */
function shotsEndToEnd(
  clips: readonly EditorClip[],
  { fromMs, changesFromMs }: { fromMs: number; changesFromMs: number },
  cuts: readonly number[],
  beats: readonly number[],
): Shot[] {
  const shots: Shot[] = []
  const [first = 0, second = 0] = cuts
  // Bars at 500 and 2500 give 1000 ms, so a shot from 0 passes over the bar at 500 and changes at
  // 2500.
  const shortestMs = Math.max(MIN_CLIP_MS, (second - first) / 2) // no flicker before the first bar
  let startMs = fromMs
  for (const clip of clips) {
    const earliestMs = Math.max(startMs + shortestMs, changesFromMs)
    const cutMs = cuts.find(ms => ms >= earliestMs)
    if (cutMs === undefined) break
    const reachMs = startMs + footageMs(clip)
    // Footage that falls short of the cut ends on the last beat it reaches, provided that leaves
    // at least `MIN_CLIP_MS`; failing that, where the footage ends. Reaching 1200 ms with beats
    // every 500, the shot ends at 1000.
    const endMs =
      reachMs >= cutMs
        ? cutMs
        : (beats.findLast(ms => ms <= reachMs && ms >= startMs + MIN_CLIP_MS) ?? Math.floor(reachMs))
    shots.push({ clipId: clip.id, startMs, durationMs: endMs - startMs, slotMs: cutMs - startMs })
    startMs = endMs
  }
  return shots
}

function clipsToRetime(context: ToolContext, args: ToolArguments, startMs: number): EditorClip[] {
  const comp = requireProject(context)
  const trackId = optionalString(args, 'track_id')
  const track = (trackId ? requireTrack(comp, trackId) : comp.mainTrack) ?? refuseTool('No such track.')
  // Named clips keep the order asked for. Without a list, a clip still running at `startMs` is
  // taken too: from 4600 on, one at 3000–6000 is included.
  const clips = Array.isArray(args.clip_ids)
    ? stringsIn(args, 'clip_ids').map(id => requireClip(context, id))
    : comp.clipsOf(track.id).filter(clip => clipEndMs(clip) > startMs)
  return clips.length > 0 ? clips : refuseTool('There are no clips on that track to retime.')
}

export const cutToBeat: ToolRecord = {
  name: 'cut_to_beat',
  title: 'Make every shot change on the beat',
  description:
    'Gives the clips of a track new times, so that each starts on a beat and runs until the next one: the montage cut. `every` changes the shot on every beat (1), every other beat (2) or once a bar (4); a bar is the safest choice unless the montage should be fast. Clips keep their own in-points: only when a shot starts and how long it holds change. Call `analyze_audio` first and look at the confidence.',
  inputSchema: record({
    track_id: text('The picture track to retime. Default: the main track.'),
    music_clip_id: text('The audio that sets the beat. Default: the longest.'),
    every: number('Shots change every N beats: 1 is every beat, 4 once a bar. Default 4.'),
    start_ms: number(
      'Only retime clips at or after this time; with `clip_ids`, where the first of them goes. Default 0.',
    ),
    clip_ids: listOf(
      text(),
      'Retime exactly these clips, in this order, in place of the whole track. They go to the front of the film unless `start_ms` says where.',
    ),
    use_bars: flag('Align to bar lines rather than to plain beats. Default true when `every` is 4.'),
  }),
  async run(args, context) {
    const comp = requireProject(context)
    // The only wait in this tool. The rest runs without a pause, so the clips read below cannot
    // move before the step that changes them.
    const beats = await analyseTimelineAudio(context, optionalString(args, 'music_clip_id'))
    const { clip: music, analysis } = beats
    const { bpm, confidence } = analysis
    const name = quoted(music.label)
    if (confidence < TRUSTED_FROM) {
      refuseTool(
        `${name} has no steady pulse (confidence ${confidence}), so cutting to its grid would sync the shots to nothing. Pick a different bed, or place the cuts by hand.`,
      )
    }
    // Rounded and held at 1 or more: 0 becomes 1, and 2.6 becomes 3.
    const every = Math.max(1, Math.round(optionalNumber(args, 'every') ?? 4))
    const { onBars, cuts } = cutPointsOf(beats, every, optionalBoolean(args, 'use_bars') ?? every === 4)
    if (cuts.length < 2) {
      refuseTool(
        `There are only ${cuts.length} cut point(s) in ${name} at every ${every} beat(s) — not enough to cut against. Lower \`every\`, or use a longer bed.`,
      )
    }
    const startMs = optionalNumber(args, 'start_ms') ?? 0
    const clips = clipsToRetime(context, args, startMs)
    const later = cuts.filter(ms => ms >= startMs)
    if (later.length === 0) {
      refuseTool(
        `There are no cut points at or after ${timecode(startMs)} — the music ends at ${timecode(clipEndMs(music))}.`,
      )
    }
    const ids = new Set(clips.map(({ id }) => id))
    // The magnetic way needs the magnet on and each chosen clip on the main track; one clip from
    // elsewhere makes the whole call use free slots.
    const isMagnetic = comp.snapModeOn() && clips.every(comp.isMainClip)
    const kept = isMagnetic ? comp.clipsOf(comp.mainTrack?.id ?? '').filter(({ id }) => !ids.has(id)) : []
    const after = kept.filter(clip => clip.startMs >= startMs)
    // The length of what stays before the shots, which on a track without gaps is where the first
    // one begins. With three clips of 3000 ms and a start of 4600, the first clip stays and the
    // shots begin at 3000.
    const fromMs = totalMs(kept) - totalMs(after)
    const shots = isMagnetic
      ? shotsEndToEnd(clips, { fromMs, changesFromMs: startMs }, cuts, beats.beatMs)
      : shotsBetween(clips, later)
    const parked = clips.slice(shots.length)

    comp.asOneStep(() => {
      // Behind the shots come the clips that were not chosen but stood at or after the start, then
      // those without a beat. Off the magnetic track `after` is empty, so clips that were not
      // chosen are not passed on.
      comp.retimeClips([...shots, ...placesAfter(shots, [...after, ...parked], fromMs)])
      showMoment(context, shots[0]?.startMs ?? 0)
      comp.selectClip(shots[0]?.clipId ?? null)
    })

    const short = shots.flatMap(({ clipId, durationMs, slotMs }) => {
      const label = quoted(clips.find(({ id }) => id === clipId)?.label)
      return durationMs < slotMs ? [`${label} (${timecode(durationMs)} left, needs ${timecode(slotMs)})`] : []
    })
    const grid = onBars ? 'the bar' : `every ${every} beat(s)`
    const notes = [
      short.length > 0 &&
        `${short.length} shot(s) are shorter than their slot and ${isMagnetic ? 'change on an earlier beat' : 'will hold a frozen last frame'}: ${short.join(', ')}.`,
      parked.length > 0 &&
        `${parked.length} clip(s) had no beat left to sit on and were parked at the end — remove them, or use a longer bed.`,
    ].filter(note => note !== false)
    return toolOk(
      [`${shots.length} shot(s) now change on ${grid} of ${name} (${bpm} BPM).`, ...notes].join(' '),
      {
        bpm,
        confidence,
        placed: shots.map(({ clipId }) => {
          // Read again after the change, so the answer tells what the store now holds rather than
          // what was asked of it.
          const clip = requireClip(context, clipId)
          return { id: clipId, label: clip.label, atMs: clip.startMs, durationMs: clip.durationMs }
        }),
        ...(short.length > 0 && { shortShots: short }),
        ...(parked.length > 0 && { parkedClipIds: parked.map(({ id }) => id) }),
        ...projectTotals(context),
      },
    )
  },
}

const totalMs = (clips: readonly EditorClip[]) => clips.reduce((sum, { durationMs }) => sum + durationMs, 0)

/** One after the other behind the last shot, or from a time on when there is none. */
function placesAfter(
  shots: readonly ClipPlacement[],
  clips: readonly EditorClip[],
  fromMs: number,
): ClipPlacement[] {
  // A shot at 5000 ms that lasts 1000 puts the next clip at 6000; if that one lasts 3000, another
  // follows at 9000.
  const last = shots.at(-1)
  let startMs = last ? last.startMs + last.durationMs : fromMs
  return clips.map(({ id: clipId, durationMs }) => {
    const place = { clipId, startMs, durationMs }
    startMs += durationMs
    return place
  })
}
