/*
 * Works out what one video layer shows at one moment. The clip at that time gets its box and
 * placeholder, then goes one of three ways: an animation, a drawn shape, or media within a frame.
 * Each step fills in its part of a record that starts out empty, while filter definitions collect
 * in a list that the caller passes from layer to layer. Whichever way is taken, the layer's media
 * are told once what to show: a pair, a single clip or nothing.
 */
import { fxCanvasStates, fxRampState } from '../../model/fx/states'
import { covers, isImageMime } from '../../model/media'
import { opacityAt } from '../../model/motion/keyframes'
import { shownBorder } from '../../model/look/frame'
import { hasLayerEffects } from '../../model/look/layerEffects'
import type { EditorClip } from '../../model/types'
import { effectsSvgFilter } from '../../render/drawing/effectsFilter'
import { shapeMargin } from '../../render/drawing/shapeCanvas'
import type { AnimationViews } from '../animation/animationDocuments'
import { pixelRatioOf } from '../canvases/pixelRatio'
import { fadeGain } from '../looks/fadeGain'
import { stageFxData, stageFxFilter } from '../looks/stageFxData'
import { filterRefs, type FrameContext } from '../looks/frameContext'
import { boxStyle, frameMask, layerBox, NO_RAMP, type LayerBox } from '../looks/layerBox'
import { placeholderOf } from '../looks/placeholders'
import { layerShot, mainShot } from '../looks/shotLook'
import { activeTransition, transitionStyles } from '../looks/transitionLooks'
import { isUnplayable, type LayerMedia } from '../media/layerMedia'
import type { PreviewFilter, PreviewLayer, ShotLook } from '../stageContract'
import { clipsOfTrack } from './clipsAt'
import { emptyLayer } from './layerRecord'

interface LayerSources {
  media: LayerMedia
  animations: AnimationViews
  pixelateId: string
}

/** Composes one video layer, and has its media play what it shows. Its filters are added to the list. */
export function composeLayer(
  context: FrameContext,
  sources: LayerSources,
  trackId: string,
  z: number,
  filters: PreviewFilter[],
): PreviewLayer {
  const { comp, timeMs } = context
  const clips = clipsOfTrack(comp, trackId)
  const clip = clips.find(candidate => covers(candidate, timeMs))
  // A shape has a size of its own on every layer.
  const layer = emptyLayer(trackId, z, comp.mainTrack?.id === trackId && !clip?.shape)
  if (!clip) {
    // An empty layer still reports to the media, and so do animations and shapes, which need none.
    sources.media.showNone(trackId, clips)
    return layer
  }

  // A clip that has a shape never makes its layer the main one, so it can't end up as 'main' here.
  const kind = layer.isMain ? 'main' : clip.sourceType === 'shape' ? 'shape' : 'video'
  const ramp = fxRampState(clip, timeMs - clip.startMs, kind, context.stage.width, context.stage.height)
  const box = layerBox(context, clip, layer.isMain)
  Object.assign(layer, placeholderOf(clip), {
    clipId: clip.id,
    active: true,
    selected: comp.selectedClipIds.includes(clip.id),
    boxStyle: boxStyle(box, ramp, z),
    photoSide: photoSide(context, box),
  } satisfies Partial<PreviewLayer>)

  if (sources.animations.shows(clip)) {
    // There may be no view to play, and the layer then says so instead of falling through to the
    // media.
    layer.animate = sources.animations.of(clip, box.w)
    layer.animateEmpty = !layer.animate
    sources.media.showNone(trackId, clips)
  } else if (clip.sourceType === 'shape' && clip.shape) {
    addShape(context, layer, clip, box, filters)
    sources.media.showNone(trackId, clips)
  } else {
    // On the main layer entrances move the picture within the frame.
    if (layer.isMain) layer.boxStyle = boxStyle(box, NO_RAMP, z)
    // The frame is an argument, so the mask and the frame's effects are set before any look is
    // made.
    addMedia(context, sources, layer, clip, clips, addFrame(context, layer, clip, box, filters))
  }
  return layer
}

/** Captures are as large as the project, and a photo must also be sharp in them. */
function photoSide({ comp, stage }: FrameContext, { w, h }: LayerBox): number {
  // With a project 1920 wide on a stage 640 wide, captures are 3 times as large. On a screen of
  // pixel ratio 2 the 3 wins, and a box of 640 by 360 asks for 1920 pixels. The lower limit of 1
  // avoids a division by zero before the stage has a width.
  const captured = comp.composition.width / Math.max(1, stage.width)
  return Math.max(w, h) * Math.max(captured, pixelRatioOf(window))
}

function addShape(
  context: FrameContext,
  layer: PreviewLayer,
  clip: EditorClip,
  box: LayerBox,
  filters: PreviewFilter[],
) {
  const { comp, timeMs, stage } = context
  const { shape } = clip
  if (!shape) return
  layer.shape = {
    kind: shape.kind,
    shape: comp.shapeAtPlayhead(clip, timeMs) ?? shape,
    gradient: comp.fillAtPlayhead(clip, timeMs).gradient,
    effects: comp.layerEffectsAtPlayhead(clip, timeMs) ?? null,
    boxW: box.w,
    boxH: box.h,
  }

  const clipMs = timeMs - clip.startMs
  // Not on the layer's box, whose outline shows what is selected.
  layer.fxStyle = { opacity: opacityAt(clip, clipMs) * fadeGain(clip, clipMs) }

  const margin = shapeMargin(layer.shape, stage.height / 100)
  const states = fxCanvasStates(clip, clipMs)
  if (states.length > 0) layer.fxData = stageFxData(comp, states)
  // The box is given by its centre, while the filter's region starts at a corner and is wider by
  // the margin on both sides. A box 100 wide around 200 with a margin of 10 gives x = 140 and w =
  // 120.
  const effect = stageFxFilter(context, clip.id, states, {
    x: box.cx - box.w / 2 - margin,
    y: box.cy - box.h / 2 - margin,
    w: box.w + 2 * margin,
    h: box.h + 2 * margin,
  })
  if (!effect) return
  // Added to the style that already holds the opacity; a new object here would lose the fade.
  layer.fxStyle.filter = filterRefs([effect.id])
  filters.push(effect)
}

