import type { CompositionStore } from '../../model/store'
import { messageOf } from '../../services/messageOf'
import { askForResult } from '../../services/project/awaitedResults'
import type { AiGenerateRequest, GeneratedMedia } from '../../services/videoEditorRecords'

const LONGEST_ERROR = 120

export const NO_MEDIA = 'No media returned'

interface Block {
  comp: CompositionStore
  orgId: string
  clipId: string
}

/**
 * Has the picture or film of a block generated. It finds the block by itself. Rejects with the cloud's reason,
 * which the block keeps too.
 */
export async function askForPicture<Request extends AiGenerateRequest>(
  { comp, orgId, clipId }: Block,
  request: Request & { kind: 'video' | 'image' },
  generate: (request: Request) => Promise<GeneratedMedia | null>,
): Promise<void> {
  comp.setAiState(clipId, { status: 'generating', error: undefined })
  try {
    await askForResult(
      { orgId, clipId, kind: request.kind },
      request,
      requestId => generate({ ...request, requestId }),
      NO_MEDIA,
    )
  } catch (failure) {
    comp.setAiState(clipId, { status: 'error', error: messageOf(failure).slice(0, LONGEST_ERROR) })
    throw failure
  }
}
