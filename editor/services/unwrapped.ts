import type { ApiResponse } from './apiResponse'

/** Takes the answer out of a `{data}` envelope, where the server sent one. */
export async function unwrapped<T>(request: Promise<ApiResponse>): Promise<ApiResponse<T>> {
  const answer = await request
  const inner = isRecord(answer.data) ? answer.data.data : undefined
  return { ...answer, data: (inner ?? answer.data) as T | null }
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
