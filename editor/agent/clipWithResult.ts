import type { EditorClip } from '../model/types'
import { isAwaited, type ResultPlace } from '../services/project/awaitedResults'
import { until } from './editorWaits'
import { requireProject } from './openProject'
import { refuseTool, type ToolContext } from './toolRecord'

const LANDING_MS = 60_000

/**
 * The clip that the editor has put a result of the cloud in. Null when it was deleted meanwhile; undo brings it back
 * with its result.
 */
export async function clipWithResult(context: ToolContext, place: ResultPlace): Promise<EditorClip | null> {
  const { clipId } = place
  const isGone = () => context.hasLeft || !context.comp?.clipById(clipId)
  const hasLanded = await until(() => isGone() || !isAwaited(place), LANDING_MS, 20)
  if (context.hasLeft) {
    refuseTool(
      'The project that this was for has been closed before it was done. What was made is kept, and is put in its place when that project is opened again.',
    )
  }
  if (!hasLanded) refuseTool('It was made, but the editor could not put it on the timeline yet.')
  return requireProject(context).clipById(clipId)
}

/** For a request that came to nothing. A call that has outlived its project says that instead. */
export const refusedBecause =
  (context: ToolContext, sentenceFor = (reason: string) => reason) =>
  (failure: Error): never => {
    if (context.hasLeft) throw failure
    return refuseTool(sentenceFor(failure.message))
  }
