import type { IncomingMessage, ServerResponse } from 'node:http'
import { sendFile } from './fileResponse'
import type { RuntimeOptions } from './types'

/** Every page may read it; what protects a file is that nobody can guess its id. */
const openToPages = {
  'access-control-allow-origin': '*',
  'access-control-allow-headers': 'range',
  'access-control-expose-headers': 'content-length, content-range, accept-ranges',
  'x-content-type-options': 'nosniff',
  // The file is on this disk already; the browser need not keep a copy.
  'cache-control': 'no-store',
}

/** `http://media.localhost/<id>`: the bytes of a file that the page knows only by its id. */
export async function answerMedia(
  find: RuntimeOptions['media'],
  id: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const refuse = (status: number, text: string) => void response.writeHead(status, openToPages).end(text)
  if (request.method === 'OPTIONS') return refuse(204, '')
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405, 'Method not allowed')

  const file = (/^[\w-]+$/.test(id) && (await find?.(id))) || 'unknown'
  if (file === 'unknown') return refuse(404, 'Not found')
  const sent = file !== 'gone' && (await sendFile({ ...file, headers: openToPages, request, response }))
  if (!sent) refuse(410, 'Gone')
}
