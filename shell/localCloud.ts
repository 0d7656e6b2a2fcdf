import { spawn, type ChildProcessByStdio } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import type { LocalOwner, OwnerSignIn } from '../bridge/localOwner'
import { deferred } from '../platform/deferred'

export interface LocalCloud {
  /** The API's base address, known before anyone answers there. */
  apiBase: string
  /** Gives that address once the cloud answers; fails when it could not start. */
  ready: Promise<string>
  /** Both wait while the cloud is being started again. */
  owner(): Promise<LocalOwner | null>
  signInOwner(): Promise<OwnerSignIn | null>
  stop(): Promise<void>
}

const restartAfterMs = 500
const longestRestartMs = 60_000
const steadyRunMs = 30_000
const answerWithinMs = 20_000
/** It ends by itself sooner, unless it hangs. */
const longestEndMs = 5000

/**
 * Starts the cloud of this machine as a process of its own. It ends when its input closes, so it never
 * outlives us, however we end. One that dies is started again at the same address, which the windows keep using.
 */
export async function startLocalCloud(
  program: string,
  dataDir: string,
  localFile: (grantId: string) => string | null = () => null,
): Promise<LocalCloud> {
  const env = { ...process.env, TOVU_CLOUD_DATA: join(dataDir, 'cloud') }
  let running = run(program, env, localFile)
  const { ready } = running
  const apiBase = await running.address

  const again = { ...env, TOVU_CLOUD_PORT: new URL(apiBase).port }
  const stopping = new AbortController()
  const kept = ready.then(keepRunning, () => {})
  return {
    apiBase,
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
    },
  }

  async function ask<Answer>(question: string): Promise<Answer | null> {
    for (const until = Date.now() + answerWithinMs; Date.now() < until; await sleep(100)) {
      const answer = await running.ask(question).catch(() => undefined)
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
      running = run(program, again, localFile)
    }
  }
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
  // It listens to footage that lies only on this device.
  child.on('message', ({ id, question, about }: { id: string; question?: string; about?: string }) => {
    if (question === 'localFile') child.send({ id, answer: localFile(about ?? '') }, () => {})
  })
  const ended = new Promise<void>(done => {
    child.once('exit', () => done())
    child.once('error', () => done())
  })
  const address = deferred<string>()
  const ready = deferred<string>()
  const fail = (error: Error) => [address, ready].forEach(({ reject }) => reject(error))
  child.once('error', fail)
  child.once('exit', code => fail(new Error(`The local cloud did not start (exit code ${code}).`)))
  for (const { promise } of [address, ready]) promise.catch(() => {}) // nobody may be waiting
  createInterface(child.stdout).on('line', line => {
    const [, word, apiBase] = /^cloud (at|ready) (\S+)$/.exec(line) ?? []
    if (!apiBase) return console.log(line)
    address.resolve(apiBase)
    if (word === 'ready') ready.resolve(apiBase)
  })
  /** Answers nothing when the process ends first. */
  async function ask(question: string): Promise<unknown> {
    await ready.promise
    const id = crypto.randomUUID()
    return new Promise(resolve => {
      child.on('message', function hear(message: { id: string; answer: unknown }) {
        if (message.id !== id) return
        child.off('message', hear)
        resolve(message.answer)
      })
      void ended.then(() => resolve(undefined))
      child.send({ id, question }, error => error && resolve(undefined))
    })
  }
  return { child, address: address.promise, ready: ready.promise, ended, ask }
}
