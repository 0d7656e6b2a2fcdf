import { spawn } from 'node:child_process'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

export interface LocalCloud {
  /** The API's base address. */
  apiBase: string
  /** On the very first start: the session of this machine's owner, as the page keeps one. */
  firstSession: string | null
  stop(): Promise<void>
}

/**
 * Starts the cloud of this machine as a process of its own. It ends when its input closes, so it never
 * outlives us, however we end.
 */
export async function startLocalCloud(program: string, dataDir: string): Promise<LocalCloud> {
  const sessionFile = join(dataDir, 'first-session.json')
  const child = spawn(process.execPath, [program], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: {
      ...process.env,
      TOVU_CLOUD_DATA: join(dataDir, 'cloud'),
      TOVU_CLOUD_OWNER_SESSION: sessionFile,
    },
  })
  const ended = new Promise<void>(done => child.once('exit', () => done()))
  const apiBase = await new Promise<string>((ready, fail) => {
    child.once('error', fail)
    child.once('exit', code => fail(new Error(`The local cloud did not start (exit code ${code}).`)))
    createInterface(child.stdout).on('line', line => {
      const address = /^cloud ready (\S+)$/.exec(line)?.[1]
      if (address) ready(address)
      else console.log(line)
    })
  })
  const firstSession = await readFile(sessionFile, 'utf8').catch(() => null)
  await rm(sessionFile, { force: true })
  return {
    apiBase,
    firstSession,
    stop() {
      child.stdin.end()
      return ended
    },
  }
}
