/*
 * Runs a real HTTP server on the loopback address until the running test finishes. A request is
 * recorded once its body has arrived in full, and only then is the callback asked, so a test can
 * see a request that is still waiting for its answer.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

export interface SeenRequest {
  method: string
  /** With its query. */
  path: string
  headers: IncomingHttpHeaders
  body: string
}

export interface TestAnswer {
  status?: number
  headers?: Record<string, string>
  /** Records are sent as JSON. */
  body?: unknown
  /** The connection ends before the answer. */
  isLost?: true
}

/** A cloud API whose answers the test decides. It keeps what it was asked. */
export async function startApiServer(answer: (request: SeenRequest) => TestAnswer | Promise<TestAnswer>) {
  const requests: SeenRequest[] = []
  const server = createServer((incoming, outgoing) => {
    const pieces: Buffer[] = []
    incoming.on('data', (piece: Buffer) => pieces.push(piece))
    incoming.on('end', async () => {
      const { method = '', url: path = '', headers } = incoming
      const request = { method, path, headers, body: Buffer.concat(pieces).toString() }
      requests.push(request)
      const { status = 200, headers: answered, body = '', isLost } = await answer(request)
      // No header has been written yet, so the client's call fails instead of getting a status.
      if (isLost) return outgoing.destroy()
      outgoing.writeHead(status, answered)
      outgoing.end(typeof body === 'string' ? body : JSON.stringify(body))
    })
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    // Open connections would otherwise hold up the close.
    server.closeAllConnections()
    server.close()
  })
  return { apiBase: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests }
}
