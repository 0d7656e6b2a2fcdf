/*
 * Gives the agent its tools for effects on clips: two that only read the catalogue, and others
 * that put on, change or take off effects. The catalogue tools filter FX_CATALOG by layer and
 * shape each hit with the same row function. The editing tools first resolve the project and the
 * clip, check names against the catalogue or a fixed list, and then call the composition store,
 * which holds the only state. After an edit they answer with data read again from the store. The
 * checks rely on refuseTool ending the call, because the code after them uses the value as
 * present.
 */
import { countText } from '../model/countText'
import { FX_CATALOG, fxEntry } from '../model/fx/catalog'
import type { FxCatalogEntry, FxLayer, FxPhase } from '../model/fx/entry'
import { DEFAULT_CLIP_FX_MS } from '../model/limits'
import { covers } from '../model/media'
import { timecode } from '../model/time'
import type { EasingName, EditorClip, FxParamValue } from '../model/types'
import { scoreFxLexical } from '../panels/library/effects/fxSearch'
import { fieldsOf } from '../services/fieldsOf'
import { isGiven, optionalNumber, optionalString, requireString } from './arguments'
import { describeClip } from './describe'
import { quoted, requireClip, requireProject, revealClip } from './openProject'
import { number, oneOf, record, text, textOrNull } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'

/**
 * Serves both the schemas and the check in easingFrom, so a name added here is offered and
 * accepted at once.
 */
const FX_EASINGS: readonly EasingName[] = ['linear', 'ease-in', 'ease-out', 'ease-in-out', 'hold']
const LAYERS: readonly FxLayer[] = ['main', 'video', 'text', 'shape']
const PHASES: readonly FxPhase[] = ['in', 'out', 'between']
/**
 * Caps the rows of one search, so that a broad query does not fill the answer with most of the
 * catalogue.
 */
const MOST_MATCHES = 12

/**
 * The tool description, the check in `set_clip_fx` and its refusal text all read this list. The
 * names go to the store unchanged as the effect `type`, so each must be one that setClipFx
 * understands.
 */
const SHORT_FORMS = [
  'fade',
  'zoom',
  'pop',
  'flash',
  'typewriter',
  'float-up',
  'float-down',
  'slide-left',
  'slide-right',
  'slide-up',
  'slide-down',
]

/**
 * Picks the fields that an agent needs to choose an effect and fill in its `params`. Choices are
 * cut down to their bare values, which are what a call has to send. A range without bounds is
 * reported as 0 to 1, and one that gives only a max of 5 as 0 to 5. Other kinds of setting carry
 * no bounds.
 */
function effectCatalogueRow(entry: FxCatalogEntry) {
  const { key, kind, title, category, phases, layers, defaultMs, description, tags, params } = entry
  return {
    key,
    kind,
    title,
    category,
    phases,
    layers,
    defaultMs,
    description,
    tags,
    params: params.map(param => ({
      key: param.key,
      label: param.label,
      kind: param.kind,
      default: param.default,
      ...(param.choices && { choices: param.choices.map(({ value }) => value) }),
      ...(param.kind === 'range' && { min: param.min ?? 0, max: param.max ?? 1 }),
    })),
  }
}

