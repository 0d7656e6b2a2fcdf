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
async function startExport(page: Page) {
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-resolution').click()
  await page.getByRole('option', { name: '720p' }).click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  await page.getByTestId('ave-export-progress').waitFor()
}

const percent = async (page: Page) => parseFloat(await page.getByTestId('ave-progress-pct').innerText())

async function onlyFileIn(folder: string): Promise<string> {
  const files = await readdir(folder)
  expect(files).toHaveLength(1)
  return join(folder, String(files[0]))
}

function run(program: string, ...args: string[]): string {
  const { status, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8' })
  if (status !== 0) throw new Error(stderr)
  return stdout + stderr
}

/** The streams of a file, with their frames counted. */
function probe(file: string) {
  const entries = 'stream=codec_name,width,height,r_frame_rate,nb_read_frames,duration'
  const json = run('ffprobe', '-v', 'error', '-count_frames', '-show_entries', entries, '-of', 'json', file)
  return (JSON.parse(json) as { streams: Record<string, unknown>[] }).streams
}

/** How much every frame of one video looks like the same frame of the other; 1 is the same picture. */
function likeness(file: string, source: string): number {
  const report = run('ffmpeg', '-i', file, '-i', source, '-lavfi', '[0:v][1:v]ssim', '-f', 'null', '-')
  return Number(/All:([\d.]+)/.exec(report)?.[1])
}

function expectWholeVideo(file: string, sourceName: string, seconds: number) {
  const [video, audio] = probe(file)
  expect(video).toMatchObject({
    codec_name: 'h264',
    width: 1280,
    height: 720,
    r_frame_rate: '30/1',
    nb_read_frames: String(30 * seconds),
  })
  expect(audio).toMatchObject({ codec_name: 'aac' })
  expect(Number(audio?.duration)).toBeCloseTo(seconds, 0)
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

  await page.getByTestId('ave-export-confirm').click({ timeout: 90_000 })
  await page.getByText('Saved “Harbour.mp4” to this computer').waitFor()
  await page.getByRole('button', { name: 'Show in Folder' }).waitFor()
  expect(await readdir(app.savedDir)).toEqual(['Harbour.mp4'])
  expectWholeVideo(join(app.savedDir, 'Harbour.mp4'), 'timer-10s.mp4', 10)

  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-confirm').waitFor() // nothing changed: the finished video is still there
})

test('a render that was killed goes on at the next start and gives the whole video', async () => {
  const first = await startApp({ media: ['timer-10s.mp4'] })
  await openProject(first, 'timer-10s.mp4', 'Voyage')
  await startExport(first.page)
  await expect.poll(() => percent(first.page), { timeout: 60_000 }).toBeGreaterThan(20)
  await first.kill()

  const { page, savedDir } = await startApp({ dataDir: first.dataDir })
  await page.getByText('Finish your interrupted export?').waitFor()
  await page.getByTestId('ave-pending-resume').click()
  await page.getByTestId('ave-mini-bar').getByText('Voyage').waitFor()
  await page.getByText('Your export finished and was saved').waitFor({ timeout: 90_000 })
  expectWholeVideo(await onlyFileIn(savedDir), 'timer-10s.mp4', 10)
})
