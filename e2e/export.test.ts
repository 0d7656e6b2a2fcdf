/*
 * Exports projects on this computer and measures the files that come out. openProject and
 * startExport lead up to a running render, which the tests then pause, leave behind or kill. Where
 * a whole video matters, expectWholeVideo compares the saved file with its source through ffprobe
 * and ffmpeg, so both programs must be installed. The file names checked in the saved folder come
 * from the project's name and the further shape.
 */
import { spawnSync } from 'node:child_process'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, type RunningApp } from './app'
import { testMedia } from './media'
import { newProject } from './project'

/** A new project with one picked file on its timeline. */
async function openProject({ page }: RunningApp, fileName: string, projectName: string) {
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  await page.getByText(fileName).click()
  await page.locator('[data-testid^="etl-clip-"]').waitFor()
  const name = page.getByTestId('ave-project-name')
  await name.fill(projectName)
  await name.press('Enter')
}

/** Through the dialog up to the running render, in the size of the footage. */
async function startExport(page: Page, furtherShape?: string) {
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-resolution').click()
  await page.getByRole('option', { name: '720p' }).click()
  if (furtherShape) await page.getByTestId(`ave-export-aspect-extra-${furtherShape}`).click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  await page.getByTestId('ave-export-progress').waitFor()
}

/**
 * parseFloat reads up to the percent sign. Text without a number gives NaN, which is greater than
 * nothing, so a poll on it goes on.
 */
const percent = async (page: Page) => parseFloat(await page.getByTestId('ave-progress-pct').innerText())

