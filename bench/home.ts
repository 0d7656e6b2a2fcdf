/*
 * Measures the home view with a folder of 500 projects: the time from the listing's answer to
 * painted tiles, the longest task while scrolling, and the load when nothing happens. The projects
 * are added through the cloud client, in batches, to a folder made in the interface. Watchers
 * inside the page write into one object on the window, which the bench reads back between the
 * steps. The idle load is taken last, after the page has come to rest.
 */
import type { Page } from 'playwright-core'
import { cloudOf } from '../e2e/cloud'
import { withApplication } from './application'
import type { Bench, Figure } from './bench'
import { processorTime } from './processorTime'

const projects = 500
/** So many are made side by side. */
const atOnce = 20

declare global {
  // Filled only once watchPage has run, so nothing may read it before that.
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
    // Passes the call on unchanged and notes when the answer comes. A later answer overwrites the
    // time of an earlier one, so the last before the painting counts.
    window.fetch = async (...request) => {
      const answer = await realFetch(...request)
      if (/\/(files|folders)\?/.test(String(request[0]))) measured.answeredAt = performance.now()
      return answer
    }
    new MutationObserver(() => {
      // Fewer than 20 tiles don't count as the listing, and once a painting is noted, later
      // changes are ignored.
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
  const names = Array.from({ length: projects }, (_, number) => `Project ${number}`)
  // Each pass takes 20 names off the front and waits for them, so 500 projects need 25 passes and
  // the cloud never gets them all at once.
  while (names.length > 0)
    await Promise.all(names.splice(0, atOnce).map(name => cloud.addProject(name, 'Many')))

  // Must come before the folder is opened, or its requests would go past the replaced fetch.
  await watchPage(page)
  await folder.dblclick()
  await page.waitForFunction(() => window.measured.paintedAt > 0)
  const { answeredAt, paintedAt } = await page.evaluate(() => window.measured)

  await page.waitForTimeout(1000)
  // Forgets the long tasks of the opening, so that the figure speaks of the scrolling alone.
  await page.evaluate(() => (window.measured.longTasks.length = 0))
  // Wheel events go to what lies under the pointer, so it is moved over the tiles first.
  await page.mouse.move(600, 500)
  for (let step = 0; step < 80; step++) {
    // Goes down 7,200 pixels in 60 steps and back up 6,000 in 20, with about a frame between them.
    await page.mouse.wheel(0, step < 60 ? 120 : -300)
    await page.waitForTimeout(16)
  }
  const { longTasks } = await page.evaluate(() => window.measured)

  await page.waitForTimeout(1000)
  const idleMs = 3000
  const processor = await processorTime(page)
  const before = await processor('TaskDuration')
  await page.waitForTimeout(idleMs)
  // The difference is taken as milliseconds of work, so 150 ms within the 3,000 make the 5 % of
  // the budget.
  const idleLoad = (100 * ((await processor('TaskDuration')) - before)) / idleMs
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
    {
      name: 'Home, background in motion: the page’s share of a core',
      value: idleLoad,
      unit: '%',
      budget: 5,
    },
  ]
}

export const benches: Bench[] = [{ name: 'home', run: () => withApplication(measure) }]
