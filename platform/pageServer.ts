import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, normalize, sep } from 'node:path'
import { sendFile } from './fileResponse'
import { answerForeign } from './foreignHost'
import { answerMedia } from './mediaHost'
import { appHost, appOrigin, foreignHost, mediaHost } from './names'
import type { RuntimeOptions } from './types'

/** A request of the injected script: `/~host/<path>`. */
export interface HostRequest {
  method: string
  path: string
  key: string
  request: IncomingMessage
  response: ServerResponse
}

export interface PageServerOptions extends Pick<
  RuntimeOptions,
  'pageFolder' | 'pagePolicy' | 'media' | 'foreign'
> {
  exchange(request: HostRequest): Promise<void>
  /** A page is held back until this settles, so that it never runs before its host script. */
  pageMayLoad(): Promise<void>
}

export interface PageServer {
  port: number
  /** What listens there, as a file descriptor; null on Windows, which has none. */
  listener: number | null
  close(): void
}

const mimeTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
}

/**
 * One loopback server for every name. The names exist only inside our browsers; a request that came by
 * another one, such as a web page's guess at the port, is refused.
 */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const path = pathOf(request)
    const { host } = request.headers
    if (path === null) return void response.writeHead(400).end('Bad request')
    if (host === appHost) return answerApp(options, path, request, response)
    if (host === mediaHost) return answerMedia(options.media, path, request, response)
    if (host === foreignHost) return answerForeign(options.foreign, path, request, response)
    response.writeHead(403).end('Forbidden')
  }
  const server = createServer((request, response) => {
    answer(request, response).catch(error => {
      console.error(`${request.url}:`, error)
      if (response.headersSent) response.destroy()
      else response.writeHead(500).end('Failed')
    })
  })
  server.requestTimeout = 0 // a recording of an hour may be on its way to a slow disk
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve)
  })
  const fd = (server as { _handle?: { fd: number } })._handle?.fd ?? -1
  return {
    port: (server.address() as AddressInfo).port,
    listener: fd > 0 ? fd : null,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

function pathOf({ url = '/' }: IncomingMessage): string | null {
  try {
    const path = decodeURIComponent(url.replace(/[?#].*/, '')).replace(/^\//, '')
    return path.includes('\0') ? null : path
  } catch {
    return null
  }
}

async function answerApp(
  options: PageServerOptions,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { method = 'GET' } = request
  if (path.startsWith('~host/')) {
    const { origin = appOrigin, 'x-window-key': key } = request.headers
    if (origin !== appOrigin || typeof key !== 'string') return void response.writeHead(403).end('Forbidden')
    return options.exchange({ method, path: path.slice('~host/'.length), key, request, response })
  }
  if (method !== 'GET' && method !== 'HEAD') return void response.writeHead(405).end()

  const file = join(options.pageFolder, normalize(path || 'index.html'))
  if (!file.startsWith(normalize(options.pageFolder + sep)) || path.includes('\\')) {
    return void response.writeHead(404).end('Not found')
  }
  const type = extname(file).toLowerCase()
  const headers: Record<string, string> = {
    'x-content-type-options': 'nosniff',
    // Built files carry a hash in their names.
    'cache-control': path.startsWith('assets/') ? 'max-age=31536000, immutable' : 'no-store',
  }
  if (type === '.html') {
    await options.pageMayLoad()
    if (options.pagePolicy) headers['content-security-policy'] = options.pagePolicy()
  }
  const found = await sendFile({
    path: file,
    mimeType: mimeTypes[type] ?? 'application/octet-stream',
    headers,
    request,
    response,
  })
  if (!found) response.writeHead(404).end('Not found')
}
