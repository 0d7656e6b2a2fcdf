/*
 * Each tool here changes one clip of the open project: its level, speed, fades, direction, speed
 * ramp or equaliser. A run resolves the project and the clip first, turns the loosely typed
 * arguments into values, hands those to a setter on the composition, and answers with a fresh
 * description of the clip. Bad input ends in `refuseTool`, which the code counts on not returning:
 * it stands in as a fallback value and ahead of lines that need the check to have passed. The two
 * helpers, for speed curves and for EQ, build a complete value before the setter is called, so
 * input they refuse leaves that setting as it was.
 */
import { MAX_SPEED, MIN_SPEED } from '../model/limits'
import { EQ_BANDS, flatEq } from '../model/sound/eq'
import { EQ_PRESETS } from '../model/sound/eqPresets'
import { timecode } from '../model/time'
import { SPEED_RAMPS } from '../model/timing/speedRamps'
import type { AudioEq, FadeCurve, SpeedCurve } from '../model/types'
import { fieldsOf } from '../services/fieldsOf'
import { numbersIn, optionalBoolean, optionalNumber, optionalString, requireString } from './arguments'
import { describeClip } from './describe'
import { projectTotals, quoted, requireClip, requireProject, revealClip } from './openProject'
import { flag, keysOf, listOf, number, oneOf, record, text, withHints } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'

/** How a clip plays and sounds over its whole length. */

