/** As much of `XMLHttpRequest` as uploads use, for tests in Node. Everything goes through the current `fetch`. */
export class FetchRequest {
  status = 0
  responseText = ''
  upload: { onprogress?: (event: { lengthComputable: boolean; loaded: number; total: number }) => void } = {}
  onload?: () => void
  onerror?: () => void
  private method = 'GET'
  private url = ''
  private readonly headers: Record<string, string> = {}
  /**
   * Empty until an answer arrives, so that asking for a header early gives null.
   */
  private answered = new Headers()

  open(method: string, url: string): void {
    Object.assign(this, { method, url })
  }

  setRequestHeader(name: string, value: string): void {
    this.headers[name] = value
  }

  getResponseHeader(name: string): string | null {
    return this.answered.get(name)
  }

  send(body: Blob | FormData): void {
    fetch(this.url, { method: this.method, headers: this.headers, body })
      .then(async answer => {
        this.status = answer.status
        this.answered = answer.headers
        // The whole body is read before any callback runs, so onload finds status, headers and
        // text in place.
        this.responseText = await answer.text()
        if (body instanceof Blob) {
          // Progress comes once, at full size, after the answer. A form reports none.
          this.upload.onprogress?.({ lengthComputable: true, loaded: body.size, total: body.size })
        }
        // Statuses such as 503 arrive here too, since fetch rejects only when no answer comes.
        this.onload?.()
      })
      .catch(() => this.onerror?.())
  }
}
