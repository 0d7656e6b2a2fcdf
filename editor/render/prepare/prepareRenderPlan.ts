import type { EditorComposition } from '../../model/types'
import { patternKeys } from '../graph/patterns'
import { drawOverlayPatches, type OnProgress } from '../pictures/drawOverlayPatches'
import { compileRenderPlan, outputSize } from '../plan/compileRenderPlan'
import { planLayers } from '../plan/layers'
import type { RenderPlanOptions, RenderPlanOutcome } from '../plan/planOptions'
import { pictureSheets } from './pictureSheets'
import { probeOverlayDims } from './probeSources'
import { rasterizePatterns } from './rasterizePatterns'
import { renderSourceUrls } from './renderSourceUrls'

/**
 * Makes the plan of a local export, with everything that it needs drawn and looked up. The composition has the
 * size and rate of the output. Progress counts texts, shapes and framed layers.
 */
export async function prepareRenderPlan(
  composition: EditorComposition,
  orgId: string,
  options: RenderPlanOptions = {},
  onProgress?: OnProgress,
): Promise<RenderPlanOutcome> {
  // What can't be rendered anyway is refused before anything is drawn.
  const check = compileRenderPlan(composition, { ...options, assumeAssets: true })
  if (!check.plan) return check
  if (options.audioOnly) {
    return compileRenderPlan(composition, {
      ...options,
      sourceUrls: await renderSourceUrls(composition, orgId),
    })
  }

  const { width, height } = outputSize(composition)
  const { enabled } = planLayers(composition)
  const patterns = await rasterizePatterns(patternKeys({ clips: enabled, width, height }), width, height)
  const sourceDims = await probeOverlayDims(composition, orgId)
  const textOverlays = await drawOverlayPatches(composition, width, height, onProgress, sourceDims, true)
  const sheets = await pictureSheets(textOverlays)
  const sourceUrls = await renderSourceUrls(composition, orgId)
  return compileRenderPlan(composition, {
    ...options,
    patterns,
    sourceDims,
    textOverlays,
    sheets,
    sourceUrls,
  })
}
