import { spawn, type ChildProcess } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'

interface LaunchedApp {
  process: ChildProcess
  ended: Promise<void>
  /** The first window, once the application is ready. */
  firstWindow(): Promise<{ browser: Browser; context: BrowserContext; page: Page }>
}

/** Starts the built application without a visible window. Whoever calls this also ends it. */
export function launchApp(
  dataDir: string,
  env: Record<string, string> = {},
  files: string[] = [],
  cwd?: string,
): LaunchedApp {
  const child = spawn(process.execPath, [resolve('dist/node/shell.js'), ...files], {
    cwd,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      TOVU_DATA_DIR: dataDir,
      TOVU_HEADLESS: '1',
      TOVU_DEBUG_PORT: '1',
      TOVU_CLOUD_PORT: '0',
      TOVU_MALLO_MCP_CONFIG: join(dataDir, 'mcp.json'),
      SHELL: 'true', // else each start asks the person's own for an assistant's program, which can take seconds
      ...env,
    },
  })
  return {
    process: child,
    ended: new Promise(done => child.once('exit', () => done())),
    async firstWindow() {
      await readyOf(child)
      const browser = await connect(dataDir)
      const [context] = browser.contexts()
      const page = context?.pages()[0]
      if (!context || !page) throw new Error('The application shows no window.')
      return { browser, context, page }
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

export async function connect(dataDir: string): Promise<Browser> {
  const [port] = (await readFile(join(dataDir, 'browser/DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
    noDefaults: true,
    isLocal: true,
  })
  // The shell answers the page's dialogs; without a listener Playwright would race it.
  for (const context of browser.contexts()) context.on('dialog', () => {})
  return browser
}
