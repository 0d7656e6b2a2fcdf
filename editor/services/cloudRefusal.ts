import { unexplained, type ApiResponse } from './apiResponse'
import { scrubErrorMessage } from './scrubErrorMessage'

/** The cloud turned something down. The message is its reason, in words for people. */
export class CloudRefusal extends Error {}

/** Null for an answer that succeeded or gives no reason. */
export function refusalFrom({ error, status }: Pick<ApiResponse, 'error' | 'status'>): CloudRefusal | null {
  const reason = error === unexplained(status) ? null : scrubErrorMessage(error)
  return reason ? new CloudRefusal(reason) : null
}

/** What failed, followed by the cloud's reason where it gave one; for any other failure `otherwise`. */
export function withReason(sentence: string, failure: unknown, otherwise = sentence): string {
  return failure instanceof CloudRefusal ? `${sentence.replace(/\.?$/, '.')} ${failure.message}` : otherwise
}
