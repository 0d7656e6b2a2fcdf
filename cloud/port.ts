import { createServer } from 'node:net'

/** The wanted port when nobody listens on it, else any free one. Both loopback addresses must be free, since
 * `localhost` may mean either and must never lead to another program. */
export async function freePort(wanted: number): Promise<number> {
  if (wanted !== 0 && (await isFree(wanted))) return wanted
  for (;;) {
    const port = await tryPort(0, '127.0.0.1')
    if (port && (await isFree(port))) return port
  }
}

async function isFree(port: number): Promise<boolean> {
  return (await tryPort(port, '127.0.0.1')) !== null && (await tryPort(port, '::1')) !== null
}

/** The port that could be had, the wanted one where the machine lacks this kind of address, null when taken. */
function tryPort(port: number, host: string): Promise<number | null> {
  return new Promise(resolve => {
    const server = createServer()
    server.once('error', (error: NodeJS.ErrnoException) => resolve(error.code === 'EADDRINUSE' ? null : port))
    server.listen(port, host, () => {
      const address = server.address()
      server.close(() => resolve(typeof address === 'object' && address ? address.port : port))
    })
  })
}
