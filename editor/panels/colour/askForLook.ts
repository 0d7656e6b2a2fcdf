import { madeIn } from '../../services/orderOnce'
import { askForResult } from '../../services/project/awaitedResults'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { LookAnswer } from '../../services/videoEditorRecords'

/** Has a look made from words. It finds its clip by itself. Rejects with a text for people. */
export function askForLook(orgId: string, clipId: string, prompt: string): Promise<LookAnswer> {
  const otherwise = `Could not build a look from "${prompt}" — try describing it differently.`
  return askForResult(
    { orgId, clipId, kind: 'look' },
    { prompt },
    async requestId => madeIn(await VideoEditorApi.lookFromPrompt(orgId, { prompt, requestId }), otherwise),
    otherwise,
  )
}