/** The frame of a layer with media, and what makes the looks of the clips in it. */
function addFrame(
  context: FrameContext,
  layer: PreviewLayer,
  clip: EditorClip,
  box: LayerBox,
  filters: PreviewFilter[],
): (shown: EditorClip) => ShotLook {
  const { comp, timeMs, stage, filterId } = context
  const frame = layer.isMain ? null : comp.frameAtPlayhead(clip, timeMs)
  // Border widths count in pixels of the project: 6 in a project 1920 wide become 2 on a stage 640
  // wide. The main layer has no frame and so no border.
  const border = ((frame?.borderWidth ?? 0) * stage.width) / Math.max(1, comp.composition.width)
  const borderPx = shownBorder(border, box)
  layer.maskStyle = frameMask(frame, box, borderPx)
  if (hasLayerEffects(frame?.effects)) {
    const id = filterId('epvfx', clip.id)
    layer.fxMarkup = effectsSvgFilter(id, frame.effects, stage.height / 100)
    layer.fxStyle = { filter: filterRefs([id]) }
    filters.push({ id, markup: layer.fxMarkup })
  }
  // The answer is a function because a transition needs the looks of two clips within this one
  // frame.
  if (layer.isMain) return shown => mainShot(context, shown, box, layer.z === 1, filters)
  // Places the full box of the layer relative to the inside of the border. A circle is measured
  // from a centred square of the shorter side: a box of 300 by 200 with a border of 4 gives x =
  // (200 - 300) / 2 - 4 = -54 and y = -4.
  const aside = (side: number) =>
    frame?.shape === 'circle' ? (Math.min(box.w, box.h) - side) / 2 - borderPx : -borderPx
  const area = { x: aside(box.w), y: aside(box.h), width: box.w, height: box.h }
  return shown => layerShot(context, shown, area, filters)
}

function addMedia(
  { timeMs, isUnreadable }: FrameContext,
  { media, pixelateId }: LayerSources,
  layer: PreviewLayer,
  clip: EditorClip,
  clips: readonly EditorClip[],
  shotOf: (shown: EditorClip) => ShotLook,
) {
  const trackId = layer.track.id
  // The pair is looked up among all clips of the layer and takes precedence over the single clip
  // that covers this time.
  const transition = activeTransition(clips, timeMs)
  if (transition) {
    const { from, to, span, progress } = transition
    const look = transitionStyles(span.type, progress)
    const filter = look.pixelPct > 0.01 ? filterRefs([pixelateId]) : undefined
    // Both looks are copied, style included, so the changes below stay within this frame's pair.
    const [leaving, coming] = [crossed(shotOf(from)), crossed(shotOf(to))]
    // Applies only where the outgoing picture would stay opaque under a fading one. With the
    // incoming at 0.3 the outgoing is scaled to 0.7, and adding the light of both gives full
    // brightness again.
    if (look.from.opacity === 1 && look.to.opacity < 1) {
      // The two add up to one picture, and where the incoming one is transparent, the other still goes away.
      leaving.opacity *= 1 - look.to.opacity
      coming.style.mixBlendMode = 'plus-lighter'
    }
    const roles = media.showPair(trackId, from, to, {
      from: { shot: leaving, look: look.from, zIndex: look.incomingBelow ? 2 : 1, filter },
      to: { shot: coming, look: look.to, zIndex: look.incomingBelow ? 1 : 2, filter },
    })
    Object.assign(layer, { roleA: roles.a, roleB: roles.b })
    layer.pixelPct = look.pixelPct
    if (look.veil) layer.veilStyle = { background: look.veil.color, opacity: String(look.veil.opacity) }
  } else if (clip.srcUrl || isImageMime(clip.mimeType)) {
    // A role that is not answered keeps the hidden one from the empty record.
    const { a = layer.roleA, b = layer.roleB } = media.showSingle(trackId, clip, clips, shotOf(clip))
    Object.assign(layer, { roleA: a, roleB: b })
    // Hidden roles carry the opacity as the text '0', so the comparison is with text as well.
    const shown = [a, b].find(role => role.video && role.style.opacity !== '0')
    const isUnknown = isUnreadable(clip.srcUrl) || isUnplayable(clip, shown?.video ?? null)
    // A file already reported as broken keeps that message; only one of the two is set here.
    if (!layer.brokenFile && isUnknown) layer.unplayable = clip.label ?? 'This file'
  } else {
    media.showNone(trackId, clips)
  }
}

/** What is magnified must not reach out of its frame while that moves. */
const crossed = (shot: ShotLook): ShotLook => ({ ...shot, style: { ...shot.style, overflow: 'hidden' } })
