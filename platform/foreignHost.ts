/*
 * Serves pages and files of others by asking `find` what lies at a path. The kind of answer
 * decides the reply: a redirect, a text under a sandbox policy, or a file streamed by `sendFile`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { sendFile } from './fileResponse'
import type { RuntimeOptions } from './types'

/** Scripts may run, but in an origin that nothing else shares. */
const sandbox = 'sandbox allow-scripts'

/** `http://animate.localhost/<path>`: pages written by others, with their fonts and media. */
export async function answerForeign(
  find: RuntimeOptions['foreign'],
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const headers = {
    'access-control-allow-origin': '*',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  }
  // Other methods, HEAD included, are not looked up and end in the 404 below.
  const answer = request.method === 'GET' ? await find?.(path) : null
  if (answer && 'redirect' in answer) {
    return void response.writeHead(302, { ...headers, location: answer.redirect }).end()
  }
  if (answer && 'text' in answer) {
    const policy = answer.policy ? `${answer.policy}; ${sandbox}` : sandbox
    const all = { ...headers, 'content-type': answer.mimeType, 'content-security-policy': policy }
    return void response.writeHead(200, all).end(answer.text)
  }
  // `sendFile` gives false before it has written anything, so the 404 can still set its own status
  // and headers.
  const sent = answer && (await sendFile({ ...answer, headers, request, response }))
  if (!sent) response.writeHead(404, headers).end('Not found')
}
