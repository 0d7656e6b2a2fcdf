import { once } from 'node:events'
import { createServer, type AddressInfo, type Server } from 'node:net'

interface LoopbackPort {
  port: number
  /** One for each address. Nothing has been read from their connections. */
  listeners: Server[]
}

/**
 * Takes the wanted port when it is free, else any other. Both loopback addresses must be free, since `localhost` may
 * mean either and must never lead to another program.
 */
export async function listenOnLoopback(wanted: number): Promise<LoopbackPort> {
  for (const next of [wanted, ...Array<number>(20).fill(0)]) {
    const listeners: Server[] = []
    let port = next
    try {
      for (const host of ['127.0.0.1', '::1']) {
        const listener = await listenAt(port, host)
        if (!listener) continue
        listeners.push(listener)
        port = (listener.address() as AddressInfo).port
      }
      return { port, listeners }
    } catch {
      for (const listener of listeners) listener.close()
    }
  }
  throw new Error('This computer has no free port for the local cloud.')
}

const lacksAddress = ['EADDRNOTAVAIL', 'EAFNOSUPPORT']

/** Null where the machine lacks this kind of address; fails when the port is taken. */
async function listenAt(port: number, host: string): Promise<Server | null> {
  const listener = createServer({ pauseOnConnect: true }).listen(port, host)
  try {
    await once(listener, 'listening')
    return listener
  } catch (error) {
    if (lacksAddress.includes((error as NodeJS.ErrnoException).code ?? '')) return null
    throw error
  }
}
