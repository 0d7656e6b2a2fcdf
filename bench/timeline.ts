/*
 * Measures the main thread's work per frame while a timeline of 1,000 clips is scrolled, zoomed
 * and dragged, at three zoom levels. A first start of the application picks the films, which gives
 * the ids that the project file needs; a second start on the same data folder opens that file and
 * is measured. Each gesture begins once the page is at rest, and adds a median and a 95th
 * percentile to one shared list of figures.
 */
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { launchApp } from '../e2e/launch'
import { runFfmpeg } from '../shell/render/testing/media'
import { percentiles, type Bench, type Figure } from './bench'
import { processorTime } from './processorTime'

export const benches: Bench[] = [{ name: 'timeline: 1,000 clips on 10 layers', run }]

/**
 * Taken five at a time, 60 frames give twelve samples for the percentiles.
 */
const FRAMES = 60
const FRAMES_AT_ONCE = 5
/** At rest, the page is at work for less than a fifth of so long. */
const REST_MS = 1000
/**
 * Notches are turns of the wheel, counted from the view in which everything fits.
 */
const VIEWS = [
  { notches: 0, shown: 'all in view' },
  { notches: 6, shown: 'two minutes in view' },
  { notches: 25, shown: 'a few clips in view' },
]
const FILMS = 5

/** One main layer under the titles and overlays, and sound below it; a hundred clips on each. */
const LAYERS = [...['text', 'text'], ...Array<string>(5).fill('video'), ...Array<string>(3).fill('audio')]
/**
 * An index into `LAYERS`: two of text come first, then video at 2 to 6, so this is the last video
 * layer. It has to move when the layers above it change.
 */
const MAIN = 6

/** A thousand clips of a few films that lie on this device. */
function project(mediaIds: readonly string[]) {
  const tracks = LAYERS.map((kind, layer) => ({
    id: `layer-${layer}`,
    kind,
    label: `Layer ${layer}`,
    ...(layer === MAIN && { isMain: true }),
  }))
  // A clip starts every 3 s, so a layer lasts five minutes. Those on the main layer touch;
  // elsewhere 2.5 s leaves a gap of half a second. The films take turns: with five of them, clip 7
  // shows film 2.
  const clips = LAYERS.flatMap((kind, layer) =>
    Array.from({ length: 100 }, (_, i) => ({
      id: `${layer}-${i}`,
      trackId: `layer-${layer}`,
      startMs: i * 3000,
      durationMs: layer === MAIN ? 3000 : 2500,
      inMs: 0,
      label: `Clip ${i}`,
      volume: 1,
      muted: false,
      opacity: 1,
      transitionAfter: null,
      ...(kind === 'text'
        ? { sourceType: 'text', text: { content: `Title ${i}` } }
        : { sourceType: 'file', orgFileId: `local:${mediaIds[i % mediaIds.length]}`, srcDurationMs: 4000 }),
      mimeType: kind === 'audio' ? 'audio/mp4' : 'video/mp4',
    })),
  )
  return {
    format: 'tovu-mallo-project',
    version: 1,
    composition: { width: 1920, height: 1080, fps: 30, snapMode: true, tracks, clips },
  }
}

