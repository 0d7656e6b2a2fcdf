/*
 * Measures how long the application takes from launch to the first project tile, next to a bare
 * browser that shows one line. A run makes a project in a new data folder, then starts the bare
 * browser and the application by turns for five rounds, keeping both folders in between. The
 * medians leave out the first two rounds, and the bare one sets the budget. The start is read in
 * Node and the end in the page, both as ms since the epoch.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { connect, launchApp } from '../e2e/launch'
import { newProject } from '../e2e/project'
import { findBrowser } from '../platform/findBrowser'
import { percentiles, type Bench, type Figure } from './bench'

const rounds = 3
/** The browser keeps the page's scripts compiled once it has seen them at two starts. */
const firstStarts = 2
/** How many times as long as a bare browser. */
const longestStart = 2.2

/** Starts the application, lets the work answer a time in ms since the epoch, and ends it. */
async function startApp(dataDir: string, work: (page: Page) => Promise<number>): Promise<number> {
  const startedAt = Date.now()
  const app = launchApp(dataDir, { TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}' })
  try {
    const { browser, page } = await app.firstWindow()
    const doneAt = await work(page)
    await browser.close()
    return doneAt - startedAt
  } finally {
    // Waits for the end even when the work fails, because the next start uses the same data
    // folder.
    app.process.kill('SIGTERM')
    await app.ended
  }
}

async function makeProject(page: Page): Promise<number> {
  await newProject(page)
  await page.getByTestId('ave-close').click()
  await page.getByRole('option').waitFor()
  return Date.now()
}

/**
 * Frame callbacks run before the frame is painted, so a time read there would leave out the
 * painting of the tile. The message arrives as a task of its own, after that.
 */
const firstTile = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>(done => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => done(Date.now())
        requestAnimationFrame(function look() {
          if (document.querySelector('[role=option]'))
            port2.postMessage(null) // answered right after the frame
          else requestAnimationFrame(look)
        })
      }),
  )

/** What no application in this browser can beat. */
async function startBrowser(folder: string): Promise<number> {
  const profile = join(folder, 'browser')
  await mkdir(profile, { recursive: true })
  // The profile is kept between rounds, and a port file from the last one would end the wait below
  // at once.
  await rm(join(profile, 'DevToolsActivePort'), { force: true })
  const flags = [
    `--user-data-dir=${profile}`,
    '--headless=new',
    '--no-first-run',
    '--remote-debugging-port=0',
  ]
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  const startedAt = Date.now()
  const child = spawn(findBrowser() ?? '', [...flags, '--app=data:text/html,One line'], { stdio: 'ignore' })
  const ended = new Promise(done => child.once('exit', done))
  try {
    while (!existsSync(join(profile, 'DevToolsActivePort'))) await wait(10)
    await wait(10) // it is being written
    const browser = await connect(folder)
    const page = browser.contexts()[0]?.pages()[0]
    if (!page) throw new Error('The browser shows no page.')
    // The paint may come before the observer does, so `buffered` asks for past entries too.
    // `timeOrigin` turns the page's own clock into ms since the epoch, to compare with
    // `startedAt`.
    const paintedAt = await page.evaluate(
      () =>
        new Promise<number>(done => {
          new PerformanceObserver(list => {
            const [paint] = list.getEntriesByName('first-contentful-paint')
            if (paint) done(performance.timeOrigin + paint.startTime)
          }).observe({ type: 'paint', buffered: true })
        }),
    )
    return paintedAt - startedAt
  } finally {
    child.kill('SIGTERM')
    await ended
  }
}

async function run(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-start-'))
  const [dataDir, bareDir] = [join(folder, 'app'), join(folder, 'bare')]
  try {
    // Not measured: it only leaves a project behind, so that later starts have a tile to wait for.
    await startApp(dataDir, makeProject)
    const ours: number[] = []
    const bare: number[] = []
    for (let round = 0; round < firstStarts + rounds; round++) {
      bare.push(await startBrowser(bareDir))
      ours.push(await startApp(dataDir, firstTile))
    }
    // Of five times, such as 900, 700, 500, 480 and 520, the last three count: the median is 500.
    // For the bare browser that would allow 1,100 ms.
    const usual = (times: number[]) => percentiles(times.slice(firstStarts)).median
    const bareBrowser = usual(bare)
    return [
      {
        name: 'start to home screen, first project tile',
        value: usual(ours),
        unit: 'ms',
        budget: bareBrowser * longestStart,
        comparedWith: { name: 'a bare browser with one line', value: bareBrowser },
      },
      { name: 'the same before the browser keeps the scripts compiled', value: ours[0] ?? NaN, unit: 'ms' },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

export const benches: Bench[] = [{ name: 'start to home screen', run }]
