import { isCanvasFx } from '../../model/fx/catalog'
import { colorAlpha } from '../../model/look/color'
import { hasLayerEffects } from '../../model/look/layerEffects'
import { LEGACY_FONT_KEYS } from '../../model/text/fonts'
import type { EditorClip, EditorComposition } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { drawOverlayPatches, type OnProgress } from '../pictures/drawOverlayPatches'
import { probeOverlayDims } from './probeSources'

/** The cloud renderer sets plain text in its own six faces; the rest it gets as pictures. */
const cloudFonts: readonly string[] = LEGACY_FONT_KEYS

const isSeeThrough = (color: string | undefined) => colorAlpha(color) < 0.999

/** Whether a text is beyond the cloud renderer. */
export function needsRasterText({ text, fx, keyframes }: EditorClip): boolean {
  if (!text) return false
  return (
    text.italic ||
    Boolean(text.gradient) ||
    hasLayerEffects(text.effects) ||
    !cloudFonts.includes(text.fontFamily || 'inter') ||
    isSeeThrough(text.color) ||
    Boolean(fx?.some(({ type }) => isCanvasFx(type))) ||
    Boolean(keyframes?.some(k => k.gradient || hasLayerEffects(k.effects) || isSeeThrough(k.color)))
  )
}

/** The pictures that a cloud render takes along. */
export async function cloudOverlayPatches(
  composition: EditorComposition,
  width: number,
  height: number,
  onProgress?: OnProgress,
): Promise<OverlayPatch[]> {
  const sizes = await probeOverlayDims(composition)
  const patches = await drawOverlayPatches(composition, width, height, onProgress, sizes)
  const clips = new Map(composition.clips.map(clip => [clip.id, clip]))
  return patches.filter(({ clipId, role }) => {
    const clip = clips.get(clipId)
    return clip && (role || clip.sourceType === 'shape' || needsRasterText(clip))
  })
}
