/*
 * Measures how long a project of 40 clips takes from a double click on its tile to a visible
 * picture. It encodes one film, copies it under 40 names and hands the paths to the application
 * through its environment. The project is filled through the interface, then closed and opened
 * again in each round. The timing happens inside the page, so the delay of the test driver doesn't
 * count.
 */
import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { runFfmpeg } from '../shell/render/testing/media'
import { withApplication } from './application'
import { percentiles, type Bench, type Figure } from './bench'

const clips = 40
const rounds = 3

async function makeFootage(folder: string): Promise<string[]> {
  const first = join(folder, 'clip-000.mp4')
  await runFfmpeg(
    ...['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=25', '-f', 'lavfi', '-i', 'sine', '-t', '4'],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', first],
  )
  const names = Array.from({ length: clips }, (_, i) => `clip-${String(i).padStart(3, '0')}.mp4`)
  // Copying is much quicker than encoding 40 times, and the clips still are separate files to
  // open. The first name is skipped because it is the film just encoded, so both spellings must
  // agree.
  for (const name of names.slice(1)) await copyFile(first, join(folder, name))
  return names
}

async function fillProject(page: Page, names: string[]) {
  await page.getByRole('button', { name: 'Create your first project' }).click()
  await page.getByTestId('ave-setup-create').click()
  await page.getByTestId('elp-this-device').click()
  // The total of 40 times 4 s is 160 s, so the wait for 02:40.0 below passes only once the last
  // clip has arrived.
  for (const name of names) {
    await page.keyboard.press('End')
    await page.getByText(name).first().click()
  }
  await page.getByText('02:40.0').first().waitFor() // all of them, four seconds each
}

/** From the double click on the tile to a picture of the film on the stage. */
async function firstFrameMs(page: Page): Promise<number> {
  const tile = page.getByRole('option').first()
  await tile.waitFor()
  // Lets the work left over from closing the project settle, so that it doesn't slow the opening.
  await page.waitForTimeout(1000)
  // Not awaited yet, because the listener has to be in place before the double click that it waits
  // for. Awaiting it here would hang.
  const shown = page.evaluate(
    () =>
      new Promise<number>(done => {
        let clickedAt = 0
        // Listening in the capture phase hears the click before handlers further down the page
        // start their work, so that work is counted.
        document.addEventListener('dblclick', () => (clickedAt = performance.now()), {
          capture: true,
          once: true,
        })
        function look() {
          const films = [...document.querySelectorAll<HTMLVideoElement>('.epv-stage video')]
          // A video counts once it has data for its current position and isn't hidden. The test
          // repeats with each frame, so the result is exact to about one frame.
          const painted = films.some(
            film => film.readyState >= film.HAVE_CURRENT_DATA && film.checkVisibility(),
          )
          if (clickedAt && painted) done(performance.now() - clickedAt)
          else requestAnimationFrame(look)
        }
        look()
      }),
  )
  await tile.dblclick()
  return shown
}

async function measure(page: Page, names: string[]): Promise<Figure[]> {
  await fillProject(page, names)
  const taken: number[] = []
  // The project is open at the start of each round, first from filling it and later from the round
  // before, so it has to be closed before the tile can be clicked.
  for (let round = 0; round < rounds; round++) {
    await page.getByTestId('ave-close').click()
    taken.push(await firstFrameMs(page))
  }
  // With three timings the median is the second and the 95th percentile falls on the third, the
  // slowest.
  const { median, p95 } = percentiles(taken)
  return [
    { name: `project tile to first frame, ${clips} clips`, value: median, unit: 'ms', budget: 500 },
    { name: 'the slowest of them', value: p95, unit: 'ms' },
  ]
}

async function run(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-project-'))
  try {
    const names = await makeFootage(folder)
    // The names are joined with the separator that the platform uses in PATH, so that a single
    // variable carries the whole list.
    const files = names.map(name => join(folder, name)).join(delimiter)
    return await withApplication(page => measure(page, names), {
      TOVU_PICK_FILES: files,
      TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}',
    })
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

export const benches: Bench[] = [{ name: 'first frame', run }]
