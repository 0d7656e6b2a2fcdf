import { spawn, type ChildProcess } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { testMedia } from './media'

const program = resolve(import.meta.dirname, '../dist/node/shell.js')

export interface AppOptions {
  /** Footage that answers the "Add media" dialog, by the names that `testMedia` knows. */
  media?: string[]
  /** Files named on the command line. */
  open?: string[]
  /** Further variables for the application. */
  env?: Record<string, string>
  /** The user-data folder of an earlier run; a fresh one when absent. */
  dataDir?: string
}

/** The real application without a visible window, driven through its first window. */
export interface RunningApp {
  page: Page
  context: BrowserContext
  dataDir: string
  /** A folder that answers every Save dialog. */
  savedDir: string
  process: ChildProcess
  /** Quits as a user would and waits for the end. */
  quit(): Promise<void>
  /** Ends the application as a crash would. */
  kill(): Promise<void>
  /** Quits and starts again on the same data. */
  restart(options?: AppOptions): Promise<RunningApp>
}

export async function startApp(options: AppOptions = {}): Promise<RunningApp> {
  const dataDir = options.dataDir ?? (await temporaryFolder())
  const savedDir = join(dataDir, 'saved')
  await mkdir(savedDir, { recursive: true })
  const child = spawn(process.execPath, [program, ...(options.open ?? [])], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      TOVU_DATA_DIR: dataDir,
      TOVU_HEADLESS: '1',
      TOVU_DEBUG_PORT: '1',
      TOVU_CLOUD_PORT: '0',
      TOVU_SAVE_PATH: savedDir,
      TOVU_PICK_FILES: (options.media ?? []).map(testMedia).join(delimiter),
      ...options.env,
    },
  })
  const ended = new Promise<void>(done => child.once('exit', () => done()))
  onTestFinished(async () => {
    child.kill('SIGKILL')
    await ended
  })
  await readyOf(child)
  const browser = await connect(dataDir)
  const [context] = browser.contexts()
  const page = context?.pages()[0]
  if (!context || !page) throw new Error('The application shows no window.')
  page.setDefaultTimeout(30_000)
  await page.waitForFunction(() => 'tovuShell' in window)

  async function quit() {
    await browser.close()
    child.kill('SIGTERM')
    await ended
  }
  return {
    page,
    context,
    dataDir,
    savedDir,
    process: child,
    quit,
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
    async restart(next = options) {
      await quit()
      return startApp({ ...next, dataDir })
    },
  }
}

async function readyOf(child: ChildProcess): Promise<void> {
  let output = ''
  await new Promise<void>((ready, fail) => {
    const hear = (chunk: Buffer) => {
      output += String(chunk)
      if (output.includes('Tovu-Mallo is ready')) ready()
    }
    child.stdout?.on('data', hear)
    child.stderr?.on('data', hear)
    child.once('exit', code => fail(new Error(`The application ended with ${code}:\n${output}`)))
  })
}

async function connect(dataDir: string): Promise<Browser> {
  const [port] = (await readFile(join(dataDir, 'browser/DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
    noDefaults: true,
    isLocal: true,
  })
  // The shell answers the page's dialogs; without a listener Playwright would race it.
  for (const context of browser.contexts()) context.on('dialog', () => {})
  return browser
}

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tovu-e2e-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
