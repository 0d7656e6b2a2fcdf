/*
 * Places clips on the frame, gives them camera movement, cuts overlays into shapes and sets
 * keyframes on single properties. The tools share one pattern: fetch the project and the clip,
 * read and check the arguments, change the store, show the result and describe the clip as it then
 * stands. What a clip may take depends on its kind: titles hold position and size in their text,
 * shapes have measures of their own, and the shadows and glows of footage live in its frame. Clips
 * are read again by id after a change, since the store may have settled on other values.
 */
import { EASING_OPTIONS } from '../model/motion/easing'
import { CAMERA_MOTIONS } from '../model/motion/cameraMotions'
import { DEFAULT_FRAME_RADIUS_PCT } from '../model/look/frame'
import { clipEndMs } from '../model/media'
import type { CompositionStore } from '../model/store'
import type { AnimatedValues } from '../model/store/animatedValues'
import { timecode } from '../model/time'
import type { ClipFrame, ClipTransform, EditorClip, LayerEffects } from '../model/types'
import { pictureAspect } from '../render/capture/pictureAspect'
import {
  isGiven,
  numbersIn,
  optionalBoolean,
  optionalNumber,
  optionalString,
  requireString,
} from './arguments'
import { describeClip } from './describe'
import { GRADIENT_SCHEMA, LAYER_EFFECTS_SCHEMA, mergeEffectsArg, readGradientArg } from './looks'
import { quoted, requireClip, requireProject, revealClip } from './openProject'
import { flag, keysOf, number, oneOf, record, text, textOrNull, withHints, type Schema } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'

/** Where a clip stands on the frame, and how it moves there. */

const PLACE = { x_pct: 'xPct', y_pct: 'yPct', scale: 'scale', rotate_deg: 'rotateDeg' } as const

export const setClipTransform: ToolRecord = {
  name: 'set_clip_transform',
  title: 'Position or scale anything on the frame',
  description:
    'Sets where a clip stands and how big it is, for footage, pictures, overlays and titles alike: picture-in-picture, a logo in a corner, another crop after the canvas changed, a title off centre. On the main track it zooms and pans within the footage, on an overlay track it places freely. `capture_frame` shows where it landed.',
  inputSchema: record(
    {
      clip_id: text(),
      x_pct: number('0–100 across the frame; 50 is centred.'),
      y_pct: number('0–100 down the frame; 50 is centred.'),
      scale: number(
        'For footage 1 fills the frame and 0.4 is a usual overlay; for a title it multiplies the present size (1.5 is half again as big).',
      ),
      rotate_deg: number(
        'Tilt in degrees, clockwise, about the centre of the clip; 0 is upright. Overlays and titles only: the main track is the screen and cannot tilt.',
      ),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, text: title } = requireClip(context, requireString(args, 'clip_id'))
    // Holds just the numbers that were given, under the model's names. What is missing here stays
    // untouched on the clip.
    const asked = numbersIn(args, PLACE)
    if (Object.keys(asked).length === 0) refuseTool('Give at least one of x_pct, y_pct, scale or rotate_deg.')
    // A title keeps its place and size in its text, so `scale` multiplies the font size: 6 with a
    // scale of 1.5 becomes 9, and the same call again makes it 13.5. A scale of 0 is passed over.
    // The tilt alone goes to the clip's transform, as for other clips.
    if (title) {
      const { scale, rotateDeg, ...place } = asked
      comp.updateText(id, { ...place, ...(scale && { fontSizePct: title.fontSizePct * scale }) })
      if (rotateDeg !== undefined) comp.setClipTransform(id, { rotateDeg })
      revealClip(context, comp.clipById(id))
      return toolOk(`Moved ${quoted(label)} on the frame.`, { clip: describeClip(comp, id) })
    }
    comp.setClipTransform(id, asked)
    // Read back because the store may not have taken the values as asked. `differences` compares
    // the two, and the reply tells the caller what was held back.
    const clip = requireClip(context, id)
    revealClip(context, clip)
    const notes = differences(asked, clip.transform)
    const data = { clip: describeClip(comp, id), clamped: notes.length > 0 }
    const done = `Repositioned ${quoted(label)}`
    if (notes.length === 0) return toolOk(`${done}.`, data)
    const what = notes.join(' and ')
    return toolOk(
      comp.isMainClip(clip)
        ? `${done}, but the main track has to fill the frame, so ${what}. Call \`move_clip_to_layer\` first if it should float over the video instead.`
        : `${done} as far as an overlay can go: ${what}.`,
      data,
    )
  },
}

