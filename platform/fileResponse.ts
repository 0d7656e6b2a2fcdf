import { open } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'

interface FileAnswer {
  path: string
  mimeType: string
  headers: Record<string, string>
  request: IncomingMessage
  response: ServerResponse
}

/** Streams a file, or the range of it that was asked for. False, with nothing sent, when there is no such file. */
export async function sendFile({ path, mimeType, headers, request, response }: FileAnswer): Promise<boolean> {
  const file = await open(path).catch(() => null)
  if (!file) return false
  try {
    const stats = await file.stat()
    if (!stats.isFile()) return false
    const { size } = stats

    const range = rangeOf(request.headers.range, size)
    if (range === 'outside') {
      response.writeHead(416, { ...headers, 'content-range': `bytes */${size}` }).end('Range not satisfiable')
      return true
    }
    const { first, last } = range ?? { first: 0, last: size - 1 }
    response.writeHead(range ? 206 : 200, {
      ...headers,
      'content-type': mimeType,
      'content-length': last - first + 1,
      'accept-ranges': 'bytes',
      'last-modified': stats.mtime.toUTCString(),
      ...(range && { 'content-range': `bytes ${first}-${last}/${size}` }),
    })
    if (request.method === 'HEAD' || last < first) response.end()
    else {
      const content = file.createReadStream({
        start: first,
        end: last,
        highWaterMark: 1 << 20,
        autoClose: false,
      })
      // A player that seeks hangs up in the middle; that is no failure.
      await pipeline(content, response).catch(() => response.destroy())
    }
    return true
  } finally {
    await file.close()
  }
}

/** Null means the whole file. */
export function rangeOf(
  header: string | undefined,
  size: number,
): { first: number; last: number } | 'outside' | null {
  const [, from, to] = /bytes=(\d*)-(\d*)/.exec(header ?? '') ?? []
  if (from === undefined || to === undefined) return null
  const lastBytes = from === '' && to !== '' // "-500" asks for the last 500
  const first = lastBytes ? Math.max(0, size - Number(to)) : Number(from)
  const last = lastBytes || to === '' ? size - 1 : Math.min(Number(to), size - 1)
  return first >= size || first > last ? 'outside' : { first, last }
}
