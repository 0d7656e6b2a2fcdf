import type { ChildProcess } from 'node:child_process'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { BrowserContext, Page } from 'playwright-core'
import { inject, onTestFinished } from 'vitest'
import { launchApp } from './launch'
import { testMedia } from './media'

export interface AppOptions {
  /** Footage that answers the "Add media" dialog, by the names that `testMedia` knows. */
  media?: string[]
  /** Files named on the command line. */
  open?: string[]
  /** The folder in which it is started. */
  cwd?: string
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
  const app = launchApp(
    dataDir,
    {
      TOVU_SAVE_PATH: savedDir,
      TOVU_PICK_FILES: (options.media ?? []).map(testMedia).join(delimiter),
      ...options.env,
    },
    options.open,
    options.cwd,
  )
  const { process: child, ended } = app
  onTestFinished(async () => {
    child.kill('SIGKILL')
    await ended
  })
  const { browser, context, page } = await app.firstWindow()
  context.setDefaultTimeout(inject('patienceMs'))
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

export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tovu-e2e-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
