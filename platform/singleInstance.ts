import { createHash } from 'node:crypto'
import { mkdir, rm, rmdir, stat } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'

/** How a later launch was started; relative paths in `argv` count from its `cwd`. */
export interface Launch {
  argv: string[]
  cwd: string
}

/** Longest name that a socket can have on every system. */
const longestSocketPath = 100
const answerLimitMs = 3000
/** Taking over takes milliseconds; a lock this old was left behind by a crash. */
const staleLockMs = 10_000

/**
 * Makes this process the only one on a data folder. Null when another one runs: it has then been handed how
 * this one was launched, and this one should end.
 */
export async function becomeOnlyInstance(
  dataFolder: string,
  onSecondLaunch: (launch: Launch) => void,
  launch: Launch = { argv: process.argv, cwd: process.cwd() },
): Promise<{ release(): Promise<void> } | null> {
  const address = addressFor(resolve(dataFolder))
  await mkdir(dataFolder, { recursive: true, mode: 0o700 })
  return underLock(join(dataFolder, 'starting'), async () => {
    if (await handOver(address, launch)) return null
    if (process.platform !== 'win32') await rm(address, { force: true }) // left behind by a crash
    const server = await listen(address, onSecondLaunch)
    return { release: () => new Promise(done => server.close(() => done())) }
  })
}

function addressFor(folder: string): string {
  const name = `tovu-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const path = join(folder, 'instance.sock')
  return path.length <= longestSocketPath ? path : join(tmpdir(), `${name}.sock`)
}

/** Two launches at the same moment would each find nobody there. */
async function underLock<Result>(lock: string, work: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      await mkdir(lock)
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      const since = await stat(lock).then(
        ({ mtimeMs }) => Date.now() - mtimeMs,
        () => 0,
      )
      if (since > staleLockMs) await rmdir(lock).catch(() => {})
      else await wait(20)
    }
  }
  try {
    return await work()
  } finally {
    await rmdir(lock).catch(() => {})
  }
}

/** False when nobody listens. An instance that is too busy to answer counts as running. */
function handOver(address: string, launch: Launch): Promise<boolean> {
  return new Promise(done => {
    const socket = connect(address)
    socket.setTimeout(answerLimitMs, () => {
      socket.destroy()
      done(true)
    })
    socket.on('connect', () => socket.end(JSON.stringify(launch)))
    socket.on('error', (error: NodeJS.ErrnoException) => {
      done(error.code !== 'ENOENT' && error.code !== 'ECONNREFUSED')
    })
    socket.on('close', () => done(true))
    socket.resume()
  })
}

function listen(address: string, onSecondLaunch: (launch: Launch) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, socket => {
    socket.on('error', () => {})
    void text(socket)
      .then(message => {
        const { argv, cwd } = JSON.parse(message) as Partial<Launch>
        if (Array.isArray(argv) && typeof cwd === 'string') onSecondLaunch({ argv: argv.map(String), cwd })
      })
      .catch(() => {}) // not one of ours
      .finally(() => socket.end())
  })
  return new Promise((done, fail) => {
    server.once('error', fail).listen(address, () => done(server))
  })
}
