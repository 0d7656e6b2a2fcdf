import { once } from 'node:events'
import type { Server } from 'node:http'
import type { Socket } from 'node:net'

/**
 * Node waits at a server's end only for connections that it accepted there itself, while browsers open some in advance
 * on which nothing is ever asked. The answered function ends those and waits for all others.
 */
export function watchConnections(server: Server): () => Promise<void> {
  const open = new Set<Socket>()
  server.on('connection', socket => {
    open.add(socket)
    socket.once('close', () => open.delete(socket))
  })
  return async () => {
    const ends = [...open].map(socket => once(socket, 'close'))
    for (const socket of open) if (socket.bytesRead === 0) socket.destroy()
    await Promise.allSettled(ends)
  }
}