/** Where the clip did not go as asked. */
function differences(asked: Partial<ClipTransform>, got: ClipTransform | undefined): string[] {
  if (!got) return []
  // Values that were not asked for default to what the clip has, so their difference is 0 and they
  // raise no note.
  const { xPct = got.xPct, yPct = got.yPct, scale = got.scale, rotateDeg = got.rotateDeg ?? 0 } = asked
  // Small deviations pass in silence: x asked as 50.3 and stored as 50 is no news, whereas a scale
  // asked as 0.4 and stored as 1 reads "scale is 1, not 0.4".
  return [
    Math.abs(scale - got.scale) > 0.001 && `scale is ${got.scale}, not ${scale}`,
    Math.abs(xPct - got.xPct) > 0.5 && `x is ${Math.round(got.xPct)}%`,
    Math.abs(yPct - got.yPct) > 0.5 && `y is ${Math.round(got.yPct)}%`,
    Math.abs(rotateDeg - (got.rotateDeg ?? 0)) > 0.5 && 'rotation was dropped',
  ].filter(note => note !== false)
}

export const applyMotionPreset: ToolRecord = {
  name: 'apply_motion_preset',
  title: 'Add camera movement to a clip',
  description: `Lays keyframed movement over a clip: ${withHints(CAMERA_MOTIONS)}. For a static shot that needs life; Ken Burns makes a photo feel like footage. It replaces the keyframes that the clip has.`,
  inputSchema: record({ clip_id: text(), preset: oneOf(keysOf(CAMERA_MOTIONS)) }, ['clip_id', 'preset']),
  async run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const { id, label } = clip
    const preset = requireString(args, 'preset')
    const keys = keysOf(CAMERA_MOTIONS)
    // The schema lists the presets too, but the name is checked again here, before the wait for
    // the picture's shape.
    if (!keys.includes(preset)) refuseTool(`Unknown preset. Use one of: ${keys.join(', ')}.`)
    if (comp.trackKindOf(clip.trackId) === 'audio' || clip.text) {
      refuseTool(`${quoted(label)} cannot take motion — text and audio clips have no picture to move.`)
    }
    // The movement is computed with the picture's proportions, which may take a while to learn.
    // That is why nothing is changed until this has resolved.
    const aspect = await pictureAspect(clip)
    requireClip(context, id) // it may have been deleted meanwhile
    comp.asOneStep(() => {
      comp.applyMotionPreset(id, preset, aspect)
      revealClip(context, comp.clipById(id))
    })
    return toolOk(`Applied ${preset} motion to ${quoted(label)}.`, { clip: describeClip(comp, id) })
  },
}

const FRAME_SHAPES = ['circle', 'rounded', 'rect'] as const
/**
 * Stands in where footage has no frame yet but is to get effects: a plain rectangle without a
 * border, so the picture's outline does not change.
 */
const PLAIN_FRAME: ClipFrame = { shape: 'rect', borderWidth: 0, borderColor: '#FFFFFF' }

const effectsSchema = (description: string): Schema => ({ ...LAYER_EFFECTS_SCHEMA, description })

