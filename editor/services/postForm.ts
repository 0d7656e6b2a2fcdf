import { parseBody, type ApiResponse } from './apiResponse'

/** A request on its way that can still be called off. */
export interface UploadTask<T> {
  promise: Promise<ApiResponse<T>>
  abort: () => void
}

/** How the answer to an upload reads; `transport` is the text for one that never arrived. */
interface Reading<T> {
  answered: (status: number, body: unknown) => ApiResponse<T>
  transport: string
}

/** Posts a form and reports its progress in whole percents, which `fetch` can't. Never rejects. */
export function postForm<T>(
  url: string,
  headers: Record<string, string>,
  form: FormData,
  onProgress: (percent: number) => void,
  { answered, transport }: Reading<T>,
): UploadTask<T> {
  const request = new XMLHttpRequest()
  const promise = new Promise<ApiResponse<T>>(resolve => {
    const lost = (error: string) => resolve({ data: null, status: 0, error })
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable && total > 0) onProgress(Math.round((loaded / total) * 100))
    }
    request.onload = () => resolve(answered(request.status, parseBody(request.responseText)))
    request.onerror = () => lost(transport)
    request.onabort = () => lost('Upload cancelled')
    request.open('POST', url)
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    request.send(form)
  })
  return { promise, abort: () => request.abort() }
}