function run(program: string, ...args: string[]): string {
  const { status, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8' })
  if (status !== 0) throw new Error(stderr)
  // Both streams are returned, because ffmpeg writes its report to stderr and ffprobe its JSON to
  // stdout.
  return stdout + stderr
}

/** The streams of a file, with their frames counted. */
function probe(file: string) {
  const entries = 'stream=codec_name,width,height,r_frame_rate,nb_read_frames,duration'
  // “-v error” keeps stderr empty when all goes well, and the JSON can be parsed only then, since
  // run() joins both streams. “-count_frames” decodes the file, so the number of frames is counted
  // and not taken from its header.
  const json = run('ffprobe', '-v', 'error', '-count_frames', '-show_entries', entries, '-of', 'json', file)
  return (JSON.parse(json) as { streams: Record<string, unknown>[] }).streams
}

/** How much every frame of one video looks like the same frame of the other; 1 is the same picture. */
function likeness(file: string, source: string): number {
  // The ssim filter compares the two pictures frame by frame, and “-f null” throws the output
  // away. The report ends with an average such as “All:0.98”. If it is missing, the result is NaN
  // and the check for more than 0.95 fails.
  const report = run('ffmpeg', '-i', file, '-i', source, '-lavfi', '[0:v][1:v]ssim', '-f', 'null', '-')
  return Number(/All:([\d.]+)/.exec(report)?.[1])
}

function expectWholeVideo(file: string, sourceName: string, seconds: number) {
  // Relies on the video being the first stream and the sound the second. ffprobe gives the counted
  // frames as text, so 10 seconds at 30 frames are expected as “300”.
  const [video, audio] = probe(file)
  expect(video).toMatchObject({
    codec_name: 'h264',
    width: 1280,
    height: 720,
    r_frame_rate: '30/1',
    nb_read_frames: String(30 * seconds),
  })
  expect(audio).toMatchObject({ codec_name: 'aac' })
  // Sound is stored in packets of fixed length and seldom ends exactly with the picture, so a
  // difference below half a second is accepted.
  expect(Number(audio?.duration)).toBeCloseTo(seconds, 0)
  // Encoding again changes the picture a little, hence a bound below 1. A frame lost or repeated
  // on the way would set all later ones against the wrong picture.
  expect(likeness(file, testMedia(sourceName))).toBeGreaterThan(0.95)
}

test('a project becomes a video file, with a pause on the way', async () => {
  const app = await startApp({ media: ['timer-10s.mp4'] })
  const { page } = app
  await openProject(app, 'timer-10s.mp4', 'Harbour')
  await startExport(page)

  await page.getByTestId('ave-progress-pause').click()
  await page.getByText('Paused — nothing is lost.').waitFor()
  await page.getByTestId('ave-progress-resume').click()
  await page.getByTestId('ave-progress-paused').waitFor({ state: 'detached' })

  await page.getByTestId('ave-export-confirm').click()
  await page.getByText('Saved “Harbour.mp4” to this computer').waitFor()
  await page.getByRole('button', { name: 'Show in Folder' }).waitFor()
  expect(await readdir(app.savedDir)).toEqual(['Harbour.mp4'])
  expectWholeVideo(join(app.savedDir, 'Harbour.mp4'), 'timer-10s.mp4', 10)

  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-confirm').waitFor() // nothing changed: the finished video is still there

  // With a further shape, it is another export.
  await page.getByTestId('ave-export-tweak').click()
  await page.getByTestId('ave-export-aspect-extra-9x16').click()
  // The shape stays chosen although the dialog is cancelled, so the next opening leads through the
  // steps again and not to the finished video.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  await page.getByTestId('ave-export-confirm').click()
  await page.getByText('Saved “Harbour-9x16.mp4” to this computer').waitFor()
  // The first video is still there under its own name, and the further shape has added one file
  // with the shape in its name.
  expect(await readdir(app.savedDir)).toEqual(['Harbour-9x16.mp4', 'Harbour.mp4'])
})

test('while one project renders, the next one is exported for itself', async () => {
  const app = await startApp({ media: ['timer-10s.mp4'] })
  const { page } = app
  await openProject(app, 'timer-10s.mp4', 'First')
  // Installed before the render starts, so that the waiting times below can be skipped and needn't
  // be sat through.
  await page.clock.install()
  await startExport(page)
  // Paused, the render of “First” can't finish before the test has looked at “Second”.
  await page.getByTestId('ave-progress-pause').click()
  await page.getByTestId('ave-progress-paused').waitFor()
  await page.clock.fastForward(61_000) // from then on the render may go on in the small bar
  await page.getByTestId('ave-progress-minimize').click()
  await page.getByTestId('ave-close').click()

  await newProject(page, 'Second')
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await page.getByTestId('ave-export').click()
  await page.getByText('This is the video of “First”, not of “Second”.').waitFor()
  await page.getByTestId('ave-export-anew').click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  // The two don't render side by side: the second export stands in line even though the first is
  // only paused.
  await page.getByText('Waiting for “First”, which is paused').waitFor()
  // Cancels the waiting export of “Second” only. The bar below must still hold “First” and be able
  // to resume it.
  await page.getByTestId('ave-progress-cancel').click()
  await page.getByTestId('ave-abort-confirm').click()
  await page.getByTestId('ave-export-back').click()
  await page.getByRole('button', { name: 'Cancel' }).click()

  const bar = page.getByTestId('ave-mini-bar')
  await bar.getByText('First').waitFor()
  await bar.getByTestId('ave-mini-resume').click()
  await bar.getByText('Your video is ready').waitFor()

  // At home, the card stands under the one that suggests an assistant, and goes without opening anything.
  await page.getByTestId('ave-close').click()
  // The card has to come back after a reload, so the finished export can't live in the page's
  // memory alone.
  await page.reload()
  await bar.getByText('Your video is ready').waitFor()
  await page.clock.fastForward(241_000)
  const hint = page.getByText('Did you know Claude can make these for you?')
  await hint.waitFor()
  const [above, below] = [await hint.boundingBox(), await bar.boundingBox()]
  // The lower edge of the hint must lie above the upper edge of the bar: a hint at 500 that is 80
  // high ends at 580, which fits over a bar at 600. If the bar has no box, its edge counts as 0
  // and the check fails.
  expect((above?.y ?? 0) + (above?.height ?? 0)).toBeLessThan(below?.y ?? 0)
  await bar.getByTestId('ave-mini-dismiss').click()
  await bar.waitFor({ state: 'detached' })
  // The export button belongs to the editor, so its absence shows that dismissing the card didn't
  // open the project as a click on the card would.
  expect(await page.getByTestId('ave-export').isVisible()).toBe(false)
})

test('a render that was killed goes on at the next start and gives the whole video', async () => {
  const first = await startApp({ media: ['timer-10s.mp4'] })
  await openProject(first, 'timer-10s.mp4', 'Voyage')
  await startExport(first.page, '9x16')
  // Kills the render only after a good part is done, so that there is something to go on from.
  await expect.poll(() => percent(first.page)).toBeGreaterThan(20)
  await first.kill()

  const { page, savedDir } = await startApp({ dataDir: first.dataDir })
  await page.getByText('Finish your interrupted export?').waitFor()
  await page.getByTestId('ave-pending-resume').click()
  await page.getByTestId('ave-mini-bar').getByText('Voyage').waitFor()
  await page.getByText('Your export finished and was saved').waitFor()
  // Both shapes were ordered before the kill, and the resumed export has to deliver both.
  expect(await readdir(savedDir)).toEqual(['Voyage-9x16.mp4', 'Voyage.mp4'])
  // A gap or a repeat where the render was taken up again would show in the count of 300 frames or
  // in the likeness to the source.
  expectWholeVideo(join(savedDir, 'Voyage.mp4'), 'timer-10s.mp4', 10)
})
