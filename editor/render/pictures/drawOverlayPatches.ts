/*
 * Turns the text, shape and framed clips of a composition into a list of timed pictures. Text
 * comes first: its fonts are loaded, each clip is split into specs, one for each stretch of time,
 * and specs that look alike share a picture. Shapes and framed layers follow, each clip handing
 * over all its patches at once. Progress is counted over both parts, with pauses in between for
 * the page.
 */
import { pause } from '../../services/pause'
import { hasFrameEffects, isShape, planLayers } from '../plan/layers'
import { ensureFontLoaded } from '../../model/text/fonts'
import type { EditorClip, EditorComposition } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { drawTextPatch } from './drawTextPatch'
import { frameEffectPatches } from './frameEffectPatches'
import { shapePatches } from './shapePatches'
import { textPatchSpecs, type TextPatchSpec } from './textPatchSpecs'

export type OnProgress = (done: number, total: number) => void
type OverlaySizes = Readonly<Record<string, { w: number; h: number }>>

/** Lets the page show how far the work is and take in what the user does. */
const breathe = () => pause(0)
const DRAWN_IN_ONE_BREATH = 24

/**
 * Draws everything of a composition that FFmpeg can't: text, shapes, and the shadows and glows of framed layers.
 * `areScaled` tells that the renderer scales pictures that have a `drawnSize`.
 */
export async function drawOverlayPatches(
  composition: Pick<EditorComposition, 'tracks' | 'clips'>,
  width: number,
  height: number,
  onProgress?: OnProgress,
  sizes: OverlaySizes = {},
  areScaled = false,
): Promise<OverlayPatch[]> {
  const { enabled, others, texts: textClips } = planLayers(composition)
  // Where lines break depends on how wide their letters are.
  const fonts = new Set(textClips.map(({ text }) => text?.fontFamily))
  await Promise.all(Array.from(fonts, font => ensureFontLoaded(font)))
  const texts = textClips.map(clip => ({ clip, specs: textPatchSpecs(clip, width, height, areScaled) }))
  const shapes = enabled.filter(isShape)
  const framed = others.filter(hasFrameEffects)

  const patches: OverlayPatch[] = []
  // A text counts once for each spec, a shape or framed layer once as a whole: 40 specs and two
  // shapes make 42.
  const total = texts.reduce((sum, { specs }) => sum + specs.length, 0) + shapes.length + framed.length
  let done = 0
  const count = () => onProgress?.(++done, total)

  const drawn = new Map<string, OverlayPatch | null>()
  for (const { clip, specs } of texts) {
    let last = null as { patch: OverlayPatch; look: string } | null
    for (const spec of specs) {
      // With the times set to 0, specs that differ only in when they are shown give the same
      // string.
      const look = JSON.stringify({ ...spec, startMs: 0, endMs: 0 })
      if (last?.look === look) {
        // The patch is already in the list, so that a later end is all it needs: 0 to 100 ms and
        // then 100 to 200 ms become one patch of 0 to 200 ms.
        last.patch.endMs = spec.endMs
        count()
        continue
      }
      const { xPct, yPct } = clip.text ?? {}
      // The place comes from the clip and not from the spec, yet the patch's corner depends on it,
      // so it has to be part of the key.
      const key = `${xPct} ${yPct} ${look}`
      const picture = drawn.get(key) ?? textPatch(clip, spec, width, height)
      drawn.set(key, picture)
      // A copy, because the same picture may serve other clips and times, and the end of this one
      // may still be moved.
      const patch = picture && { ...picture, clipId: clip.id, startMs: spec.startMs, endMs: spec.endMs }
      last = patch && { patch, look }
      if (patch) patches.push(patch)
      count()
      if (done % DRAWN_IN_ONE_BREATH === 0) await breathe()
    }
  }
  for (const clip of [...shapes, ...framed]) {
    const drawn = isShape(clip)
      ? shapePatches(clip, width, height, areScaled)
      : frameEffectPatches(clip, width, height, sizes[clip.id], areScaled)
    patches.push(...drawn.map(patch => ({ clipId: clip.id, ...patch })))
    count()
    await breathe()
  }
  return patches
}

function textPatch(
  clip: EditorClip,
  spec: TextPatchSpec,
  width: number,
  height: number,
): OverlayPatch | null {
  const { xPct = 50, yPct = 50 } = clip.text ?? {}
  // Twice the size at a height of 1080, and never below half: a height of 180 gives 0.5 and not a
  // third.
  const shadowScale = Math.max(0.5, height / 540)
  const patch = drawTextPatch(spec, (xPct / 100) * width, (yPct / 100) * height, shadowScale)
  if (!patch) return null
  const { drawnSize } = spec
  return { clipId: clip.id, ...patch, ...(drawnSize && { drawnSize }) }
}