async function run(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-timeline-'))
  try {
    const films = Array.from({ length: FILMS }, (_, i) => join(folder, `film-${i}.mp4`))
    const [first = ''] = films
    // Only one film is encoded, and the others are copies under their own names, so that picking
    // them gives several files. Its 4 s match `srcDurationMs` in the project.
    await runFfmpeg(
      ...['-f', 'lavfi', '-i', 'testsrc=s=640x360:d=4', '-f', 'lavfi', '-i', 'sine=d=4'],
      ...['-pix_fmt', 'yuv420p', first],
    )
    for (const film of films.slice(1)) await copyFile(first, film)

    const dataDir = join(folder, 'data')
    const env = { TOVU_PICK_FILES: films.join(':') }
    const grants = await inWindow(launchApp(dataDir, env), page =>
      page.evaluate(() => window.tovuShell.pickLocalMedia()),
    )
    const file = join(folder, 'Thousand clips.tmvx')
    await writeFile(file, JSON.stringify(project(grants.map(({ id }) => id))))
    return await inWindow(launchApp(dataDir, env, [file]), measure)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/**
 * Hands the page over only once the shell's bridge is there, since the work may call it at once.
 * The process is ended and awaited even after a failure, so the data folder is free for the next
 * start.
 */
async function inWindow<T>(app: ReturnType<typeof launchApp>, work: (page: Page) => Promise<T>): Promise<T> {
  try {
    const { browser, page } = await app.firstWindow()
    await page.waitForFunction(() => 'tovuShell' in window)
    const result = await work(page)
    await browser.close()
    return result
  } finally {
    app.process.kill('SIGTERM')
    await app.ended
  }
}

/** All that the window's main thread does for a frame: scripts, styles, layout and painting. */
async function measure(page: Page): Promise<Figure[]> {
  await page.setViewportSize({ width: 1920, height: 1700 }) // all layers are in view
  await page.locator('.etl-clip').first().waitFor()
  const spentMs = await processorTime(page)
  const figures: Figure[] = []

  /** Otherwise pictures and waveforms that are still being drawn would count as part of a gesture. */
  async function untilAtRest(): Promise<void> {
    // Starting at infinity makes it look at least once. It goes on until a whole second holds no
    // more than 200 ms of work.
    for (let workMs = Infinity; workMs > REST_MS / 5;) {
      const before = await spentMs('TaskDuration')
      await page.waitForTimeout(REST_MS)
      workMs = (await spentMs('TaskDuration')) - before
    }
  }

  /** From all in view, by turns of the wheel. Answers a point on the main layer. */
  async function zoomTo(notches: number): Promise<{ x: number; y: number }> {
    // Fitting first makes the result independent of how far earlier gestures had scrolled or
    // zoomed.
    await page.getByTestId('etl-fit').click()
    const lane = await page.getByTestId('etl-lane-video-main').boundingBox()
    const at = { x: 900, y: (lane?.y ?? 0) + 40 }
    await page.mouse.move(at.x, at.y)
    await page.keyboard.down('Control')
    for (let i = 0; i < notches; i++) await page.mouse.wheel(0, -100)
    await page.keyboard.up('Control')
    await untilAtRest()
    return at
  }

  /** The gesture goes on in every frame, so that none is idle. */
  async function perFrame(name: string, gesture: (frame: number) => void): Promise<void> {
    const taken: number[] = []
    for (let first = 0; first < FRAMES; first += FRAMES_AT_ONCE) {
      const before = await spentMs('TaskDuration')
      // The gesture travels as source text, so it can use its frame number and the page's globals,
      // but no variable of this file. Frame numbers run on from batch to batch. After the fifth
      // gesture one more frame callback passes before the promise resolves, so that gesture's
      // frame is counted too.
      await page.evaluate(
        `new Promise(done => {
          let frame = ${first}
          requestAnimationFrame(function step() {
            if (frame === ${first + FRAMES_AT_ONCE}) return done()
            ;(${gesture})(frame++)
            requestAnimationFrame(step)
          })
        })`,
      )
      // An average over the batch: 40 ms of work in five frames counts as 8 ms a frame.
      taken.push(((await spentMs('TaskDuration')) - before) / FRAMES_AT_ONCE)
    }
    const { median, p95 } = percentiles(taken)
    figures.push(
      { name: `timeline: a frame while ${name}, median`, value: median, unit: 'ms', budget: 16 },
      { name: `timeline: a frame while ${name}, 95 %`, value: p95, unit: 'ms' },
    )
  }

  for (const { notches, shown } of VIEWS) {
    await zoomTo(notches)
    // Fifteen frames one way and fifteen back, so sixty frames are two round trips and the view
    // stays near where it began.
    await perFrame(`scrolling, ${shown}`, frame => {
      document.querySelector('.etl-scroll')?.scrollBy(frame % 30 < 15 ? 80 : -80, 0)
    })
    await perFrame(`zooming, ${shown}`, frame => {
      const wheel = { deltaY: frame % 30 < 15 ? 40 : -40, ctrlKey: true, cancelable: true }
      document.querySelector('.etl-scroll')?.dispatchEvent(new WheelEvent('wheel', wheel))
    })

    const { x, y } = await zoomTo(notches)
    const middles = await page
      .getByTestId('etl-lane-video-main')
      .locator('.etl-clip')
      .evaluateAll(tiles =>
        tiles.map(tile => tile.getBoundingClientRect()).map(box => box.left + box.width / 2),
      )
    // With middles at 150, 450 and 750 this takes 750; with none beyond 600, the point from
    // `zoomTo`.
    const middle = middles.find(at => at > 600) ?? x // elsewhere there may be a cut, or a handle
    await page.mouse.move(middle, y)
    await page.mouse.down()
    // A first small move before measuring, so that picking the clip up isn't part of the frames.
    await page.mouse.move(middle + 9, y)
    await perFrame(`dragging, ${shown}`, frame => {
      // The pointer keeps to the held clip's own height, and goes from 900 to 1,248 px before it
      // jumps back.
      const held = document.querySelector('.etl-clip--dragging')?.getBoundingClientRect()
      const at = { clientX: 900 + 12 * (frame % 30), clientY: (held?.top ?? 0) + 30 }
      window.dispatchEvent(new PointerEvent('pointermove', at))
    })
    await page.mouse.up()
    // Takes the move back, so that the next view starts with the clips in the same places.
    await page.keyboard.press('Control+z')
  }
  return figures
}
