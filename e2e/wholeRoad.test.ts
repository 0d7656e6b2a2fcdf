/*
 * Takes one project the whole way: import, arranging, trimming, a title, a transition, playback,
 * export and a restart. Clips are found by name and moved by mouse positions worked out from their
 * measured boxes, so distances are given as shares of a clip's width. The length of the exported
 * file, read with ffprobe, sums up the edits made before it, which is why each step must leave
 * exactly the clips the next one counts on.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { clipsNamed, exportVideo } from './project'

/** The clips of the main layer by name, from left to right. */
const mainLayer = (page: Page) =>
  page.locator('.etl-clip').evaluateAll(tiles => {
    const tops = tiles.map(tile => tile.getBoundingClientRect())
    // Vertical positions grow downwards, so the greatest top belongs to the lowest row. That row
    // is the main layer as long as no clip lies in a layer beneath it.
    const lowest = Math.max(...tops.map(({ top }) => top))
    return tiles
      .map((tile, i) => ({
        name: tile.getAttribute('aria-label'),
        left: tops[i]?.left ?? 0,
        top: tops[i]?.top,
      }))
      .filter(({ top }) => top === lowest)
      .sort((a, b) => a.left - b.left)
      .map(({ name }) => name)
  })

async function drag(page: Page, from: { x: number; y: number }, dx: number) {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  // The steps in between let the page follow the drag before the button is let go.
  await page.mouse.move(from.x + dx, from.y, { steps: 8 })
  await page.mouse.up()
}

async function boxOf(page: Page, name: string) {
  const box = await clipsNamed(page, name).first().boundingBox()
  if (!box) throw new Error(`No clip "${name}"`)
  return box
}

const secondsOf = (file: string) => {
  // These options make ffprobe print the bare duration, which Number can read directly.
  const args = ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', file]
  return Number(spawnSync('ffprobe', args, { encoding: 'utf8' }).stdout)
}

test('from the first start to a finished video, and on the next day back to work', async () => {
  const media = ['red-2s.mp4', 'blue-2s.mp4', 'timer-10s.mp4', 'photo.png']
  const app = await startApp({ media, env: { TOVU_BROWSER_FLAGS: '--screen-info={1680x1000}' } })
  const { page } = app

  await page.getByRole('button', { name: 'Create your first project' }).click()
  await page.getByTestId('ave-setup-create').click()
  const title = page.getByTestId('ave-project-name')
  await title.fill('Holiday')
  await title.press('Enter')

  async function add(name: string) {
    // End goes to the end of the timeline first, so that each clip is added behind the ones
    // already there.
    await page.keyboard.press('End')
    await page.getByText(name).first().click()
    await clipsNamed(page, name).waitFor()
  }

  // ---- Import and arrange ----
  await page.getByTestId('elp-this-device').click()
  for (const name of ['red-2s.mp4', 'blue-2s.mp4', 'timer-10s.mp4']) await add(name)
  const red = await boxOf(page, 'red-2s.mp4')
  // Moving by 1.6 of its own width carries the red clip well past the middle of the equally long
  // blue one, so the two change places.
  await drag(page, { x: red.x + 50, y: red.y + 45 }, red.width * 1.6)
  await expect.poll(() => mainLayer(page)).toEqual(['blue-2s.mp4', 'red-2s.mp4', 'timer-10s.mp4'])

  // ---- Of the ten seconds of film, trim two away, split at six and drop the rest ----
  await clipsNamed(page, 'timer-10s.mp4').click({ position: { x: 200, y: 45 } })
  const film = await boxOf(page, 'timer-10s.mp4')
  // Grips the clip 3 px inside its right edge and pulls it in by a fifth, which leaves eight of
  // the ten seconds.
  await drag(page, { x: film.x + film.width - 3, y: film.y + 45 }, -film.width / 5)
  // A precision of -1 allows a difference of just under 5 px.
  await expect.poll(async () => (await boxOf(page, 'timer-10s.mp4')).width).toBeCloseTo(film.width * 0.8, -1)
  await page.getByTestId('etl-tool-blade').click()
  // The box from before the trim still serves, as the left end hasn't moved: 0.6 of the old width
  // is the sixth second.
  await page.mouse.click(film.x + film.width * 0.6, film.y + 50)
  await page.keyboard.press('Escape')
  await expect.poll(() => clipsNamed(page, 'timer-10s.mp4').count()).toBe(2)
  // After the cut both parts bear the same name; the last one is the remainder from six to eight
  // seconds.
  await clipsNamed(page, 'timer-10s.mp4')
    .last()
    .click({ position: { x: 60, y: 45 } })
  await page.keyboard.press('Delete')
  await expect.poll(() => clipsNamed(page, 'timer-10s.mp4').count()).toBe(1)
  await add('photo.png')

  // ---- A title at the start, and a cross-fade between the first two ----
  await page.keyboard.press('Home')
  await page.getByRole('tab', { name: 'Text' }).click()
  await page
    .getByRole('button', { name: /^Title/ })
    .first()
    .click()
  await page.locator('.epv-stage').getByText('Your title').first().waitFor()
  // The first junction lies between the blue and the red clip.
  await page.locator('[data-testid^="etl-junction-"]').first().click()
  await page.getByTestId('ave-transition-fade').click()
  await page.getByTestId('ave-transition-apply').click()
  await page.locator('[data-testid^="etl-trans-clip"]').first().waitFor()

  // ---- Play ----
  const clock = page.locator('.epv-time').first()
  const before = await clock.innerText()
  await page.keyboard.press('Space')
  // Any change of the clock's text shows that playback runs; the second press of Space stops it.
  await expect.poll(() => clock.innerText()).not.toBe(before)
  await page.keyboard.press('Space')

  // ---- Export, and play the file ----
  await exportVideo(page)
  await page.getByText('Saved “Holiday.mp4” to this computer').waitFor()
  const video = join(app.savedDir, 'Holiday.mp4')
  // Blue, red, six seconds of film and four of the photo make 14. The title lies over them and
  // must add nothing, and the result may be off by less than half a second.
  expect(secondsOf(video)).toBeCloseTo(2 + 2 + 6 + 4, 0)
  await page.getByRole('button', { name: 'Close' }).click()

  // ---- The next day ----
  const next = await app.restart()
  await next.page.getByRole('option', { name: 'Holiday' }).dblclick()
  // Finding the photo again after the restart shows that the project was kept, and deleting it
  // shows that it can still be edited.
  await expect.poll(() => clipsNamed(next.page, 'photo.png').count()).toBe(1)
  await clipsNamed(next.page, 'photo.png').click()
  await next.page.keyboard.press('Delete')
  await expect.poll(() => clipsNamed(next.page, 'photo.png').count()).toBe(0)
})
