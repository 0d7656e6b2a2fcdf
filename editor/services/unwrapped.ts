import type { ApiResponse } from './apiResponse'
import { fieldsOf } from './fieldsOf'

/** Takes the answer out of a `{data}` envelope, where the server sent one. */
export async function unwrapped<T>(request: Promise<ApiResponse>): Promise<ApiResponse<T>> {
  const answer = await request
  return { ...answer, data: (fieldsOf(answer.data).data ?? answer.data) as T | null }
}
