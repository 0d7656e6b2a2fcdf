/*
 * Gathers the reasons against an export, in a set so that many clips with the same trouble give
 * one line. Checks on single clips come first; a project without a video layer or without any
 * picture then ends the list early. After that come the addresses of the footage and, for a real
 * export with a picture, the drawings that the page must have prepared. An empty list lets
 * `compileRenderPlan` go on.
 */
import { EXPORT_BLOCKERS } from '../../model/exportBlockers'
import { shapeDraws } from '../../model/look/shapeStyle'
import type { EditorClip } from '../../model/types'
import { patternKeys } from '../graph/patterns'
import { hasFrameEffects, isFootage, isShape, type PlanLayers } from './layers'
import { footageAddress } from './planParts'
import type { RenderPlanOptions } from './planOptions'

/**
 * Also the answer of `compileRenderPlan` when building the plan ends in a TypeError.
 */
export const UNREADABLE = 'Something in this project could not be read'

/** Reversing holds every frame of a clip in memory. */
const MAX_REVERSED_BYTES = 2_000_000_000

interface Output {
  width: number
  height: number
  fps: number
}

/** Why the composition can't be rendered here, each reason once, in the words that people read. */
export function refusals(layers: PlanLayers, output: Output, options: RenderPlanOptions): string[] {
  const reasons = new Set<string>()
  const frameBytes = output.width * output.height * 1.5
  // Counts frames at the size and rate of the output, not of the footage. At 1920 × 1080 and 30
  // fps a second takes about 93 MB, so 21 seconds pass and 22 do not.
  const isTooLong = ({ reversed, durationMs }: EditorClip) =>
    reversed && (durationMs / 1000) * output.fps * frameBytes > MAX_REVERSED_BYTES
  if (layers.enabled.some(isTooLong)) reasons.add('A reversed clip too long to hold in memory')
  for (const clip of layers.enabled) for (const reason of blockersOf(clip)) reasons.add(reason)

  if (!layers.mainTrack) return [...reasons, 'This project has no video layer']
  // An empty main layer is no obstacle while a clip on another video or text layer can be seen.
  if (layers.main.length === 0 && layers.pictureEndMs <= 0) {
    return [...reasons, 'This project has no video on the main layer']
  }
  // Shapes are left out, as they have no address.
  for (const clip of [...layers.main, ...layers.others.filter(isFootage), ...layers.music]) {
    const reason = unreachable(clip, options)
    if (reason) reasons.add(reason)
  }
  // A mere check has no pictures yet, and a sound file needs none.
  if (!options.assumeAssets && !options.audioOnly) {
    for (const reason of missingPictures(layers, output, options)) reasons.add(reason)
  }
  return [...reasons]
}

function blockersOf(clip: EditorClip): string[] {
  return EXPORT_BLOCKERS.flatMap(({ reason, test }) => {
    try {
      return test(clip) ? [reason] : []
    } catch {
      // A test that trips over a malformed clip counts as a reason, so the other tests and clips
      // are still checked.
      return [UNREADABLE]
    }
  })
}

function unreachable(clip: EditorClip, options: RenderPlanOptions): string | null {
  const address = footageAddress(clip, options)
  if (!address) return 'Clips whose media has not loaded'
  // `footageAddress` prefers the page's address, so when there is one, it is what was found above
  // and its scheme doesn't matter.
  if (options.assumeAssets || options.sourceUrls?.[clip.id]) return null
  // A web address that only the project names is never fetched: it could lead anywhere.
  if (!/^(blob|data|https?):/i.test(address.url)) return null
  // A `blob:` address ends here, while one such as `tovu-local:` has already passed.
  return `Media that isn't reachable for rendering (${clip.label || 'a clip'})`
}

function missingPictures(layers: PlanLayers, output: Output, options: RenderPlanOptions): string[] {
  const patches = options.textOverlays ?? []
  const isDrawn = (clip: EditorClip) => patches.some(patch => patch.clipId === clip.id)
  // A patch without a role doesn't count here, even if it belongs to the same clip.
  const hasFramePicture = (clip: EditorClip) => patches.some(patch => patch.clipId === clip.id && patch.role)
  const keys = patternKeys({ clips: layers.enabled, ...output })
  const missing = [
    layers.texts.some(clip => !isDrawn(clip)) && 'Text and titles',
    layers.others.some(clip => isShape(clip) && !isDrawn(clip) && shapeDraws(clip)) && 'Shapes',
    layers.others.some(clip => hasFrameEffects(clip) && !hasFramePicture(clip)) &&
      'Shadows and glows on framed layers',
    keys.some(key => !options.patterns?.[key]) && 'Effects that need their pattern drawn',
  ]
  return missing.filter(reason => reason !== false)
}
