import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { launchApp } from '../e2e/launch'

/** Runs work in the first window of the real application, which has no visible window. */
export async function withApplication<T>(
  work: (page: Page, dataDir: string) => Promise<T>,
  env: Record<string, string> = {},
): Promise<T> {
  const dataDir = await mkdtemp(join(tmpdir(), 'bench-app-'))
  const app = launchApp(dataDir, env)
  try {
    const { browser, page } = await app.firstWindow()
    const result = await work(page, dataDir)
    await browser.close()
    return result
  } finally {
    app.process.kill('SIGTERM')
    await app.ended
    await rm(dataDir, { recursive: true, force: true, maxRetries: 5 })
  }
}
