import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium, type Page } from 'playwright-core'

/** Runs work in the first window of the real application, which has no visible window. */
export async function withApplication<T>(
  work: (page: Page, dataDir: string) => Promise<T>,
  env: Record<string, string> = {},
): Promise<T> {
  const dataDir = await mkdtemp(join(tmpdir(), 'bench-app-'))
  const app = spawn(process.execPath, [resolve('dist/node/shell.js')], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: {
      ...process.env,
      TOVU_DATA_DIR: dataDir,
      TOVU_HEADLESS: '1',
      TOVU_DEBUG_PORT: '1',
      TOVU_CLOUD_PORT: '0',
      ...env,
    },
  })
  const ended = new Promise(done => app.once('exit', done))
  try {
    await new Promise<void>((ready, fail) => {
      app.stdout.on('data', (line: Buffer) => String(line).includes('Tovu-Mallo is ready') && ready())
      app.once('exit', code => fail(new Error(`The application ended with ${code}`)))
    })
    const [port] = (await readFile(join(dataDir, 'browser/DevToolsActivePort'), 'utf8')).split('\n')
    const options = { noDefaults: true, isLocal: true }
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, options)
    const page = browser.contexts()[0]?.pages()[0]
    if (!page) throw new Error('The application shows no window')
    const result = await work(page, dataDir)
    await browser.close()
    return result
  } finally {
    app.kill('SIGTERM')
    await ended
    await rm(dataDir, { recursive: true, force: true, maxRetries: 5 })
  }
}
