/*
 * Makes a test film, serves the benchmark page from a Vite server of its own and drives it in a
 * browser through Playwright. The page's measure does the playing and seeking and returns raw
 * samples, which become medians and 95th percentiles here. The slider measurement comes last
 * because measure mounts the inspector and selects a clip on its way.
 */
import vue from '@vitejs/plugin-vue'
import { chromium, type Page } from 'playwright-core'
import { createServer } from 'vite'
import vuetify from 'vite-plugin-vuetify'
import { makeFootage } from '../editor/preview/testing/browserCommands.js'
import { findBrowser } from '../platform/findBrowser.js'
import { percentiles, type Bench, type Figure } from './bench'
import type { PreviewMeasure } from './preview/page'
import { processorTime } from './processorTime'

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
  // Port 0 lets the system pick a free one, so the address is known only after listening.
  await server.listen()
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--autoplay-policy=no-user-gesture-required'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1600, height: 800 } })
    await page.goto(`${server.resolvedUrls?.local[0]}bench/preview/index.html`)
    await page.waitForFunction('window.measure', null, { timeout: 120_000 }) // the first time, its packages are prepared
    // The arrow function runs in the page, where measure is a property of window; only the film's
    // address and the samples cross over.
    const { costs, seeks, bare, offsets } = await page.evaluate(url => measure(url), video)
    const frame = percentiles(costs)
    const seek = percentiles(seeks)
    return [
      { name: 'preview: script per frame, median', value: frame.median, unit: 'ms', budget: 5 },
      { name: 'preview: script per frame, 95 %', value: frame.p95, unit: 'ms' },
      {
        name: 'preview: seek shows its frame, median',
        value: seek.median,
        unit: 'ms',
        budget: 150,
        comparedWith: { name: 'a bare video', value: percentiles(bare).median },
      },
      { name: 'preview: seek shows its frame, 95 %', value: seek.p95, unit: 'ms' },
      {
        name: 'preview: sound against picture after seeks, 95 %',
        value: percentiles(offsets).p95,
        unit: 'ms',
        budget: 40,
      },
      await slidersWhilePlaying(page),
    ]
  } finally {
    await browser.close()
    await server.close()
  }
}

/** What the page works for each frame while the inspector's sliders are dragged and the stage plays. */
async function slidersWhilePlaying(page: Page): Promise<Figure> {
  const spentMs = await processorTime(page)
  const taken: number[] = []
  // Each slider gives 40 samples, 120 in all. play() starts over at 0 for each of them, which
  // keeps the stage from reaching its end.
  for (const slider of ['eip-scale', 'eip-border-width', 'eip-opacity']) {
    const thumb = page.getByTestId(slider).locator('.tvp-thumb')
    await thumb.hover()
    const box = await thumb.boundingBox()
    await page.evaluate('play()')
    await page.mouse.down()
    for (let frame = 0; frame < 40; frame++) {
      // The difference of two readings takes in the script work from one move up to the next
      // animation frame.
      const before = await spentMs('ScriptDuration')
      // The pointer goes pixel by pixel and jumps back: frame 19 is 25 from the box's left edge,
      // frame 20 is at 6 again.
      await page.mouse.move((box?.x ?? 0) + 6 + (frame % 20), (box?.y ?? 0) + 6)
      await page.evaluate(() => new Promise(requestAnimationFrame))
      taken.push((await spentMs('ScriptDuration')) - before)
    }
    await page.mouse.up()
  }
  const { median } = percentiles(taken)
  return { name: 'inspector: script per frame while dragging, median', value: median, unit: 'ms', budget: 8 }
}

export const benches: Bench[] = [{ name: 'preview', run }]