export const setClipFrame: ToolRecord = {
  name: 'set_clip_frame',
  title: 'Shape and border an overlay',
  description:
    'Cuts an overlay into a circle or a rounded rectangle and gives it a border: picture-in-picture, a webcam bubble, a framed inset. For overlay layers only, since the main video fills the frame.',
  inputSchema: record(
    {
      clip_id: text(),
      shape: oneOf(FRAME_SHAPES),
      border_width: number('In composition pixels. 0 for none.'),
      border_color: text('Hex, e.g. #FFFFFF.'),
      radius_pct: number('Rounded only: 0–50% of the shorter side.'),
      effects: effectsSchema(
        'Shadows and glows around the framed picture, which follow its shape. Only those given change; null removes one.',
      ),
      clear: flag(),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const { id, label, frame: current } = requireClip(context, requireString(args, 'clip_id'))
    // `clear` wins over all other arguments: the frame goes, with the effects it holds, and the
    // rest of the call is not read.
    if (optionalBoolean(args, 'clear')) {
      comp.setClipFrame(id, null)
      return toolOk(`Removed the frame from ${quoted(label)}.`, { clip: describeClip(comp, id) })
    }
    // Effects are part of the frame, and the frame is written whole below. Without this fallback,
    // changing just the border would drop the shadows.
    const effects = isGiven(args, 'effects')
      ? mergeEffectsArg(args.effects, current?.effects)
      : current?.effects
    // Each value comes from the argument, else from the present frame, else from a default. `??`
    // lets a border width of 0 through, so it removes a border of 4 instead of keeping it. An
    // unknown shape counts as not given.
    const frame: ClipFrame = {
      shape: FRAME_SHAPES.find(known => known === args.shape) ?? current?.shape ?? 'rounded',
      borderWidth: optionalNumber(args, 'border_width') ?? current?.borderWidth ?? 0,
      borderColor: optionalString(args, 'border_color') ?? current?.borderColor ?? '#FFFFFF',
      radiusPct: optionalNumber(args, 'radius_pct') ?? current?.radiusPct ?? DEFAULT_FRAME_RADIUS_PCT,
      ...(effects && { effects }),
    }
    comp.setClipFrame(id, frame)
    revealClip(context, comp.clipById(id))
    return toolOk(`Framed ${quoted(label)} as a ${frame.shape}.`, { clip: describeClip(comp, id) })
  },
}

export const setAnimatedProperty: ToolRecord = {
  name: 'set_animated_property',
  title: 'Keyframe a property at a moment',
  description:
    'Sets position, size, opacity or volume at a moment, or the size and colour of a title, and so builds an animation step by step: two calls at different times move between them. A push-in, a drift, a title that grows on a word. For ordinary camera movement `apply_motion_preset` is quicker, for a plain entrance or exit `set_clip_fx`.',
  inputSchema: record(
    {
      clip_id: text(),
      at_ms: number('Timeline position. Defaults to the playhead.'),
      x_pct: number(),
      y_pct: number(),
      scale: number(),
      rotate_deg: number('Tilt in degrees, clockwise. Overlays and titles only; keyframed twice it spins.'),
      opacity: number('0.05–1.'),
      volume: number('0–2.'),
      font_size_pct: number('Text clips only: animates the size of a title.'),
      color: text('Text and shapes: hex. Animates the colour, of a shape its fill.'),
      width_pct: number(
        'Shapes only: the width of the box, the length of a line. 0 and later full draws a line in.',
      ),
      height_pct: number('Shapes only: the height of the box.'),
      stroke_color: textOrNull('Shapes only: the colour of the outline, or null.'),
      stroke_width_pct: number('Shapes only.'),
      radius_pct: number('Shapes only: rounding of the corners, 0 to 50.'),
      gradient: {
        ...GRADIENT_SCHEMA,
        description:
          'Text and shapes: the gradient at this moment, or null for a flat colour. It blends between keyframes.',
      },
      effects: effectsSchema(
        'Text, shapes and framed overlays: the shadows and glows at this moment. They fade between keyframes.',
      ),
      easing: oneOf(
        keysOf(EASING_OPTIONS),
        'How the movement leaves this keyframe. "hold" is sudden: the value stays and cuts at the next keyframe.',
      ),
    },
    ['clip_id'],
  ),
  run(args, context) {
    const comp = requireProject(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    const { id, label } = clip
    // Without `at_ms` the playhead decides, and without a playhead the start of the clip.
    const atMs = optionalNumber(args, 'at_ms') ?? context.playback?.playheadMs.value ?? clip.startMs
    // Both ends are allowed: a clip from 2000 to 5000 takes a keyframe at 5000, so that a movement
    // can finish on its last moment.
    if (atMs < clip.startMs || atMs > clipEndMs(clip)) {
      const range = `${timecode(clip.startMs)}–${timecode(clipEndMs(clip))}`
      refuseTool(`${timecode(atMs)} is outside ${quoted(label)} (${range}).`)
    }
    // An unknown easing becomes undefined and is passed over. Easing is not a property either, so
    // a call with nothing else is refused below.
    const easing = EASING_OPTIONS.find(({ key }) => key === args.easing)?.key
    // Reads and checks all values before the first change to the store, so a refusal leaves no
    // half-made keyframe behind.
    const values = animatedValuesFrom(comp, clip, atMs, args)
    // Effects on overlay footage do not appear in `values`. They are tracked apart, so that they
    // count as something to set, are named in the reply and are written through the frame.
    const framesEffects = isGiven(args, 'effects') && isOverlayFootage(comp, clip)
    const names = [...Object.keys(values), ...(framesEffects ? ['effects'] : [])]
    if (names.length === 0) refuseTool('Give at least one property to set.')

    // The first keyframe is made before any values are written. `setFrameEffects` runs after this
    // and adds one just where none is found at the moment.
    if (!clip.keyframes?.length) comp.addKeyframe(id, atMs)
    if (Object.keys(values).length > 0) comp.setAnimatedProp(id, atMs, values, { record: true })
    if (framesEffects) setFrameEffects(comp, id, atMs, args.effects)
    // Easing comes last, when the keyframe is there to carry it. Keyframe times count from the
    // start of the clip: 3500 on the timeline in a clip that starts at 2000 is 1500.
    if (easing) comp.setKeyframeEasing(id, Math.round(atMs - clip.startMs), easing)
    // Shows the very moment that was keyed. `revealClip` would go to a point near the start of the
    // clip instead.
    showMoment(context, atMs)
    comp.selectClip(id)
    return toolOk(`Set ${names.join(', ')} on ${quoted(label)} at ${timecode(atMs)}.`, {
      clip: describeClip(comp, id),
    })
  },
}

/**
 * True for clips made from a file, on a video track other than the main one. Titles, shapes, sound
 * and the main footage fall outside.
 */
const isOverlayFootage = (comp: CompositionStore, clip: EditorClip) =>
  clip.sourceType === 'file' && comp.trackKindOf(clip.trackId) === 'video' && !comp.isMainClip(clip)

/** The values to key. Refuses those that this kind of clip does not have. */
function animatedValuesFrom(
  comp: CompositionStore,
  clip: EditorClip,
  atMs: number,
  args: ToolArguments,
): AnimatedValues {
  const name = quoted(clip.label)
  // Titles and shapes share colour, gradient and effects, so one flag serves the checks for all
  // three.
  const isStyled = Boolean(clip.text ?? clip.shape)
  const values: AnimatedValues = numbersIn(args, {
    ...PLACE,
    opacity: 'opacity',
    volume: 'volume',
    font_size_pct: 'fontSizePct',
  })
  const color = optionalString(args, 'color')
  if (color) values.color = color
  if (values.fontSizePct !== undefined && !clip.text)
    refuseTool(`${name} is not a title — font size can only be animated on text.`)
  if (color && !isStyled) refuseTool(`${name} is footage — colour can only be animated on text and shapes.`)

  // Shape measures are collected apart, since they are stored as a group under `shape`. A stroke
  // colour that is given without being a text becomes null, which stands for no outline; one that
  // is not given leaves the outline out of the keyframe.
  const shape = {
    ...numbersIn(args, {
      width_pct: 'widthPct',
      height_pct: 'heightPct',
      stroke_width_pct: 'strokeWidthPct',
      radius_pct: 'radiusPct',
    }),
    ...(isGiven(args, 'stroke_color') && { strokeColor: optionalString(args, 'stroke_color') ?? null }),
  }
  if (Object.keys(shape).length > 0) {
    if (!clip.shape)
      refuseTool(`${name} is not a shape — width, height, outline and corners animate on shapes only.`)
    values.shape = shape
  }
  if (isGiven(args, 'gradient')) {
    if (!isStyled) refuseTool(`${name} cannot take a gradient — text and shapes can.`)
    // A null passes through as null and is keyed as a flat colour, so it differs from leaving the
    // gradient out.
    values.gradient = readGradientArg(args.gradient)
  }
  if (isGiven(args, 'effects')) {
    // Merges over the effects as they stand at this moment, not over those of the clip at rest. An
    // animated glow that the call does not name thus keeps the value it has here. Overlay footage
    // passes both branches without a value, because the caller writes its effects through
    // `setFrameEffects`.
    if (isStyled) values.effects = mergeEffectsArg(args.effects, comp.layerEffectsAtPlayhead(clip, atMs))
    else if (!isOverlayFootage(comp, clip))
      refuseTool(`${name} cannot take shadows or glows — text, shapes and overlay layers can.`)
  }
  return values
}

/** The shadows and glows of footage belong to its frame. */
function setFrameEffects(comp: CompositionStore, clipId: string, atMs: number, asked: unknown): void {
  // Fetched anew, because the caller may have added a keyframe or values since it last read the
  // clip.
  const clip = comp.clipById(clipId)
  if (!clip) return
  // Starts from the frame as it is at this moment, so that its shape and border go into the
  // keyframe unchanged and only the effects differ.
  const frame = comp.frameAtPlayhead(clip, atMs) ?? PLAIN_FRAME
  const effects: LayerEffects = mergeEffectsArg(asked, frame.effects)
  // The frame is worked out above, before a keyframe is added, and is then written to a moment
  // that is sure to have been keyed.
  if (!comp.keyframeAtPlayhead(clip, atMs)) comp.addKeyframe(clipId, atMs)
  comp.setFrameAt(clipId, atMs, { ...frame, effects })
}
