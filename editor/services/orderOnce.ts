import { errorIn, isSuccess, type ApiResponse } from './apiResponse'
import { refusalFrom } from './cloudRefusal'

/** Ids of orders whose answers got lost, by what was ordered. */
const lost = new Map<string, string>()

/**
 * Sends what costs money or is seen by others. The browser itself repeats a request when a connection ends, and
 * people do when they see no answer: until there is one, the same order carries the same id, by which the cloud
 * knows it again.
 */
export async function orderOnce<Answer>(
  order: unknown,
  send: (requestId: string) => Promise<Answer>,
  isAnswered: (answer: Answer) => boolean,
): Promise<Answer> {
  const key = JSON.stringify(order)
  const requestId = lost.get(key) ?? crypto.randomUUID()
  lost.delete(key)
  const answer = await send(requestId)
  if (!isAnswered(answer)) lost.set(key, requestId)
  return answer
}

/** Whether the cloud may have done what it was asked although its answer tells nothing of it. */
export function mayBeDone({ status, body }: Pick<ApiResponse, 'status' | 'body'>): boolean {
  const isFromGateway = (status === 502 || status === 504) && !errorIn(body)
  return status === 0 || isSuccess(status) || isFromGateway
}

/** What was made; null when the answer, or a part of it, got lost. Throws for a refusal, in words for people. */
export function madeIn<T extends object>(answer: ApiResponse<T>, otherwise: string): T | null {
  const { data } = answer
  if (!data && !mayBeDone(answer)) throw refusalFrom(answer) ?? new Error(otherwise)
  return typeof data === 'object' ? data : null
}
