/*
 * Sets the transition after a clip, the effects over it and its colour grade. Each tool checks the
 * names it is given against the lists of the model before it writes, so an unknown name is refused
 * with the valid ones and the clip stays unchanged. The change then goes to the composition store,
 * and the editor is turned to the clip so that the person sees the result. Apart from removing a
 * transition, the answers carry a fresh description of the clip.
 */
import { CLIP_TRANSITIONS } from '../model/clipTransitions'
import { MAX_LOOK_EFFECTS, MAX_TRANSITION_MS, MIN_TRANSITION_MS } from '../model/limits'
import { GRADE_DEFAULTS, GRADE_PARAMS } from '../model/look/grade'
import { LOOK_EFFECTS } from '../model/look/lookEffects'
import { QUICK_FILTERS } from '../model/look/looks'
import { clipEndMs } from '../model/media'
import { clamp } from '../model/numbers'
import { fieldsOf } from '../services/fieldsOf'
import { optionalBoolean, optionalNumber, optionalString, requireString } from './arguments'
import { describeClip } from './describe'
import { quoted, requireClip, requireProject, revealClip } from './openProject'
import { flag, keysOf, listOf, number, oneOf, record, text, withHints } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'

/** How a clip looks over its whole length, and how it gives way to the next. */

const DEFAULT_BLEND_MS = 600
/**
 * Shared by the refusals for a missing and an unknown effect type, so that either one lets the
 * assistant choose again.
 */
const ONE_OF_LOOKS = `Use one of: ${keysOf(LOOK_EFFECTS).join(', ')}.`

