import type { ApiResponse } from './apiResponse'
import { mayBeDone, orderOnce } from './orderOnce'
import { VideoEditorApi } from './videoEditorApi'
import type { RenderJob, RenderJobRequest } from './videoEditorRecords'

type Ordered = ApiResponse<{ id: string }>

/** The renders that there were before an order whose answer got lost, by the id of its request. */
const renderedBefore = new Map<string, readonly RenderJob[]>()

/** Orders a cloud render. When its answer gets lost, the list of renders tells whether it has begun. */
export function orderRender(orgId: string, order: RenderJobRequest): Promise<Ordered> {
  // Large pictures lie at another place for each try.
  const { overlayPackKey: _, ...payload } = order.payload as { overlayPackKey?: string }
  const isAnswered = (answer: Ordered) => Boolean(answer.data?.id) || !mayBeDone(answer)

  async function send(requestId: string): Promise<Ordered> {
    const known = renderedBefore.get(requestId)
    const begun = known && (await findBegun(orgId, order, known))
    if (begun) return begun
    const before = known ?? (await rendersOf(orgId))
    const answer = await VideoEditorApi.createRenderJob(orgId, { ...order, requestId })
    if (isAnswered(answer) || !before) return answer
    renderedBefore.set(requestId, before)
    return (await findBegun(orgId, order, before)) ?? answer
  }
  return orderOnce([orgId, { ...order, payload }], send, isAnswered)
}

async function rendersOf(orgId: string): Promise<RenderJob[] | null> {
  const { data } = await VideoEditorApi.listRenderJobs(orgId)
  return Array.isArray(data) ? data : null
}

async function findBegun(
  orgId: string,
  { projectName }: RenderJobRequest,
  before: readonly RenderJob[],
): Promise<Ordered | null> {
  const job = (await rendersOf(orgId))?.find(
    ({ id, projectName: name }) => (name ?? null) === projectName && !before.some(known => known.id === id),
  )
  return job ? { data: { id: job.id }, status: 200, error: null } : null
}
