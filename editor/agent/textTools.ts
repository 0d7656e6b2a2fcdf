/*
 * Creates and restyles text clips for the assistant. Both tools turn loosely typed arguments into
 * a partial text record through `textPatch`, hand that to the composition store, and keep the
 * clip's label in step with its words. Adding first settles track and preset, then creates the
 * clip and styles it; updating merges into what the clip already has. Refusals are thrown, while a
 * replaced preset or a remark on the font is only appended to the summary.
 */
import { TEXT_PRESETS, textPreset } from '../model/text/textPresets'
import { timecode } from '../model/time'
import type { ClipText } from '../model/types'
import {
  isGiven,
  numbersIn,
  optionalBoolean,
  optionalNumber,
  optionalString,
  requireString,
} from './arguments'
import { describeClip } from './describe'
import {
  FONT_SCHEMA,
  fontNote,
  GRADIENT_SCHEMA,
  LAYER_EFFECTS_SCHEMA,
  mergeEffectsArg,
  readGradientArg,
} from './looks'
import { projectTotals, quoted, requireClip, requireProject, revealClip } from './openProject'
import { flag, keysOf, number, oneOf, record, text, textOrNull } from './schema'
import { refuseTool, standsInFor, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'
import { requireTrack } from './tracks'

/**
 * Counted in characters: a text of 55 gives a label of its first 40, while the clip keeps all 55.
 */
const LONGEST_LABEL = 40

const ALIGNMENTS = ['left', 'center', 'right'] as const

/** The part of a text record that the arguments set. */
function textPatch(args: ToolArguments, current?: ClipText): Partial<ClipText> {
  // A key gets into the patch only when its argument was usable, so spreading the patch leaves
  // other fields alone. Empty words or an empty colour are dropped. `bold` and `italic` are
  // compared with `undefined`, because `false` has to get through to switch them off. `background`
  // goes by whether it was given, so that a null can clear it.
  const content = optionalString(args, 'content')
  const color = optionalString(args, 'color')
  const bold = optionalBoolean(args, 'bold')
  const italic = optionalBoolean(args, 'italic')
  const fontFamily = optionalString(args, 'font')
  // An unknown value, such as "justify", finds nothing and leaves the alignment as it was.
  const align = ALIGNMENTS.find(known => known === args.align)
  return {
    ...(content && { content }),
    ...(color && { color }),
    ...numbersIn(args, { font_size_pct: 'fontSizePct', x_pct: 'xPct', y_pct: 'yPct' }),
    ...(bold !== undefined && { bold }),
    ...(italic !== undefined && { italic }),
    ...(align && { align }),
    ...(isGiven(args, 'background') && { background: optionalString(args, 'background') ?? null }),
    ...(fontFamily && { fontFamily }),
    ...(isGiven(args, 'gradient') && { gradient: readGradientArg(args.gradient) }),
    ...(isGiven(args, 'effects') && { effects: mergeEffectsArg(args.effects, current?.effects) }),
  }
}

export const addText: ToolRecord = {
  name: 'add_text',
  title: 'Add a title or caption',
  description:
    'Puts a text clip on a text track that is free at that moment, or on a new one: titles, lower thirds, callouts, end cards. With `track_id` it goes there, and is pushed later when something stands there already; the answer says where it landed. For subtitles of what is spoken, use `generate_captions`.',
  inputSchema: record(
    {
      content: text('The words.'),
      at_ms: number('Default 0.'),
      duration_ms: number('Default 3000.'),
      preset: oneOf(
        keysOf(TEXT_PRESETS),
        'The style to start from: title is big in the upper third, subtitle stands in the middle, caption low in a box. Default title.',
      ),
      track_id: text('A text track.'),
      color: text('Hex colour, such as #FFFFFF.'),
      font_size_pct: number('Height of the capitals in % of the frame height.'),
      x_pct: number('0 to 100 across the frame; 50 is the centre.'),
      y_pct: number('0 to 100 down the frame.'),
      bold: flag(),
      italic: flag(),
      font: FONT_SCHEMA,
      gradient: GRADIENT_SCHEMA,
      effects: LAYER_EFFECTS_SCHEMA,
    },
    ['content'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const content = requireString(args, 'content')
    const named = optionalString(args, 'track_id')
    // Resolved before anything is created, so that an unknown track id refuses without leaving a
    // clip behind. Without an id the choice is left to `addTextClip`.
    const trackId = named && requireTrack(comp, named).id
    const asked = optionalString(args, 'preset')
    // The key that comes back is the preset really used. When it differs from the one asked for,
    // the answer says so instead of refusing.
    const { key: preset } = textPreset(asked)
    // Empty notes are filtered out, so that joining them to the summary leaves no stray spaces.
    const notes = [
      asked && asked !== preset ? standsInFor(asked, 'preset', preset) : '',
      fontNote(optionalString(args, 'font')),
    ].filter(Boolean)
    const clip =
      comp.addTextClip(preset, optionalNumber(args, 'at_ms') ?? 0, trackId) ??
      refuseTool('There is no text track and no room to create one.')
    // This tool's schema offers neither alignment nor background, so both are taken out of the
    // shared patch and the preset decides them, even if a caller sends them.
    const { align: _align, background: _background, ...style } = textPatch(args)
    comp.updateText(clip.id, style)
    const durationMs = optionalNumber(args, 'duration_ms')
    // A duration of 0 is skipped like a missing one, and the clip keeps the length it was created
    // with.
    comp.updateClip(clip.id, {
      label: content.slice(0, LONGEST_LABEL),
      ...(durationMs && { durationMs }),
    })
    // Read again after the edits, so that the summary tells where the clip stands now and not the
    // `at_ms` that was asked for.
    const placed = requireClip(context, clip.id)
    revealClip(context, placed)
    const summary = `Added text ${quoted(content.slice(0, 60))} at ${timecode(placed.startMs)}.`
    return toolOk([summary, ...notes].join(' '), {
      clip: describeClip(comp, clip.id),
      ...projectTotals(context),
    })
  },
}

export const updateText: ToolRecord = {
  name: 'update_text',
  title: 'Change a text clip',
  description:
    'Changes the words or the styling of a text clip in place: font, size, colour or gradient, bold and italic, a background behind the words, shadows and glows. For rewording, restyling and repositioning, where a new clip would lose its timing. Every colour, the gradient and the effects can also change over time: see `set_animated_property`.',
  inputSchema: record(
    {
      clip_id: text(),
      content: text(),
      color: text('Hex; a fourth pair is the opacity, as in #FFFFFF80 for see-through letters.'),
      font_size_pct: number(),
      x_pct: number(),
      y_pct: number(),
      bold: flag(),
      italic: flag(),
      font: FONT_SCHEMA,
      align: oneOf(ALIGNMENTS),
      background: textOrNull('A CSS colour behind the text, or null for none.'),
      gradient: GRADIENT_SCHEMA,
      effects: LAYER_EFFECTS_SCHEMA,
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, text: current } = requireClip(context, requireString(args, 'clip_id'))
    // A clip counts as text when it carries a text record. `refuseTool` never returns, so
    // `current` is known to be set below.
    if (!current) refuseTool(`Clip ${id} is not a text clip.`)
    // The current record goes along because given effects are merged with those the clip already
    // has.
    comp.updateText(id, textPatch(args, current))
    const content = optionalString(args, 'content')
    // Only new words rename the clip, replacing whatever label it had; a change of style leaves
    // the label alone.
    if (content) comp.updateClip(id, { label: content.slice(0, LONGEST_LABEL) })
    revealClip(context, comp.clipById(id))
    const summary = `Updated text clip ${id}. ${fontNote(optionalString(args, 'font'))}`
    // Trimmed because the summary ends in a space when there is no note on the font.
    return toolOk(summary.trim(), { clip: describeClip(comp, id) })
  },
}