export const setTransition: ToolRecord = {
  name: 'set_transition',
  title: 'Put a transition between two clips',
  description:
    'Blends a clip into the one that follows it on the same track, to soften a hard cut; `type` null removes the blend. It only means something where two clips touch, so read `describe_project` first.',
  inputSchema: record(
    {
      clip_id: text('The LEFT clip of the pair.'),
      type: { type: ['string', 'null'], enum: [...keysOf(CLIP_TRANSITIONS), null] },
      duration_ms: number(`${MIN_TRANSITION_MS}–${MAX_TRANSITION_MS}. Default ${DEFAULT_BLEND_MS}.`),
    },
    ['clip_id', 'type'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    // Only an explicit null removes the blend. A missing `type` falls through to the lookup and is
    // refused, so a forgotten argument can't delete a transition.
    if (args.type === null) {
      comp.setTransition(id, null)
      return toolOk(`Removed the transition after ${quoted(label)}.`)
    }
    const transition =
      CLIP_TRANSITIONS.find(({ key }) => key === args.type) ??
      refuseTool(`\`type\` must be null or one of: ${keysOf(CLIP_TRANSITIONS).join(', ')}.`)
    const wantedMs = optionalNumber(args, 'duration_ms') ?? DEFAULT_BLEND_MS
    // Lengths outside the limits are moved to the nearest one instead of refused; the answer names
    // the length that was really set.
    const durationMs = clamp(wantedMs, MIN_TRANSITION_MS, MAX_TRANSITION_MS)
    comp.setTransition(id, { type: transition.key, durationMs })
    // Read again after the change, because the end of the clip is needed next and should come from
    // its present state.
    const clip = requireClip(context, id)
    // Doesn't seek, since the next line picks the moment to show.
    revealClip(context, clip, { seek: false })
    // For a clip that ends at 5000 with a blend of 600, this shows 4700.
    showMoment(context, clipEndMs(clip) - durationMs / 2) // the middle of the blend
    return toolOk(`${transition.label} transition (${durationMs}ms) after ${quoted(label)}.`, {
      clip: describeClip(comp, id),
    })
  },
}

export const setClipEffects: ToolRecord = {
  name: 'set_clip_effects',
  title: 'Set the look effects on a clip',
  description: `Replaces the looks that lie over a whole clip, at most ${MAX_LOOK_EFFECTS}; an empty list takes them all away. There are: ${withHints(LOOK_EFFECTS)}. What has its place in time (weather, a spotlight, a dissolving title, an entrance) goes through \`add_effect\`.`,
  inputSchema: record(
    {
      clip_id: text(),
      effects: listOf(
        record({ type: oneOf(keysOf(LOOK_EFFECTS)), amount: number('0–1. Omit for the effect default.') }, [
          'type',
        ]),
      ),
    },
    ['clip_id', 'effects'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    const { effects } = args
    if (!Array.isArray(effects)) return refuseTool('`effects` must be an array.')
    // Entries past the limit are cut off before they are checked, so a bad one there is dropped
    // silently. Among those kept, one bad entry refuses the whole call, and as the store is
    // written only after the loop, the old effects remain.
    const looks = effects.slice(0, MAX_LOOK_EFFECTS).map(item => {
      const asked = fieldsOf(item)
      const type =
        optionalString(asked, 'type') ?? refuseTool(`Each effect needs a \`type\`. ${ONE_OF_LOOKS}`)
      const { key, defaultAmount } =
        LOOK_EFFECTS.find(known => known.key === type) ??
        refuseTool(`Unknown effect "${type}". ${ONE_OF_LOOKS}`)
      // An amount of 0 is kept; only a missing one takes the effect's default.
      return { type: key, amount: optionalNumber(asked, 'amount') ?? defaultAmount }
    })
    comp.setEffects(id, looks)
    revealClip(context, comp.clipById(id))
    // An empty list joins to an empty string, which selects the "Cleared" sentence below.
    const types = looks.map(({ type }) => type).join(' + ')
    const summary = types ? `${quoted(label)} now has ${types}.` : `Cleared the effects on ${quoted(label)}.`
    return toolOk(summary, { clip: describeClip(comp, id) })
  },
}

export const setClipColor: ToolRecord = {
  name: 'set_clip_color',
  title: 'Grade a clip',
  description: `Grades the colours of a clip, when footage looks flat, when two shots don't match, or when a look is asked for. Presets: ${keysOf(QUICK_FILTERS).join(', ')}. Values run from −1 to 1, and 0 leaves the picture alone; those that are not given stay as they are. \`clear\` shows the footage as it was shot.`,
  inputSchema: record(
    {
      clip_id: text(),
      preset: oneOf(keysOf(QUICK_FILTERS)),
      exposure: number(),
      contrast: number(),
      saturation: number(),
      temperature: number('Positive is warmer, negative cooler.'),
      tint: number('Positive is magenta, negative green.'),
      highlights: number(),
      shadows: number(),
      clear: flag(),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, color } = requireClip(context, requireString(args, 'clip_id'))
    // Comes first and wins: with `clear` set, a preset or values in the same call are ignored.
    if (optionalBoolean(args, 'clear')) {
      comp.setClipColor(id, null, { snapshot: true })
      revealClip(context, comp.clipById(id))
      return toolOk(`Cleared the grade on ${quoted(label)}.`, { clip: describeClip(comp, id) })
    }
    const key = optionalString(args, 'preset')
    const preset = QUICK_FILTERS.find(known => known.key === key)
    // No preset at all is fine; only a name that matches nothing is refused.
    if (key && !preset) refuseTool(`Unknown look. Use one of: ${keysOf(QUICK_FILTERS).join(', ')}.`)
    // Starts from the defaults, then lays the preset over them, or the clip's present grade when
    // no preset is given. A preset therefore replaces earlier grading instead of adding to it. The
    // spread makes a new object, so the loop below doesn't write into the clip's or the preset's
    // own values.
    const grade = { ...GRADE_DEFAULTS, ...(preset?.color ?? color) }
    // Given values win over everything before them, and 0 counts as given. A clip with exposure
    // 0.2 and contrast 0.3, called with only exposure 0.5, ends at 0.5 and 0.3; with a preset as
    // well, the contrast comes from the preset or the defaults.
    for (const param of GRADE_PARAMS) grade[param] = optionalNumber(args, param) ?? grade[param]
    comp.setClipColor(id, grade, { snapshot: true })
    revealClip(context, comp.clipById(id))
    const look = preset ? ` with the ${preset.key} look` : ''
    return toolOk(`Graded ${quoted(label)}${look}. Look at a frame to check it.`, {
      clip: describeClip(comp, id),
    })
  },
}
