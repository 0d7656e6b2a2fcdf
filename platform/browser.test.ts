/*
 * Starts the runtime with a bash script in place of the browser, and checks how a failed start is
 * reported and how a snap is handled. Every test gets its own temporary folder; useBrowser writes
 * the script there and points TOVU_BROWSER at it, and afterEach undoes both.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findBrowser } from './findBrowser'
import { startRuntime } from './runtime'
import { snapFolder } from './snap'
import { pageFolder } from './testing/startTestRuntime'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'browser-'))))
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
})

/** Has the application start this script as its browser. */
function useBrowser(path: string, script: string): string {
  const program = join(folder, path)
  mkdirSync(dirname(program), { recursive: true })
  writeFileSync(program, `#!/bin/bash\n${script}\n`, { mode: 0o755 })
  vi.stubEnv('TOVU_BROWSER', program)
  return program
}

const start = () => startRuntime({ profile: join(folder, 'profile'), headless: true, pageFolder })

test.runIf(process.platform !== 'win32')('a browser that ends at once gives its reason', async () => {
  useBrowser(
    'chromium',
    `echo '[7:7:ERROR:lock.cc:1] Failed to create the lock: Permission denied' >&2; exit 21`,
  )
  await expect(start()).rejects.toThrow('ended at once. Failed to create the lock: Permission denied')
})

const ordinary = findBrowser()
/**
 * The script hands over to a real browser, which must not be a snap itself.
 */
const canPlaySnap = process.platform === 'linux' && ordinary && !snapFolder(ordinary)

test.runIf(canPlaySnap)(
  'a snap is reached by pipes, since no socket gets through to it, and keeps its profile at home',
  async () => {
    // Descriptors 2, 3 and 4 are the error output and the two command channels. Node opens its own
    // "pipe" channels as sockets, so a direct start would exit here with 1.
    const cutOff = `for fd in 2 3 4; do [[ $(readlink /proc/$$/fd/$fd) == socket:* ]] && exit 1; done`
    const snap = useBrowser('snap/bin/tovu-test', `${cutOff}\nexec '${ordinary}' "$@"`)
    const home = snapFolder(snap) ?? ''
    try {
      const runtime = await start()
      expect(await (await runtime.openWindow()).state()).toBe('normal')
      await runtime.quit()
      expect(existsSync(join(folder, 'profile'))).toBe(false)
      // The profile's absolute path is repeated beneath the snap's folder.
      expect(existsSync(join(home, folder, 'profile/Default'))).toBe(true)
    } finally {
      rmSync(dirname(home), { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
    }
  },
)
