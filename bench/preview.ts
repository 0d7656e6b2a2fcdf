import vue from '@vitejs/plugin-vue'
import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import vuetify from 'vite-plugin-vuetify'
import { makeFootage } from '../editor/preview/testing/browserCommands.js'
import { findBrowser } from '../platform/findBrowser.js'
import { percentiles, type Bench, type Figure } from './bench'
import type { PreviewMeasure } from './preview/page'

declare const measure: PreviewMeasure

/** Plays and seeks a small project in a real browser. */
async function run(): Promise<Figure[]> {
  const video = await makeFootage(null, { seconds: 20, width: 1920, height: 1080, frameBits: 10 })
  const server = await createServer({
    configFile: false,
    logLevel: 'error',
    plugins: [vue(), vuetify()],
    server: { host: '127.0.0.1', port: 0 },
  })
  await server.listen()
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--autoplay-policy=no-user-gesture-required'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1300, height: 800 } })
    await page.goto(`${server.resolvedUrls?.local[0]}bench/preview/index.html`)
    await page.waitForFunction('window.measure')
    const { costs, seeks, bare, offsets } = await page.evaluate(url => measure(url), video)
    const frame = percentiles(costs)
    const seek = percentiles(seeks)
    return [
      { name: 'preview: script per frame, median', value: frame.median, unit: 'ms', budget: 5 },
      { name: 'preview: script per frame, 95 %', value: frame.p95, unit: 'ms' },
      {
        ...{ name: 'preview: seek shows its frame, median', value: seek.median, unit: 'ms', budget: 150 },
        comparedWith: { name: 'a bare video', value: percentiles(bare).median },
      },
      { name: 'preview: seek shows its frame, 95 %', value: seek.p95, unit: 'ms' },
      {
        name: 'preview: sound against picture after seeks, 95 %',
        value: percentiles(offsets).p95,
        unit: 'ms',
        budget: 40,
      },
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

export const benches: Bench[] = [{ name: 'preview', run }]
