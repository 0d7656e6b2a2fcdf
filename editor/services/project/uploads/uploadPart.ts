/** PUTs the bytes to a signed storage address and answers the part's ETag as the storage wrote it. */
export function uploadPart(url: string, bytes: Blob, onBytes: (sent: number) => void): Promise<string> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest() // fetch reports no upload progress
    request.open('PUT', url)
    request.upload.onprogress = event => {
      if (event.lengthComputable) onBytes(event.loaded)
    }
    request.onerror = () => reject(new Error('Network error during part upload'))
    request.onload = () => {
      if (request.status < 200 || request.status > 299) {
        reject(new Error(`Part upload failed with HTTP ${request.status}`))
        return
      }
      const etag = request.getResponseHeader('ETag')
      if (!etag) {
        reject(new Error('S3 did not expose an ETag (bucket CORS must expose it)'))
        return
      }
      onBytes(bytes.size)
      resolve(etag)
    }
    request.send(bytes)
  })
}
