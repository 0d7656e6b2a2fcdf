/*
 * Publishes a video to several accounts and makes sure that silence is never taken for a failure.
 * The order goes out under a request id; what comes back is checked against the accounts asked
 * for, and those without an outcome are added as unknown.
 */
import type { ApiResponse } from './apiResponse'
import { mayBeDone, orderOnce } from './orderOnce'
import { VideoEditorApi } from './videoEditorApi'
import type { PublishAccount, PublishRequest, PublishResult } from './videoEditorRecords'

const LOST = 'No answer came, so the video may be out already. Look at the account before you try again.'

/** What became of a post. */
export interface PostOutcome extends PublishResult {
  /** The cloud didn't say; the video may be out. */
  isUnknown?: true
}

/** Posts a video. Every account that was asked for has its outcome in the answer. */
export async function postVideo(orgId: string, request: PublishRequest): Promise<ApiResponse<PostOutcome[]>> {
  const answer = await orderOnce(
    [orgId, request],
    requestId => VideoEditorApi.publish(orgId, { ...request, requestId }),
    posted => Array.isArray(posted.data) || !mayBeDone(posted),
  )
  const { data } = answer
  // Without a list nothing is known of any account. The cloud's own error is shown only if the
  // post can't have gone out.
  if (!Array.isArray(data)) return { ...answer, data: null, error: mayBeDone(answer) ? LOST : answer.error }

  // Asked for A and B and told only of A, this leaves B, which then gets `ok: false` with
  // `isUnknown`.
  const silent = request.destinations
    .map(({ socialAccountId }) => socialAccountId)
    .filter(id => !data.some(({ socialAccountId }) => socialAccountId === id))
  if (silent.length === 0) return answer
  const accounts = await accountsOf(orgId)
  const unknown = silent.map((socialAccountId): PostOutcome => {
    const displayName = accounts.find(({ id }) => id === socialAccountId)?.name
    return { socialAccountId, displayName, ok: false, isUnknown: true, error: LOST }
  })
  return { ...answer, data: [...data, ...unknown] }
}

/**
 * Serves only to name the silent accounts: if the list can't be had, it is empty and they go
 * without a name.
 */
async function accountsOf(orgId: string): Promise<PublishAccount[]> {
  const { data } = await VideoEditorApi.listDestinations(orgId)
  return Array.isArray(data) ? data : []
}
