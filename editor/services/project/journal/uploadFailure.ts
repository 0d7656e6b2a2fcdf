/**
 * Sorts a failed upload by refusal code, then HTTP status; `markUploadFailed` stops retrying a
 * pending entry at once when `retryable` is false.
 */
export interface UploadFailure {
  /** "quota": the cloud storage is full; "auth": signed out or forbidden; "server": it could not take the file now. */
  kind: 'quota' | 'auth' | 'offline' | 'server' | 'unknown'
  message: string
  retryable: boolean
}

export function classifyUploadFailure(
  status: number | undefined,
  refusalCode?: string | null,
  message?: string | null,
): UploadFailure {
  // Tested before the status, so a full storage answered with 403 doesn't count as signed out.
  if (refusalCode === 'STORAGE_QUOTA_EXCEEDED') {
    return { kind: 'quota', message: message || 'Your cloud storage is full.', retryable: false }
  }
  if (status === 401 || status === 403) {
    return { kind: 'auth', message: message || 'You are signed out.', retryable: false }
  }
  if (status === 0) return { kind: 'offline', message: message || 'No connection to Tovu.', retryable: true }
  if (status === 408 || status === 429 || (status ?? 0) >= 500) {
    return { kind: 'server', message: message || 'Tovu could not take the file just now.', retryable: true }
  }
  // A missing status lands here too and stays retryable; 413 doesn't, as the same file would be
  // too large again.
  return { kind: 'unknown', message: message || 'The upload failed.', retryable: status !== 413 }
}
