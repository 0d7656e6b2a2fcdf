/*
 * Adds and restyles drawn shapes for the assistant. Both tools share one set of style fields and
 * one function that applies them, so a new style field has to be declared and applied once for
 * both. Adding first puts a clip on a layer and then styles it; changing checks that the clip is a
 * shape before it touches anything. Both write to the composition store in several steps and read
 * the clip again afterwards, so that the answer describes its final state.
 */
import { clamp } from '../model/numbers'
import { shapePreset } from '../model/shapes'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import type { ClipShape, ShapeKind } from '../model/types'
import { isGiven, numbersIn, optionalNumber, optionalString, requireString } from './arguments'
import { describeClip } from './describe'
import { GRADIENT_SCHEMA, LAYER_EFFECTS_SCHEMA, mergeEffectsArg, readGradientArg } from './looks'
import { projectTotals, requireClip, requireProject, revealClip } from './openProject'
import { number, oneOf, record, text, textOrNull } from './schema'
import { refuseTool, standsInFor, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'

const SHAPE_KINDS: readonly ShapeKind[] = ['line', 'rect', 'circle', 'triangle']
const ANCHORS = ['left', 'center', 'right'] as const
const ANCHORS_Y = ['top', 'center', 'bottom'] as const
/**
 * In % of the frame height: on a frame 1080 high, 0.6 gives an outline of about 6.5 pixels.
 */
const DEFAULT_STROKE_PCT = 0.6

/**
 * None of these is required, as both tools spread them into their own record and a missing field
 * means no change.
 */
const SHAPE_FIELDS = {
  x_pct: number('Where its anchor stands across the frame, 0 to 100.'),
  y_pct: number('Where its anchor stands down the frame, 0 to 100.'),
  width_pct: number('Width in % of the frame width; the length of a line.'),
  height_pct: number('Height in % of the frame height; the thickness of a line.'),
  fill: textOrNull(
    'Fill colour, or null for an outline only. A colour may be see-through, as eight-digit hex or rgba(), for glassy panels.',
  ),
  stroke_color: textOrNull('Outline colour, which may be see-through, or null for none.'),
  stroke_width_pct: number('Thickness of the outline in % of the frame height.'),
  radius_pct: number('Rounding of the corners, 0 to 50 (% of the shorter side).'),
  anchor: oneOf(
    ANCHORS,
    'The edge that `x_pct` marks and that stands still while the width changes: with "left" a growing line draws itself to the right.',
  ),
  anchor_y: oneOf(
    ANCHORS_Y,
    'The edge that `y_pct` marks and that stands still while the height changes: with "bottom" a growing bar fills upwards.',
  ),
  rotate_deg: number(),
  opacity: number('0.05–1.'),
  gradient: GRADIENT_SCHEMA,
  effects: LAYER_EFFECTS_SCHEMA,
}

/**
 * Maps argument names to the fields of a shape. It serves both to read the numbers and to report
 * which were given.
 */
const SIZES = {
  width_pct: 'widthPct',
  height_pct: 'heightPct',
  stroke_width_pct: 'strokeWidthPct',
  radius_pct: 'radiusPct',
} as const

/** Applies the style among the arguments to a shape. Answers the names of what changed. */
function applyShapeArgs(comp: CompositionStore, clipId: string, args: ToolArguments): string[] {
  // Read before anything is written: the outline rule and the merging of effects below need the
  // shape as it was.
  const shape = comp.clipById(clipId)?.shape
  const patch: Partial<ClipShape> = numbersIn(args, SIZES)
  // With `width_pct` 40 and `radius_pct` 5 the patch holds `widthPct` and `radiusPct`, and the two
  // argument names are reported.
  const changed = Object.entries(SIZES).flatMap(([key, field]) => (field in patch ? [key] : []))

  if (isGiven(args, 'fill')) {
    // Null is stored as such and means no fill, whereas a field that was not given never reaches
    // the patch.
    patch.fill = optionalString(args, 'fill') ?? null
    changed.push('fill')
  }
  // A width from the same call, say 2, is already in the patch and wins. The default of 0.6 steps
  // in only when neither the call nor the shape has a width.
  if (isGiven(args, 'stroke_color')) {
    patch.strokeColor = optionalString(args, 'stroke_color') ?? null
    // An outline without a width would not be seen.
    if (patch.strokeColor && !shape?.strokeWidthPct) patch.strokeWidthPct ??= DEFAULT_STROKE_PCT
    changed.push('stroke_color')
  }
  if (isGiven(args, 'gradient')) {
    patch.gradient = readGradientArg(args.gradient)
    changed.push('gradient')
  }
  if (isGiven(args, 'effects')) {
    // Effects are merged with those the shape already has, while a gradient is set without regard
    // to the old one.
    patch.effects = mergeEffectsArg(args.effects, shape?.effects)
    changed.push('effects')
  }
  // All style fields go to the store in one update, and none is made when there are none.
  if (Object.keys(patch).length > 0) comp.updateShape(clipId, patch)

  // Anchors are set before the position, so that coordinates in the same call have the last word.
  // An unknown anchor is passed over without an error.
  const anchor = ANCHORS.find(known => known === args.anchor)
  if (anchor) {
    comp.setShapeAnchor(clipId, anchor)
    changed.push('anchor')
  }
  const anchorY = ANCHORS_Y.find(known => known === args.anchor_y)
  if (anchorY) {
    comp.setShapeAnchorY(clipId, anchorY)
    changed.push('anchor_y')
  }
  const place = numbersIn(args, { x_pct: 'xPct', y_pct: 'yPct', rotate_deg: 'rotateDeg' })
  if (Object.keys(place).length > 0) comp.setClipTransform(clipId, place)
  changed.push(...Object.keys(place))

  const opacity = optionalNumber(args, 'opacity')
  if (opacity !== undefined) {
    // The lower bound keeps a shape from vanishing: 0 becomes 0.05, and 1.4 becomes 1.
    comp.updateClip(clipId, { opacity: clamp(opacity, 0.05, 1) })
    changed.push('opacity')
  }
  return changed
}

export const addShape: ToolRecord = {
  name: 'add_shape',
  title: 'Add a shape',
  description:
    'Puts a drawn shape on a video layer above the main one: an underline, a divider, a block of colour behind a title, a highlight box, a dot. Shapes have a fill or only an outline, rounded corners, a gradient, shadows and glows, and each of these can change over time with `set_animated_property`. The classic use is a line under a title whose width grows from 0 so that it draws itself (anchor "left"). Sizes are in % of the frame, so they hold at every export size.',
  inputSchema: record(
    {
      kind: oneOf(
        [...SHAPE_KINDS, 'glass'],
        '"glass" is a rounded rectangle with a see-through white sheen, a soft outline and an inner glow: the frosted panel behind a title.',
      ),
      at_ms: number('Start position. Default: the playhead.'),
      duration_ms: number('Default 3000.'),
      track_id: text('A video layer other than the main one. Default: the topmost free one, or a new one.'),
      ...SHAPE_FIELDS,
    },
    ['kind'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const asked = requireString(args, 'kind')
    // The preset may answer with another kind than the one asked for; the note at the end then
    // tells the assistant what stands in for it.
    const { key: kind } = shapePreset(asked)
    // `??` keeps a start of 0 as given. Without a start the playhead counts, and without a
    // playhead the beginning.
    const atMs = optionalNumber(args, 'at_ms') ?? context.playback?.playheadMs.value ?? 0
    const { id } =
      comp.addShapeClip(kind, atMs, optionalString(args, 'track_id')) ??
      refuseTool('There is no video layer for a shape and no room to create one.')
    const durationMs = optionalNumber(args, 'duration_ms')
    // A missing duration or 0 leaves the length that the new clip came with.
    if (durationMs) comp.updateClip(id, { durationMs })
    // Runs after the clip exists, so given arguments override the look it was added with.
    applyShapeArgs(comp, id, args)
    const clip = requireClip(context, id)
    revealClip(context, clip)
    const note = kind === asked ? '' : ` ${standsInFor(asked, 'shape', kind)}`
    return toolOk(`Added a ${kind} at ${timecode(clip.startMs)}.${note}`, {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

export const updateShape: ToolRecord = {
  name: 'update_shape',
  title: 'Change a shape',
  description:
    'Restyles or resizes a shape in place: size, position, fill, outline, corners, gradient, shadows and glows, anchor. What should change over time goes through `set_animated_property`.',
  inputSchema: record({ clip_id: text(), kind: oneOf(SHAPE_KINDS), ...SHAPE_FIELDS }, ['clip_id']),
  run(args, context) {
    const comp = requireProject(context)
    const { id, shape } = requireClip(context, requireString(args, 'clip_id'))
    if (!shape) refuseTool(`Clip ${id} is not a shape.`)
    const asked = optionalString(args, 'kind')
    // Stricter than adding: only the four plain kinds match, so "glass" is refused here.
    const kind = SHAPE_KINDS.find(known => known === asked)
    if (asked && !kind) refuseTool(`"${asked}" is not a shape. Use one of: ${SHAPE_KINDS.join(', ')}.`)
    // The kind changes first, so the styling that follows reads the shape in its new kind.
    if (kind) comp.updateShape(id, { kind })
    const changed = [...(kind ? ['kind'] : []), ...applyShapeArgs(comp, id, args)]
    // Can be asked this late because an empty list means that nothing was written.
    if (changed.length === 0) refuseTool('Give at least one property to change.')
    const clip = requireClip(context, id)
    revealClip(context, clip)
    return toolOk(`Updated the ${clip.shape?.kind}: ${changed.join(', ')}.`, { clip: describeClip(comp, id) })
  },
}