export const setClipProperties: ToolRecord = {
  name: 'set_clip_properties',
  title: 'Change how a clip plays',
  description:
    'Sets level, mute, opacity, speed or label in one call: footage that is too loud under a voice, a see-through overlay, a shot that should run fast. Speed changes the length of the clip, so read the timeline again when positions matter.',
  inputSchema: record(
    {
      clip_id: text(),
      volume: number('0–2, where 1 is unchanged.'),
      muted: flag(),
      opacity: number('0–1.'),
      speed: number('0.25–4. Above 1 is faster and shorter.'),
      label: text(),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id } = requireClip(context, requireString(args, 'clip_id'))
    // `numbersIn` maps argument names to property names. Volume and speed are split off because
    // they have setters of their own; what remains goes into the general `updateClip` patch.
    const { volume, speed, ...patch } = numbersIn(args, {
      volume: 'volume',
      speed: 'speed',
      opacity: 'opacity',
    })
    // The test is against undefined, not for truth, so a volume of 0 reaches the setter and
    // silences the clip.
    if (volume !== undefined) comp.setClipVolume(id, volume)
    if (speed !== undefined) comp.setClipSpeed(id, speed)
    const muted = optionalBoolean(args, 'muted')
    const label = optionalString(args, 'label')
    // `muted: false` must get through to unmute a clip, hence the undefined check, while an empty
    // label is dropped and the old one stays. With `muted` false and `label` '' the patch carries
    // `muted: false` and no label.
    comp.updateClip(id, { ...patch, ...(muted !== undefined && { muted }), ...(label && { label }) })
    // Read again after the edits, so that the answer quotes the new label when this call changed
    // it.
    const clip = requireClip(context, id)
    revealClip(context, clip)
    return toolOk(`Updated ${quoted(clip.label)}.`, {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

/**
 * Serves the schema, the check in `run` and the refusal text, so a curve added here is accepted
 * and listed in one go.
 */
const FADE_CURVES: readonly FadeCurve[] = ['linear', 'exponential', 'logistic']

/**
 * The two ends are independent: a call that names only one leaves the length and curve of the
 * other alone.
 */
export const setClipFade: ToolRecord = {
  name: 'set_clip_fade',
  title: 'Fade a clip in or out',
  description:
    'Brings a clip up from nothing or down to nothing at its own ends: the picture of visual clips, the level of sound. For the first and the last clip of a video, and for music under a voice.',
  inputSchema: record(
    { clip_id: text(), fade_in_ms: number(), fade_out_ms: number(), curve: oneOf(FADE_CURVES) },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id } = requireClip(context, requireString(args, 'clip_id'))
    const asked = optionalString(args, 'curve')
    // The lookup also narrows the plain string to `FadeCurve`. It gives undefined both for an
    // omitted and for an unknown curve, so the next line looks at `asked` to refuse only the
    // second case.
    const curve = FADE_CURVES.find(known => known === asked)
    if (asked && !curve) refuseTool(`Unknown curve "${asked}". Use one of: ${FADE_CURVES.join(', ')}.`)
    for (const edge of ['in', 'out'] as const) {
      const durationMs = optionalNumber(args, `fade_${edge}_ms`)
      // An end without a length is skipped together with its curve, so `curve` takes effect only
      // on ends whose length is in the same call. A length of 0 is not skipped and goes to the
      // setter.
      if (durationMs === undefined) continue
      comp.setClipFade(id, edge, durationMs)
      if (curve) comp.setClipFadeCurve(id, edge, curve)
    }
    const clip = requireClip(context, id)
    revealClip(context, clip)
    // The lengths come from the clip as it is now, not from the arguments, so an end this call did
    // not touch is reported too. An unset fade reads as 0.
    const { fadeInMs = 0, fadeOutMs = 0 } = clip
    const lengths = `in ${Math.round(fadeInMs)}ms, out ${Math.round(fadeOutMs)}ms`
    return toolOk(`Fades on ${quoted(clip.label)}: ${lengths}.`, { clip: describeClip(comp, id) })
  },
}

export const reverseClip: ToolRecord = {
  name: 'reverse_clip',
  title: 'Play a clip backwards',
  description:
    'Plays the footage backwards in the same place: a reveal that closes again, a drink that leaves the glass. The trim does not move, so it is a switch, and `reversed` false brings back exactly what was there. The sound runs backwards too, also where it has been split out. Speed stays as set.',
  inputSchema: record(
    { clip_id: text(), reversed: flag('Omit or true to reverse; false to play forwards again.') },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, sourceType } = requireClip(context, requireString(args, 'clip_id'))
    // Omitting the flag means reverse. Only an explicit false plays the clip forwards, so
    // repeating the call does not toggle it back.
    const reversed = optionalBoolean(args, 'reversed') ?? true
    // Checked before the setter, so a refused title is left unchanged.
    if (sourceType === 'text') refuseTool('A title has no footage to reverse.')
    comp.setClipReversed(id, reversed)
    revealClip(context, comp.clipById(id))
    const summary = `${quoted(label)} ${reversed ? 'now plays backwards' : 'plays forwards again'}.`
    return toolOk(summary, { clip: describeClip(comp, id), ...projectTotals(context) })
  },
}

export const setClipSpeedCurve: ToolRecord = {
  name: 'set_clip_speed_curve',
  title: 'Ramp a clip’s speed over time',
  description: `Lets the speed change within a clip: slow motion that eases in, a whip that takes off and lands. For one steady speed use \`set_clip_properties\`. Presets: ${withHints(SPEED_RAMPS)}. Points of your own give \`at_pct\` from 0 to 1 across the clip and a speed from ${MIN_SPEED} to ${MAX_SPEED}. The length of the clip follows the mean of the curve, so read the timeline again.`,
  inputSchema: record(
    {
      clip_id: text(),
      preset: oneOf(keysOf(SPEED_RAMPS)),
      points: listOf(
        record({ at_pct: number('0 = clip start, 1 = clip end.'), speed: number() }, ['at_pct', 'speed']),
        'Custom curve. At least two points; the ends anchor it.',
      ),
      smooth: flag('Ease the ramps into an S rather than straight lines.'),
      clear: flag('Remove the curve and go back to one steady speed.'),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    // `clear` wins over everything else: the curve is then null, and `preset` and `points` are not
    // even read, so mistakes in them cause no refusal.
    const curve = optionalBoolean(args, 'clear') ? null : speedCurveFrom(args)
    comp.setSpeedCurve(id, curve)
    // The clip is fetched again because the ramp changes how long it runs, and the summary quotes
    // the new duration.
    const clip = requireClip(context, id)
    revealClip(context, clip)
    // Speeds of 1, 0.5 and 2 read as "1× → 0.5× → 2×". With a null curve this is undefined, and
    // the summary takes its other branch.
    const speeds = curve?.points.map(({ speed }) => `${speed}×`).join(' → ')
    const summary = curve
      ? `${quoted(label)} now ramps ${speeds} and runs ${timecode(clip.durationMs)}.`
      : `${quoted(label)} plays at one steady speed again.`
    return toolOk(summary, { clip: describeClip(comp, id), ...projectTotals(context) })
  },
}

/**
 * A preset takes precedence over `points`, which are then ignored. With neither, the call is
 * refused rather than given a default ramp.
 */
function speedCurveFrom(args: ToolArguments): SpeedCurve {
  const smooth = optionalBoolean(args, 'smooth')
  const preset = optionalString(args, 'preset')
  if (preset) {
    const ramp =
      SPEED_RAMPS.find(({ key }) => key === preset) ??
      refuseTool(`Unknown speed preset. Use one of: ${keysOf(SPEED_RAMPS).join(', ')}.`)
    // `??` lets an explicit `smooth: false` override a preset that is smooth; only an omitted flag
    // takes the preset's own setting.
    return { points: ramp.curve.points, smooth: smooth ?? ramp.curve.smooth }
  }
  const { points } = args
  // Returning the refusal lets the compiler treat `points` as an array from here on.
  if (!Array.isArray(points)) return refuseTool('Give a `preset`, a set of `points`, or `clear: true`.')
  if (points.length < 2) refuseTool('A curve needs at least two points — one at each end of the clip.')
  return {
    points: points.map(point => {
      // Each point is rebuilt from its two known fields, so extra ones are dropped. The check
      // compares with undefined because an `at_pct` of 0 is the start of the clip and must pass.
      const { atPct, speed } = numbersIn(fieldsOf(point), { at_pct: 'atPct', speed: 'speed' })
      if (atPct === undefined || speed === undefined)
        return refuseTool('Each point needs `at_pct` and `speed`.')
      return { atPct, speed }
    }),
    smooth: smooth ?? true,
  }
}

/**
 * The schema, the tool description and the check in `eqFrom` share this list, so the bands offered
 * are the bands accepted.
 */
const BAND_FREQUENCIES = EQ_BANDS.map(({ hz }) => hz)

export const setClipEq: ToolRecord = {
  name: 'set_clip_eq',
  title: 'Shape a clip’s sound',
  description: `Equalises a clip with sound, when speech is muddy, when music has to sit under a voice, or when a rumble should go. Presets: ${withHints(EQ_PRESETS)}. The bands are at ${BAND_FREQUENCIES.join(', ')} Hz.`,
  inputSchema: record(
    {
      clip_id: text(),
      preset: oneOf(keysOf(EQ_PRESETS)),
      bands: listOf(
        record({ hz: { type: 'number', enum: BAND_FREQUENCIES }, gain_db: number() }, ['hz', 'gain_db']),
      ),
      low_cut_hz: number('Remove everything below this.'),
      high_cut_hz: number('Remove everything above this.'),
      gain_db: number('Output trim after the bands.'),
      clear: flag(),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, eq } = requireClip(context, requireString(args, 'clip_id'))
    const clears = optionalBoolean(args, 'clear')
    // The clip's present EQ goes in as the starting point, so a call without a preset adjusts what
    // is there instead of starting over.
    comp.setClipEq(id, clears ? null : eqFrom(args, eq), { snapshot: true })
    const preset = optionalString(args, 'preset')
    const summary = clears
      ? `Cleared the EQ on ${quoted(label)}.`
      : `Shaped the sound on ${quoted(label)}${preset ? ` (${preset})` : ''}.`
    return toolOk(summary, { clip: describeClip(comp, id) })
  },
}

/**
 * Builds the whole EQ in layers, later ones winning: the preset, or else the clip's current EQ, or
 * else a flat one; then the bands of this call; then the cuts and the output trim. Naming a preset
 * therefore discards the current settings, while naming just one band keeps the others.
 */
function eqFrom(args: ToolArguments, current: AudioEq | undefined): AudioEq {
  const key = optionalString(args, 'preset')
  const preset = EQ_PRESETS.find(known => known.key === key)
  if (key && !preset) refuseTool(`Unknown EQ preset. Use one of: ${keysOf(EQ_PRESETS).join(', ')}.`)
  const base = preset?.eq ?? current ?? flatEq()
  // Keyed by frequency, so if a band is listed twice the last entry counts. A band without
  // `gain_db` is set to 0, not left as it was.
  const gains = new Map(
    (Array.isArray(args.bands) ? args.bands : []).map(item => {
      const band = fieldsOf(item)
      if (band.hz === undefined) refuseTool(`Each band needs \`hz\`, one of: ${BAND_FREQUENCIES.join(', ')}.`)
      // The comparison is strict: a frequency sent as a string does not match. The refusal lists
      // the valid bands so that the caller can correct itself.
      if (!BAND_FREQUENCIES.some(hz => hz === band.hz)) {
        refuseTool(`No EQ band at ${String(band.hz)} Hz. Bands: ${BAND_FREQUENCIES.join(', ')}.`)
      }
      return [band.hz, optionalNumber(band, 'gain_db') ?? 0]
    }),
  )
  // The flat bands fill in whatever the base lacks. If flat has bands A and B and the base only B,
  // the result holds A from flat and B from the base, in the order of the flat list.
  const known = new Map([...flatEq().bands, ...base.bands].map(band => [band.hz, band]))
  // The `gainDb` inside a band is that band's own gain; the one set by the last spread is the
  // output trim of the whole EQ. Both arrive as `gain_db`, one level apart.
  return {
    ...base,
    bands: [...known.values()].map(band => ({ ...band, gainDb: gains.get(band.hz) ?? band.gainDb })),
    ...numbersIn(args, { low_cut_hz: 'lowCutHz', high_cut_hz: 'highCutHz', gain_db: 'gainDb' }),
  }
}
