import type { ApiResponse } from '../../apiResponse'
import type { OrgFile } from '../../filesApi'

export type UploadResult =
  | { success: true; fileId: string }
  | {
      success: false
      /** A sentence for people. */
      error: string
      /** Trying again later may succeed. */
      retryable: boolean
      /** 0 when no answer arrived; absent when the failure was none of the server's. */
      status?: number
      refusalCode?: string | null
    }

/** The file itself was not refused: whoever sent it can do so again once they are back. */
export const signedOut = {
  success: false,
  error: 'You were signed out.',
  retryable: true,
  status: 401,
} satisfies UploadResult

/** What became of a request whose success is a new file record. */
export function uploadResultOf(answer: ApiResponse<{ file: OrgFile }>): UploadResult {
  const fileId = answer.data?.file?.id
  return fileId ? { success: true, fileId } : refusedUpload(answer)
}

export function refusedUpload(answer: ApiResponse): UploadResult & { success: false } {
  if (answer.status === 401) return signedOut
  return {
    success: false,
    error: uploadErrorText(answer.error),
    retryable: mayWorkLater(answer.status),
    status: answer.status,
    refusalCode: answer.refusal?.code ?? null,
  }
}

/** No connection and a server in trouble both pass; a refusal stays one. */
export function mayWorkLater(status: number): boolean {
  return status === 0 || status >= 500
}

const unknownFailure = 'Something went wrong'

export function uploadErrorText(failure: unknown): string {
  if (typeof failure === 'string' && failure) return messageInJson(failure) ?? failure
  if (typeof failure !== 'object' || failure === null) return unknownFailure
  const { message, error } = failure as { message?: unknown; error?: unknown }
  return (
    ([message, error].find(text => typeof text === 'string' && text !== '') as string | undefined) ??
    unknownFailure
  )
}

function messageInJson(text: string): string | null {
  try {
    const parsed: unknown = JSON.parse(text)
    const message = (parsed as { message?: unknown } | null)?.message
    return typeof message === 'string' && message ? message : null
  } catch {
    return null
  }
}
