import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Server, Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import type { LocalOwner, OwnerSignIn } from '../bridge/localOwner'
import { deferred } from '../platform/deferred'
import { listenOnLoopback } from './loopbackPort'

export interface LocalCloud {
  /** The API's base address, ours for as long as we run. Until the cloud answers, whoever calls there waits. */
  apiBase: string
  /** Gives that address once the cloud answers; fails when it could not start. */
  ready: Promise<string>
  /** Both wait while the cloud is being started again. */
  owner(): Promise<LocalOwner | null>
  signInOwner(): Promise<OwnerSignIn | null>
  stop(): Promise<void>
}

const preferredPort = 3333
const restartAfterMs = 500
const longestRestartMs = 60_000
const steadyRunMs = 30_000
const answerWithinMs = 20_000
/** It ends by itself sooner, unless it hangs. */
const longestEndMs = 5000

/**
 * Starts the cloud of this machine as a process of its own. It ends when its input closes, so it never outlives us,
 * however we end, and one that dies is started again. Its port stays with us, or another user of this computer could
 * take it meanwhile and would be told the session of whoever works here.
 */
export async function startLocalCloud(
  program: string,
  dataDir: string,
  localFile: (grantId: string) => string | null = () => null,
): Promise<LocalCloud> {
  const wantedPort = Number(process.env.TOVU_CLOUD_PORT ?? preferredPort)
  const { port, listeners } = await listenOnLoopback(wantedPort)
  const env = { ...process.env, TOVU_CLOUD_DATA: join(dataDir, 'cloud'), TOVU_CLOUD_PORT: String(port) }
  let running = start()
  for (const listener of listeners) listener.on('connection', handOver)
  const { ready } = running
  const stopping = new AbortController()
  const kept = ready.then(keepRunning, () => {})
  return {
    apiBase: `http://localhost:${port}/api/v1`,
    ready,
    owner: () => ask<LocalOwner>('owner'),
    signInOwner: () => ask<OwnerSignIn>('signInOwner'),
    async stop() {
      stopping.abort()
      const { child } = running
      child.stdin.end()
      const force = setTimeout(() => child.kill('SIGKILL'), longestEndMs)
      await kept
      clearTimeout(force)
      for (const listener of listeners) listener.close()
    },
  }

  /** The cloud listens too: when we crash, the port must not be free before the browser has ended. */
  function start() {
    const cloud = run(program, env, localFile)
    for (const listener of listeners) cloud.ask('serve', listener).catch(() => {})
    return cloud
  }

  /** What reaches us in its place is handed over whole, so that nothing passes through us. */
  async function handOver(connection: Socket): Promise<void> {
    connection.on('error', () => {}).setTimeout(answerWithinMs, () => connection.destroy())
    await ask('serve', connection)
    connection.destroy() // only our hold on it, once the cloud has its own
  }

  async function ask<Answer>(question: string, connection?: Socket): Promise<Answer | null> {
    const until = Date.now() + answerWithinMs
    for (; Date.now() < until && !stopping.signal.aborted; await sleep(100)) {
      const answer = await running.ask(question, connection).catch(() => undefined)
      if (answer !== undefined) return answer as Answer | null
    }
    return null
  }

  async function keepRunning(): Promise<void> {
    let waitMs = restartAfterMs
    for (;;) {
      const startedAtMs = Date.now()
      await running.ended
      if (stopping.signal.aborted) return
      waitMs =
        Date.now() - startedAtMs > steadyRunMs ? restartAfterMs : Math.min(2 * waitMs, longestRestartMs)
      console.error('The local cloud ended by itself and is started again.')
      await sleep(waitMs, undefined, { signal: stopping.signal }).catch(() => {})
      if (stopping.signal.aborted) return
      running = start()
    }
  }
}

interface Message {
  id: string
  question?: string
  about?: string
  answer?: unknown
}

function run(program: string, env: NodeJS.ProcessEnv, localFile: (grantId: string) => string | null) {
  // The fourth channel carries what must not pass the network: the owner's sign-in.
  const stdio = ['pipe', 'pipe', 'inherit', 'ipc'] as const
  const child = spawn(process.execPath, [program], { stdio: [...stdio], env }) as ChildProcessByStdio<
    Writable,
    Readable,
    null
  >
  child.stdin.on('error', () => {}) // it died before we closed its input
  const awaited = new Map<string, (answer?: unknown) => void>()
  child.on('message', ({ id, question, about, answer }: Message) => {
    // It listens to footage that lies only on this device.
    if (question === 'localFile') child.send({ id, answer: localFile(about ?? '') }, () => {})
    else awaited.get(id)?.(answer)
  })
  const ended = new Promise<void>(done => {
    child.once('exit', () => done())
    child.once('error', () => done())
  })
  void ended.then(() => awaited.forEach(settle => settle()))
  const ready = deferred<string>()
  ready.promise.catch(() => {}) // nobody may be waiting
  child.once('error', ready.reject)
  child.once('exit', code => ready.reject(new Error(`The local cloud did not start (exit code ${code}).`)))
  createInterface(child.stdout).on('line', line => {
    const [, apiBase] = /^cloud ready (\S+)$/.exec(line) ?? []
    if (apiBase) ready.resolve(apiBase)
    else console.log(line)
  })
  /** Answers nothing when the process ends first. */
  async function ask(question: string, handle?: Socket | Server): Promise<unknown> {
    await ready.promise
    if (child.exitCode !== null || child.signalCode !== null) return undefined // what is sent now may stay in a queue
    const id = crypto.randomUUID()
    return new Promise<unknown>(resolve => {
      awaited.set(id, resolve)
      child.send({ id, question }, handle, { keepOpen: true }, error => error && resolve(undefined))
    }).finally(() => awaited.delete(id))
  }
  return { child, ready: ready.promise, ended, ask }
}