export const setClipFx: ToolRecord = {
  name: 'set_clip_fx',
  title: 'Animate a clip on or off (simple form)',
  description: `A plain entrance at the start of a clip, a plain exit at its end, or both, for a title that should simply arrive and leave: ${SHORT_FORMS.join(', ')}. It is the short form of \`add_effect\`, which places things in time, in mid-clip (weather, a spotlight, a look), or dissolves a title.`,
  inputSchema: record(
    {
      clip_id: text(),
      in: textOrNull('Entrance animation, or null to remove.'),
      out: textOrNull('Exit animation, or null to remove.'),
      duration_ms: number(`Default ${DEFAULT_CLIP_FX_MS}.`),
    },
    ['clip_id'],
  ),
  // Handles each edge by itself: a missing edge stays as it is, while null removes its animation.
  // With `in: "fade"`, `out: null` and no duration, the store gets a fade of DEFAULT_CLIP_FX_MS
  // for the start and null for the end.
  run(args, context) {
    const comp = requireProject(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    const durationMs = optionalNumber(args, 'duration_ms') ?? DEFAULT_CLIP_FX_MS
    // isGiven has to count null as given here, since null is the request to remove. A plain truth
    // test would lose it.
    const edges = (['in', 'out'] as const).filter(edge => isGiven(args, edge))
    if (edges.length === 0) refuseTool('Give `in`, `out`, or both.')
    for (const edge of edges) {
      const type = args[edge]
      if (type !== null && !SHORT_FORMS.some(known => known === type)) {
        refuseTool(
          `"${String(type)}" is not an ${edge} animation. Use one of: ${SHORT_FORMS.join(', ')} — or \`add_effect\`.`,
        )
      }
      comp.setClipFx(id, edge, type === null ? null : { type: String(type), durationMs })
    }
    // Looks the clip up again after the edits, so that the store's present entry is revealed and
    // not the one fetched before them.
    revealClip(context, comp.clipById(id))
    return toolOk(`Animated ${quoted(label)}.`, { clip: describeClip(comp, id) })
  },
}

/** Transitions stand between clips of any layer. */
const onLayer = (args: ToolArguments) => (entry: FxCatalogEntry) => {
  // A layer that is not in LAYERS counts as no filter, so every entry passes and the call is not
  // refused.
  const layer = LAYERS.find(known => known === args.layer)
  return !layer || entry.kind === 'transition' || entry.layers.includes(layer)
}

export const listEffects: ToolRecord = {
  name: 'list_effects',
  title: 'The effects and transitions this editor knows',
  description:
    'Every effect of the catalogue: its name, how it looks and works, the layers it goes on (main video, overlay video, text, shape), whether it brings something on ("in"), takes it off ("out") or lasts while the layer is on screen ("between"), and its settings. Transitions are listed too. Read it before `add_effect` when unsure; `search_effects` finds one by description.',
  inputSchema: record({
    layer: oneOf(LAYERS, 'Only effects for this kind of layer.'),
    phase: oneOf(PHASES, 'Only this phase.'),
  }),
  readOnly: true,
  // An unknown phase filters nothing, just like an unknown layer. Transitions pass the layer
  // filter whatever the layer, but the phase filter holds for them too: they stay only if their
  // own phases include the one asked for.
  run(args) {
    const phase = PHASES.find(known => known === args.phase)
    const effects = FX_CATALOG.filter(onLayer(args)).filter(({ phases }) => !phase || phases.includes(phase))
    return toolOk(`${effects.length} effects and transitions.`, { effects: effects.map(effectCatalogueRow) })
  },
}

export const searchEffects: ToolRecord = {
  name: 'search_effects',
  title: 'Find an effect by what it does',
  description:
    'Searches the effects by any words, for a request that names a look and not an effect: "make the title fall apart", "snow", "old tv", "push in". It looks at titles, tags and descriptions and gives the best matches first, with the keys that `add_effect` takes.',
  inputSchema: record({ query: text(), layer: oneOf(LAYERS, 'Only effects for this kind of layer.') }, [
    'query',
  ]),
  readOnly: true,
  run(args) {
    // The layer filter runs before the scoring, so effects that cannot go on the layer take up
    // none of the MOST_MATCHES places.
    const hits = scoreFxLexical(requireString(args, 'query'), FX_CATALOG.filter(onLayer(args)))
    // Nothing is sorted here: the cut keeps the best matches only because scoreFxLexical is
    // expected to return them best first. Scores are shortened to three decimals and turned back
    // into numbers, so 0.81649 becomes 0.816.
    const effects = hits.slice(0, MOST_MATCHES).map(({ entry, score }) => ({
      ...effectCatalogueRow(entry),
      score: Number(score.toFixed(3)),
    }))
    return toolOk(effects.length > 0 ? `${effects.length} matches.` : 'Nothing matched.', { effects })
  },
}

/**
 * Words a layer for the refusal in `add_effect`; text and shape need no case of their own and
 * become "a text" and "a shape".
 */
function layerPhrase(layer: FxLayer): string {
  if (layer === 'main') return 'the main video'
  return layer === 'video' ? 'an overlay video' : `a ${layer}`
}

/**
 * Tells a missing easing from a wrong one: without one the result is undefined and the store
 * decides, while an unknown name is refused with the list of valid ones.
 */
function easingFrom(args: ToolArguments): EasingName | undefined {
  const asked = optionalString(args, 'easing')
  const easing = FX_EASINGS.find(known => known === asked)
  return asked && !easing ? refuseTool(`Easing must be one of ${FX_EASINGS.join(', ')}.`) : easing
}

/** Values of other types are dropped; the catalogue's own stand in for them. */
function paramsFrom(args: ToolArguments): Record<string, FxParamValue> {
  // Looks at the type of each value and not at its key. From `{ strength: 0.5, from: "left",
  // colors: ["#fff"] }` the first two remain; the array goes, as null would, because typeof calls
  // both "object".
  const params = Object.entries(fieldsOf(args.params)).filter((entry): entry is [string, FxParamValue] =>
    ['string', 'number', 'boolean'].includes(typeof entry[1]),
  )
  return Object.fromEntries(params)
}

/**
 * Lists no keys, because the settings differ from effect to effect; the `params` of a catalogue
 * row tell which ones apply.
 */
const PARAMS_SCHEMA = { type: 'object', description: 'The effect’s settings, by key.' }

export const addEffect: ToolRecord = {
  name: 'add_effect',
  title: 'Put an effect on a clip at a moment',
  description:
    'Puts an effect of the catalogue on a clip from a moment on, for anything that should happen to a layer over time. Entrances and exits are one effect with a `direction`: a fade with direction "out" fades out. Weather, light and looks last for the span and rise and fall at its ends. Without `at_ms` it starts at the playhead when that stands in the clip, else with the clip; without `duration_ms` it takes the usual length. Settings go into `params`: direction, from (the side of a slide), strength (0 to 1), the shadow and highlight colours of a duotone. Transitions are placed with `set_transition`.',
  inputSchema: record(
    {
      clip_id: text(),
      effect: text('A key from `list_effects` or `search_effects`.'),
      at_ms: number('Timeline position the effect starts at.'),
      duration_ms: number(),
      easing: oneOf(FX_EASINGS),
      params: PARAMS_SCHEMA,
    },
    ['clip_id', 'effect'],
  ),
  // Checks the key, the kind and the layer before the store is touched. The start is then turned
  // from timeline time into clip time for addFx, and the answer turns it back.
  run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const { id, label } = clip
    const key = requireString(args, 'effect')
    const entry = fxEntry(key) ?? refuseTool(`Unknown effect "${key}". Try \`search_effects\`.`)
    const { title, layers } = entry
    // Comes before the layer check, so that a transition is answered with the tool that places it
    // and not with a list of layers.
    if (entry.kind === 'transition') {
      refuseTool(`"${title}" is a transition — use \`set_transition\` between two clips.`)
    }
    const layer = comp.fxLayerOf(clip)
    if (!layer || !layers.includes(layer)) {
      refuseTool(`${title} goes on ${layers.map(layerPhrase).join(', ')}, not on ${quoted(label)}.`)
    }
    const startMs = optionalNumber(args, 'at_ms') ?? playheadIn(clip, context.playback?.playheadMs.value)
    // The store counts from the start of the clip. For a clip at 5000, `at_ms` 7000 becomes 2000,
    // and 3000, which lies before the clip, becomes 0. A missing duration is passed as undefined
    // for the store to fill in.
    const span =
      comp.addFx(id, key, {
        atMs: Math.max(0, startMs - clip.startMs),
        durationMs: optionalNumber(args, 'duration_ms'),
        params: paramsFrom(args),
        easing: easingFrom(args),
      }) ?? refuseTool(`Could not add ${title} to ${quoted(label)}.`)
    revealClip(context, comp.clipById(id))
    // Reports the span that the store returned and not the arguments, since the duration may have
    // been left out. A span at 2000 in a clip at 5000 is told as timeline position 7000.
    const from = timecode(clip.startMs + span.startMs)
    const seconds = (span.durationMs / 1000).toFixed(2)
    return toolOk(`${title} on ${quoted(label)} from ${from} for ${seconds}s.`, {
      effect: span,
      clip: describeClip(comp, id),
    })
  },
}

