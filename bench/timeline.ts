import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { chromium, type Page } from 'playwright-core'
import { build, preview } from 'vite'
import vuetify from 'vite-plugin-vuetify'
import { findBrowser } from '../platform/findBrowser.js'
import { percentiles, type Bench, type Figure } from './bench'
import { processorTime } from './processorTime'

export const benches: Bench[] = [{ name: 'timeline: 1,000 clips on 10 layers', run: measureTimeline }]

const FRAMES = 90

async function measureTimeline(): Promise<Figure[]> {
  const outDir = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
  const config = { root: resolve('bench/timelinePage'), configFile: false, logLevel: 'warn' } as const
  await build({ ...config, plugins: [vue(), vuetify()], build: { outDir, emptyOutDir: true } })
  const source = ['-f', 'lavfi', '-i', 'testsrc=s=320x180:d=4', '-f', 'lavfi', '-i', 'sine=d=4']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-pix_fmt', 'yuv420p', join(outDir, 'film.mp4')])
  const server = await preview({ ...config, build: { outDir }, preview: { port: 0, host: '127.0.0.1' } })
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    await page.goto(server.resolvedUrls?.local[0] ?? '')
    await page.waitForFunction('window.openTimeline')
    const spentMs = await processorTime(page)
    const before = await spentMs('TaskDuration')
    await page.evaluate('openTimeline()')
    const openedMs = (await spentMs('TaskDuration')) - before
    await page.locator('.ect-frame[style*="data:"]').first().waitFor()
    return [
      { name: 'timeline: open 1,000 clips', value: openedMs, unit: 'ms', budget: 500 },
      ...(await measureGestures(page, () => spentMs('ScriptDuration'))),
    ]
  } finally {
    await browser.close()
    await server.close()
    rmSync(outDir, { recursive: true })
  }
}

async function measureGestures(page: Page, scriptMs: () => Promise<number>): Promise<Figure[]> {
  async function scriptPerFrame(name: string, step: (frame: number) => Promise<void>): Promise<Figure[]> {
    const taken: number[] = []
    for (let frame = 0; frame < FRAMES; frame++) {
      const before = await scriptMs()
      await step(frame)
      await page.evaluate(() => new Promise(requestAnimationFrame))
      taken.push((await scriptMs()) - before)
    }
    const { median, p95 } = percentiles(taken)
    return [
      { name: `timeline: script per frame while ${name}, median`, value: median, unit: 'ms', budget: 8 },
      { name: `timeline: script per frame while ${name}, p95`, value: p95, unit: 'ms', budget: 16 },
    ]
  }

  const there = (frame: number) => (frame % 30 < 15 ? 1 : -1)
  await page.mouse.move(800, 500)
  const scrolling = await scriptPerFrame('scrolling', frame => page.mouse.wheel(80 * there(frame), 0))
  await page.keyboard.down('Control')
  const zooming = await scriptPerFrame('zooming', frame => page.mouse.wheel(0, 40 * there(frame)))
  await page.keyboard.up('Control')
  await page.getByRole('button', { name: 'Fit' }).click()
  await page.mouse.move(700, 350)
  await page.mouse.down()
  const dragging = await scriptPerFrame('dragging', frame => page.mouse.move(700 + 5 * frame, 350))
  await page.mouse.up()
  return [...dragging, ...zooming, ...scrolling]
}
