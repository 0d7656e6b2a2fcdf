import { createServer } from 'node:net'

export const apiPath = '/api/v1'
export const apiBaseAt = (port: number) => `http://localhost:${port}${apiPath}`

/** A port that no other program can take. Until it is released, whoever calls there is turned away. */
export interface HeldPort {
  port: number
  release(): void
}

/** The wanted port when nobody listens on it, else any free one. Both loopback addresses must be free, since
 * `localhost` may mean either and must never lead to another program. */
export async function holdPort(wanted: number): Promise<HeldPort> {
  for (let next = wanted; ; next = 0) {
    const first = await listenAt(next, '127.0.0.1')
    const second = first && (await listenAt(first.port, '::1'))
    if (second) {
      const release = () => [first, second].forEach(held => held.release())
      return { port: second.port, release }
    }
    first?.release()
  }
}

/** Null when the port is taken. Where the machine lacks this kind of address, there is nothing to hold. */
function listenAt(port: number, host: string): Promise<HeldPort | null> {
  return new Promise(resolve => {
    const server = createServer(caller => caller.destroy())
    server.once('error', (error: NodeJS.ErrnoException) =>
      resolve(error.code === 'EADDRINUSE' ? null : { port, release() {} }),
    )
    server.listen(port, host, () => {
      const address = server.address()
      const taken = typeof address === 'object' && address ? address.port : port
      resolve({ port: taken, release: () => void server.close() })
    })
  })
}