/**
 * Without a playhead the default makes it the start of the clip, so both branches then give that
 * start.
 */
function playheadIn(clip: EditorClip, playheadMs = clip.startMs): number {
  return covers(clip, playheadMs) ? playheadMs : clip.startMs
}

/**
 * Finds an effect by id or refuses the call. A clip without an fx list is treated as one with an
 * empty list.
 */
function spanOf({ fx = [], label }: EditorClip, spanId: string) {
  return (
    fx.find(({ id }) => id === spanId) ??
    refuseTool(`${quoted(label)} has no effect ${spanId}. See \`describe_clip\`.`)
  )
}

export const updateEffect: ToolRecord = {
  name: 'update_effect',
  title: 'Change an effect that is on a clip',
  description:
    'Moves an effect in time, changes how it moves or its settings, or swaps it for another one that keeps the settings it knows. Effect ids come from `describe_clip` (its fx list) or from `add_effect`.',
  inputSchema: record(
    {
      clip_id: text(),
      effect_id: text(),
      effect: text('Swap to this catalog key.'),
      start_ms: number('Clip-local start.'),
      duration_ms: number(),
      easing: oneOf(FX_EASINGS),
      params: PARAMS_SCHEMA,
    },
    ['clip_id', 'effect_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const spanId = requireString(args, 'effect_id')
    // Called only for its refusal: an unknown effect id has to stop the call before anything is
    // changed.
    spanOf(clip, spanId)
    const key = optionalString(args, 'effect')
    if (key && !fxEntry(key)) refuseTool(`Unknown effect "${key}".`)
    // Read before the swap below, so that a wrong easing is refused while the effect still has its
    // old type.
    const easing = easingFrom(args)
    // The swap comes first, so that the new times and settings are applied to the new type and are
    // not subject to the change of type.
    if (key) comp.setFxType(clip.id, spanId, key)
    const startMs = optionalNumber(args, 'start_ms')
    const durationMs = optionalNumber(args, 'duration_ms')
    // Only what was given goes into the patch, so everything else keeps its value. The numbers are
    // compared with undefined because 0 is a valid start that a truth test would drop. `start_ms`
    // already counts from the start of the clip, unlike `at_ms` of `add_effect`, so nothing is
    // subtracted.
    comp.updateFx(clip.id, spanId, {
      ...(startMs !== undefined && { startMs }),
      ...(durationMs !== undefined && { durationMs }),
      ...(easing && { easing }),
      ...(isGiven(args, 'params') && { params: paramsFrom(args) }),
    })
    // Fetches the clip anew to report the effect as it now stands. The lookup by the same id
    // relies on the swap having kept that id.
    const changed = requireClip(context, clip.id)
    revealClip(context, changed)
    const effect = spanOf(changed, spanId)
    const title = fxEntry(effect.type)?.title ?? effect.type
    return toolOk(`${title} on ${quoted(clip.label)} updated.`, { effect })
  },
}

export const removeEffect: ToolRecord = {
  name: 'remove_effect',
  title: 'Take an effect off a clip',
  description:
    'Removes one effect by its id, or every effect of the clip when `effect_id` is left out. To change one, use `update_effect`.',
  inputSchema: record({ clip_id: text(), effect_id: text() }, ['clip_id']),
  run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const { id, label, fx = [] } = clip
    const spanId = optionalString(args, 'effect_id')
    // Collects the ids into a list of their own before anything is removed, so the loop does not
    // walk a list that removeFx may be changing. A given id goes through spanOf and is refused if
    // the clip lacks it.
    const ids = (spanId ? [spanOf(clip, spanId)] : fx).map(span => span.id)
    // A clip that has no effects is already in the wanted state, so this is a success and not a
    // refusal.
    if (ids.length === 0) return toolOk(`${quoted(label)} has no effects.`)
    for (const each of ids) comp.removeFx(id, each)
    return toolOk(`Removed ${countText(ids.length, 'effect')} from ${quoted(label)}.`, {
      clip: describeClip(comp, id),
    })
  },
}
