/*
 * Puts a picture drawn beforehand over the video for the frames in which it shows. It is cut out
 * of its source, padded to an even size and repeated, then goes through text effects, fading,
 * growth and placing in that order. A patch with a role belongs to a framed layer: it moves like
 * video and gets no text effects. Without keyframes it lies at the patch's fixed position; with
 * them it follows the clip's anchor, and shownParts then scales both the picture and its distance
 * from that anchor, so the two stay together.
 */
import { num, secondsText } from '../../model/numbers'
import { isCanvasFx } from '../../model/fx/catalog'
import type { EditorClip } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { clipSizeExprs } from '../clipSize'
import { clipTime, layerTime, repeated, type ChunkContext, type Layer } from './chunkContext'
import { FROM_RGBA } from './colourSpace'
import { fxRampExprs, type FxRampExprs } from './fxRampExprs'
import { fadeExpr, greyLevels, opacityExpr, product } from './levels'
import { anchorExpr, grownAndTurned, growthFilters, placed } from './placing'
import { shownFrames } from './shownFrames'
import { applyTextEffects } from './textEffects'

/** Draws a picture that the page has made over the video: text, a shape, or the effects of a framed layer. */
export function placeOverlayPicture(
  context: ChunkContext,
  under: string,
  patch: OverlayPatch,
  place: number,
  clip: EditorClip,
): string {
  const shown = shownFrames(context, patch)
  // Both the patch and its clip must show in this chunk; the frames are those of the patch.
  if (!shown || !shownFrames(context, clip)) return under
  const { graph, grid, sources, span, width, height } = context
  const kind = patch.role ? 'video' : clip.sourceType === 'shape' ? 'shape' : 'text'

  // Colour planes have half the size, so that a picture can lie only on even pixels: an odd one gets an empty edge.
  const isMoving = Boolean(clip.keyframes?.length)
  // A picture 50 wide at x 101 gets one empty column on the left and is padded to 52, so it can
  // lie at 100 with its content still at 101. The remainder of a negative odd number is -1, hence
  // the absolute value. A moving picture has no fixed position to correct.
  const edge = isMoving ? { x: 0, y: 0 } : { x: Math.abs(patch.x % 2), y: Math.abs(patch.y % 2) }
  const size = { w: evenUp(patch.w + edge.x), h: evenUp(patch.h + edge.y) }
  const { source, x, y } = sources.overlay(place)
  const stream = graph.chain(graph.still(source), [
    'format=rgba',
    `crop=${num(patch.w)}:${num(patch.h)}:${num(x)}:${num(y)}:exact=1`,
    `pad=${num(size.w)}:${num(size.h)}:${num(edge.x)}:${num(edge.y)}:black@0`,
    FROM_RGBA,
    'setsar=1',
    repeated(context, shown.frames),
  ])

  let layer: Layer = { clip, stream, ...shown, ...size }
  const time = layerTime(context, layer)
  const ramp = fxRampExprs(clip, kind, width, height, time)
  if (!patch.role && clip.fx?.some(span => isCanvasFx(span.type)))
    layer = applyTextEffects(context, layer, patch)
  const gain = product([
    opacityExpr(clip, time),
    fadeExpr(clip, time),
    ramp.alpha,
    vanishing(context, clip, time),
  ])
  // Fading follows the text effects, so whatever they add fades as well.
  if (gain) layer.stream = fadedPicture(context, layer.stream, gain)

  // Growth needs the final stream, since it changes the size that fading and text effects work on.
  layer.stream = grownAndTurned(context, layer, pictureGrowth(patch, clip, layer, time, ramp))

  const chunkTime = clipTime(grid, clip, span.from)
  const moves = fxRampExprs(clip, kind, width, height, chunkTime)
  const centre = isMoving
    ? carriedCentre(context, patch, clip, chunkTime, size, moves)
    : { x: num(patch.x - edge.x + size.w / 2), y: num(patch.y - edge.y + size.h / 2) }
  return placed(context, under, layer, { x: centre.x + moves.dx, y: centre.y + moves.dy })
}

