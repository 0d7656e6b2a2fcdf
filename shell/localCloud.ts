import { spawn } from 'node:child_process'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'

export interface LocalCloud {
  /** The API's base address. */
  apiBase: string
  /** On the very first start: the session of this machine's owner, as the page keeps one. */
  firstSession: string | null
  stop(): Promise<void>
}

const restartAfterMs = 500
const longestRestartMs = 60_000
const steadyRunMs = 30_000

/**
 * Starts the cloud of this machine as a process of its own. It ends when its input closes, so it never
 * outlives us, however we end. One that dies is started again at the same address, which the windows keep using.
 */
export async function startLocalCloud(program: string, dataDir: string): Promise<LocalCloud> {
  const sessionFile = join(dataDir, 'first-session.json')
  const env = {
    ...process.env,
    TOVU_CLOUD_DATA: join(dataDir, 'cloud'),
    TOVU_CLOUD_OWNER_SESSION: sessionFile,
  }
  let running = run(program, env)
  const apiBase = await running.ready
  const firstSession = await readFile(sessionFile, 'utf8').catch(() => null)
  await rm(sessionFile, { force: true })

  const again = { ...env, TOVU_CLOUD_PORT: new URL(apiBase).port }
  const stopping = new AbortController()
  const kept = keepRunning()
  return {
    apiBase,
    firstSession,
    stop() {
      stopping.abort()
      running.child.stdin.end()
      return kept
    },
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
      running = run(program, again)
      running.ready.catch(() => {}) // its end tells as much
    }
  }
}

function run(program: string, env: NodeJS.ProcessEnv) {
  const child = spawn(process.execPath, [program], { stdio: ['pipe', 'pipe', 'inherit'], env })
  child.stdin.on('error', () => {}) // it died before we closed its input
  const ended = new Promise<void>(done => {
    child.once('exit', () => done())
    child.once('error', () => done())
  })
  const ready = new Promise<string>((resolve, fail) => {
    child.once('error', fail)
    child.once('exit', code => fail(new Error(`The local cloud did not start (exit code ${code}).`)))
    createInterface(child.stdout).on('line', line => {
      const address = /^cloud ready (\S+)$/.exec(line)?.[1]
      if (address) resolve(address)
      else console.log(line)
    })
  })
  return { child, ready, ended }
}
