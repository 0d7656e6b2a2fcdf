import { createHash } from 'node:crypto'
import { openSync } from 'node:fs'
import { mkdir, readFile, rm, rmdir, stat, writeFile } from 'node:fs/promises'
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

/** Longest name that a socket can have on every system. A longer one is cut off without a word. */
const longestSocketBytes = 100
/** Bringing a window forward takes a moment; only an instance that hangs is silent for so long. */
const answerLimitMs = 10_000
/** What an instance gets that closes its windows and still writes: longer than that takes on a busy computer. */
const endLimitMs = 60_000
/** Listening takes milliseconds; a lock this old was left behind by a crash. */
const staleLockMs = 10_000

/**
 * Makes this process the only one on a data folder. Null when another one runs: it has then been handed how
 * this one was launched, and this one should end. `takeLaunch` tells whether there is a window to take it; an
 * instance without one is waited for, and ended when it hangs.
 */
export async function becomeOnlyInstance(
  dataFolder: string,
  takeLaunch: (launch: Launch) => Promise<boolean>,
  launch: Launch = { argv: process.argv, cwd: process.cwd() },
  limits = { answerMs: answerLimitMs, endMs: endLimitMs },
): Promise<{ release(): Promise<void> } | null> {
  await mkdir(dataFolder, { recursive: true, mode: 0o700 })
  const address = addressFor(resolve(dataFolder))
  const processFile = join(dataFolder, 'instance.pid')
  let isEnding = false
  for (const since = Date.now(); ; await wait(100)) {
    const answer = await handOver(address, launch, limits.answerMs)
    isEnding ||= answer === 'ending'
    // Earlier versions take a launch without a word; one that is ending just broke off.
    if (answer === 'taken' || (answer === 'wordless' && !isEnding)) return null
    const server =
      answer === 'nobody' &&
      (await underLock(join(dataFolder, 'starting'), async () => {
        if (await isThere(address)) return null // it was a little faster
        if (process.platform !== 'win32') await rm(address, { force: true }) // left behind by a crash
        const listening = await listen(address, takeLaunch)
        await writeFile(processFile, String(process.pid))
        return listening
      }))
    if (server) return { release: () => new Promise(done => server.close(() => done())) }
    const hangs = answer === 'silent' || (answer !== 'nobody' && Date.now() - since > limits.endMs)
    if (hangs && !(await endProcess(processFile))) return null
  }
}

/** Whoever listens at the address wrote its number there. False when there is none to end. */
async function endProcess(processFile: string): Promise<boolean> {
  const id = Number(await readFile(processFile, 'utf8').catch(() => ''))
  if (!(id > 0) || id === process.pid) return false
  try {
    process.kill(id, 'SIGKILL')
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH' // it has just ended
  }
  await wait(1000) // its browser ends with it, and leaves the profile
  return true
}

function addressFor(folder: string): string {
  const name = `tovu-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= longestSocketBytes) return path
  // A short name for the same place. Elsewhere others could listen before us, but on macOS these are a person's own too.
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`
  return join(tmpdir(), `${name}.sock`)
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

type Answer = 'taken' | 'ending' | 'wordless' | 'silent' | 'nobody'

function handOver(address: string, launch: Launch, limitMs: number): Promise<Answer> {
  return new Promise(done => {
    const socket = connect(address)
    const timer = setTimeout(() => {
      socket.destroy()
      done('silent')
    }, limitMs)
    let answer = ''
    socket.on('connect', () => socket.end(JSON.stringify(launch)))
    socket.on('data', data => (answer += String(data)))
    socket.on('error', error => done(isNobody(error) ? 'nobody' : 'wordless'))
    socket.on('close', () => {
      clearTimeout(timer)
      done(answer === 'taken' || answer === 'ending' ? answer : 'wordless')
    })
  })
}

function isThere(address: string): Promise<boolean> {
  return new Promise(done => {
    const socket = connect(address)
    socket.on('connect', () => {
      socket.destroy()
      done(true)
    })
    socket.on('error', error => done(!isNobody(error)))
  })
}

const isNobody = ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' || code === 'ECONNREFUSED'

function listen(address: string, takeLaunch: (launch: Launch) => Promise<boolean>): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, socket => {
    socket.on('error', () => {})
    void text(socket.iterator({ destroyOnReturn: false })) // it is answered
      .then(async message => {
        const { argv, cwd } = JSON.parse(message) as Partial<Launch>
        if (!Array.isArray(argv) || typeof cwd !== 'string') return
        const isTaken = await takeLaunch({ argv: argv.map(String), cwd })
        socket.write(isTaken ? 'taken' : 'ending')
      })
      .catch(() => {}) // not one of ours
      .finally(() => socket.end())
  })
  return new Promise((done, fail) => {
    server.once('error', fail).listen(address, () => done(server))
  })
}
