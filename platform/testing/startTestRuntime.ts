import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { expect, inject, vi } from 'vitest'
import { startRuntime } from '../runtime'
import type { Runtime, RuntimeOptions } from '../types'

export const pageFolder = join(import.meta.dirname, 'page')

export interface TestRuntime {
  runtime: Runtime
  profile: string
  browser: Browser
  /** The first window's page. */
  page: Page
  stop(): Promise<void>
}

/** The real browser without a screen, on a profile of its own, with the first window open. */
export async function startTestRuntime(options: Partial<RuntimeOptions> = {}): Promise<TestRuntime> {
  const profile = mkdtempSync(join(tmpdir(), 'runtime-'))
  const runtime = await startRuntime({ profile, headless: true, debugPort: true, pageFolder, ...options })
  await runtime.openWindow()
  const [port] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
    noDefaults: true,
    isLocal: true,
  })
  const context = browser.contexts()[0]
  const page = context?.pages()[0]
  if (!context || !page) throw new Error('The browser shows no page')
  context.setDefaultTimeout(inject('patienceMs'))
  context.on('dialog', () => {}) // the runtime answers them
  await loaded(page)
  return {
    runtime,
    profile,
    browser,
    page,
    async stop() {
      await runtime.quit()
      rmSync(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
    },
  }
}

export function loaded(page: Page): Promise<void> {
  return comesTrue(page, 'location.host === "app.localhost" && document.readyState === "complete"')
}

/** Asked from outside: a page with a content policy may not evaluate texts itself. */
export async function comesTrue(page: Page, expression: string): Promise<void> {
  const holds = async () => expect(await page.evaluate(expression)).toBe(true)
  await vi.waitFor(holds, { interval: 20 })
}

/** Puts a program of that name first on PATH; it notes its arguments, one to a line, and prints the answer. */
export function fakeProgram(
  name: string,
  answer = '',
  exitCode = 0,
): { calls(): Promise<string[]>; remove(): void } {
  const folder = mkdtempSync(join(tmpdir(), 'program-'))
  const notes = join(folder, 'notes')
  writeFileSync(notes, '')
  writeFileSync(join(folder, 'answer'), answer)
  writeFileSync(
    join(folder, name),
    `#!/bin/sh\nprintf '%s\\n' "$@" >> '${notes}'\ncat '${folder}/answer'\nexit ${exitCode}\n`,
  )
  chmodSync(join(folder, name), 0o755)
  const before = process.env.PATH ?? ''
  process.env.PATH = folder + delimiter + before
  return {
    calls: async () => (await readFile(notes, 'utf8')).split('\n').slice(0, -1),
    remove() {
      process.env.PATH = before
      rmSync(folder, { recursive: true })
    },
  }
}
