/*
 * Sends a layer's picture through the colour filters of its clip's grade, in one chain if the
 * grade stands still, or else with a chain for each look that it takes on over time.
 */
import { gradeIsAnimated, isNeutralGrade, staticGrade } from '../../model/look/grade'
import { gradeAt } from '../../model/store/valuesAt'
import type { ChunkContext, Layer } from './chunkContext'
import { gradeFilterChain } from './colourTables'
import { eachLook, looksOf } from './looksOverTime'

/** Puts a clip's grade on its picture, also one that changes over time. */
export function gradedLayer(context: ChunkContext, layer: Layer): Layer {
  const { graph, luts } = context
  const { clip } = layer
  if (!gradeIsAnimated(clip)) {
    return { ...layer, stream: graph.chain(layer.stream, gradeFilterChain(staticGrade(clip), luts)) }
  }
  const keyAt = (clipMs: number) => {
    const grade = gradeAt(clip, clipMs)
    // Neutral grades share one key, even if their values differ, so they don't count as different
    // looks.
    return isNeutralGrade(grade) ? '' : JSON.stringify(grade)
  }
  return eachLook(context, layer, looksOf(context, layer, keyAt), (part, clipMs) =>
    graph.chain(part.stream, gradeFilterChain(gradeAt(clip, clipMs), luts)),
  )
}
