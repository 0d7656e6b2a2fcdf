/** What every cloud call answers; calls never throw for an HTTP or network failure. */
export interface ApiResponse<T = unknown> {
  /** The body of a 2xx answer, null otherwise. */
  data: T | null
  /** The HTTP status; 0 when no answer arrived. */
  status: number
  /** A sentence that may be shown to a person; null on success. */
  error: string | null
  /** Set when the server refused for a limit of the workspace. */
  refusal?: ApiRefusal
  /** The whole parsed body of a failed answer, for callers that read its details. */
  body?: unknown
}

export interface ApiRefusal {
  code: 'STORAGE_QUOTA_EXCEEDED'
  message: string
}
