import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { cloudOf } from '../e2e/cloud'
import type { Bench, Figure } from './bench'

const projects = 500

declare global {
  interface Window {
    measured: { answeredAt: number; paintedAt: number; longTasks: number[] }
  }
}

/** Notes when the listing's last answer arrives, when tiles are first painted after it, and all long tasks. */
async function watchPage(page: Page) {
  await page.evaluate(() => {
    const measured = { answeredAt: 0, paintedAt: 0, longTasks: [] as number[] }
    window.measured = measured
    new PerformanceObserver(list => {
      measured.longTasks.push(...list.getEntries().map(entry => entry.duration))
    }).observe({ type: 'longtask' })
    const realFetch = window.fetch
    window.fetch = async (...request) => {
      const answer = await realFetch(...request)
      if (/\/(files|folders)\?/.test(String(request[0]))) measured.answeredAt = performance.now()
      return answer
    }
    new MutationObserver(() => {
      if (measured.paintedAt || document.querySelectorAll('.tile').length < 20) return
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => (measured.paintedAt = performance.now())
      requestAnimationFrame(() => port2.postMessage(null)) // answered right after the frame
    }).observe(document.body, { childList: true, subtree: true })
  })
}

async function measure(page: Page, dataDir: string): Promise<Figure[]> {
  const cloud = cloudOf({ page, dataDir })
  await page.getByText('Let’s make something').waitFor()
  await page.getByRole('button', { name: 'New folder' }).click()
  await page.getByRole('textbox', { name: 'New folder' }).fill('Many')
  await page.keyboard.press('Enter')
  const folder = page.getByRole('option', { name: 'Many' })
  await folder.waitFor()
  for (let made = 0; made < projects; made++) await cloud.addProject(`Project ${made}`, 'Many')

  await watchPage(page)
  await folder.dblclick()
  await page.waitForFunction(() => window.measured.paintedAt > 0)
  const { answeredAt, paintedAt } = await page.evaluate(() => window.measured)

  await page.waitForTimeout(1000)
  await page.evaluate(() => (window.measured.longTasks.length = 0))
  await page.mouse.move(600, 500)
  for (let step = 0; step < 80; step++) {
    await page.mouse.wheel(0, step < 60 ? 120 : -300)
    await page.waitForTimeout(16)
  }
  const { longTasks } = await page.evaluate(() => window.measured)
  return [
    {
      name: `Home, ${projects} projects: answer to tiles`,
      value: paintedAt - answeredAt,
      unit: 'ms',
      budget: 200,
    },
    {
      name: `Home, ${projects} projects: longest task while scrolling`,
      value: Math.max(0, ...longTasks), // shorter ones are not reported
      unit: 'ms',
      budget: 50,
    },
  ]
}

async function run(): Promise<Figure[]> {
  const dataDir = await mkdtemp(join(tmpdir(), 'bench-home-'))
  const app = spawn(process.execPath, [resolve('dist/node/shell.js')], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: {
      ...process.env,
      TOVU_DATA_DIR: dataDir,
      TOVU_HEADLESS: '1',
      TOVU_DEBUG_PORT: '1',
      TOVU_CLOUD_PORT: '0',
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
    const figures = await measure(page, dataDir)
    await browser.close()
    return figures
  } finally {
    app.kill('SIGTERM')
    await ended
    await rm(dataDir, { recursive: true, force: true, maxRetries: 5 })
  }
}

export const benches: Bench[] = [{ name: 'home', run }]