/**
 * Rounds up, so the padded picture never cuts off a column or row: 51 becomes 52, and 52 stays.
 */
const evenUp = (value: number) => 2 * Math.ceil(value / 2)

function fadedPicture({ graph }: ChunkContext, stream: string, gain: string): string {
  const [color, copy] = graph.split(stream)
  // The gain scales the alpha that the picture already has, so its transparent parts stay
  // transparent.
  const alpha = graph.chain(copy, ['alphaextract', greyLevels(gain)])
  return graph.chain([color, alpha], ['alphamerge'])
}

/** Between two clips that go through black, a layer vanishes, and its shadow with it. */
function vanishing({ crossings }: ChunkContext, clip: EditorClip, time: string): string | null {
  const levels = crossings
    .filter(({ from, to, window }) => (from === clip || to === clip) && window.type === 'fade-black')
    .map(({ window }) => {
      // Time from the middle of the transition, where the level is 0; it reaches 1 half a duration
      // away. With 1000 ms, a frame 250 ms from the middle gets 0.25/0.5, which is 0.5.
      const fromCut = `${time}-${secondsText((window.startMs + window.endMs) / 2 - clip.startMs)}`
      return `min(1,abs(${fromCut})/${num(window.durationMs / 2000, 4)})`
    })
  // A clip with such a transition at both ends gets the product of both levels; one without any
  // gets null and no extra filter.
  return product(levels)
}

/** How large a clip is, as parts of what its picture shows. */
function shownParts({ role, drawnSize }: OverlayPatch, clip: EditorClip, time: string, ramp: FxRampExprs) {
  // Without a drawn size there is nothing to compare with, and the picture keeps its size.
  if (!drawnSize) return null
  // The part is the present size over the drawn one: drawn at 0.8 and now at 0.4, it is 0.5. The
  // limit of 1 means that the picture is never enlarged this way.
  const size = clipSizeExprs(clip, time)
  // The effects of a framed layer are also drawn for the sizes that its entrance gives it.
  const part = (now: string, drawn: number) =>
    `min(1,${product([now, role ? ramp.scale : null]) ?? '1'}/${num(drawn, 5)})`
  return { w: part(size.w, drawnSize.w), h: part(size.h, drawnSize.h) }
}

function pictureGrowth(
  patch: OverlayPatch,
  clip: EditorClip,
  layer: Layer,
  time: string,
  ramp: FxRampExprs,
): ReturnType<typeof growthFilters> | null {
  const parts = shownParts(patch, clip, time, ramp)
  // For a patch with a role the entrance is already in the parts, and using it here too would
  // apply it twice.
  const entrance = patch.role ? null : ramp.scale
  if (!parts) return entrance ? growthFilters(entrance, ramp.relMax, layer) : null
  // Width and height have their own factors, so a picture can shrink in one direction alone.
  const scale = { w: product([parts.w, entrance]) ?? '1', h: product([parts.h, entrance]) ?? '1' }
  return growthFilters(scale, entrance ? ramp.relMax : 1, layer)
}

/** A clip with keyframes carries its pictures along. */
function carriedCentre(
  context: ChunkContext,
  patch: OverlayPatch,
  clip: EditorClip,
  time: string,
  size: { w: number; h: number },
  ramp: FxRampExprs,
): { x: string; y: string } {
  const still = clip.text ?? clip.transform ?? { xPct: 50, yPct: 50 }
  const anchor = anchorExpr(clip, context, time, still)
  const parts = shownParts(patch, clip, time, ramp)
  // The distance from the anchor shrinks with the picture: 40 pixels at a part of 0.5 become 20.
  const aside = (pixels: number, part: string | undefined) => `${num(pixels, 1)}${part ? `*${part}` : ''}`
  // Padding is added at the right and bottom here, so the centre shifts by half of it: 51 padded
  // to 52 moves it by 0.5.
  return {
    x: `${anchor.x}+${aside(patch.dx + (size.w - patch.w) / 2, parts?.w)}`,
    y: `${anchor.y}+${aside(patch.dy + (size.h - patch.h) / 2, parts?.h)}`,
  }
}
