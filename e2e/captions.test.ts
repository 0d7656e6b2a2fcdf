/*
 * Has captions written for spoken footage and checks them outside the application, with ffprobe
 * and ffmpeg. One test starts from a file and compares the times in the exported caption files;
 * the other records a take, shortens it and measures in the finished film whether sound and
 * captions begin together. Both go through `writeCaptions`, which needs an open project with
 * speech on its timeline. They are skipped where `canListen` is false.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { unzipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { exportedFilm, newProject } from './project'
import { canListen, opening, speech } from './speech'

const captionClips = (page: Page) => page.locator('[data-testid^="etl-clip-"]', { hasText: opening })

async function writeCaptions(page: Page): Promise<void> {
  await page.getByTestId('ave-captions').click()
  await page.getByTestId('ecd-draft').waitFor()
  await page.getByTestId('ecd-generate').click()
  await captionClips(page).first().waitFor()
}

/** The times in seconds at which a filter reports something about a film. */
function reported(film: string, filter: string[], what: string): number[] {
  // The filters write their findings to stderr, and the null output throws the film itself away.
  // The space in the pattern is optional because `silence_end: 3.5` has one and `black_end:3.5`
  // has none.
  const { stderr } = spawnSync('ffmpeg', ['-i', film, ...filter, '-f', 'null', '-'], { encoding: 'utf8' })
  return [...stderr.matchAll(new RegExp(`${what}: ?([\\d.]+)`, 'g'))].map(([, seconds]) => Number(seconds))
}

test.skipIf(!canListen)('footage of this device gets captions, and files of them', async () => {
  const app = await startApp({ env: { TOVU_PICK_FILES: await speech('talk.mp4', 2) } })
  const { page } = app
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  await page.getByText('talk.mp4').first().click()
  await writeCaptions(page)
  expect(await captionClips(page).count()).toBe(2)

  await page.getByTestId('ave-caption-export').click()
  await page.getByTestId('ece-download').click()
  await expect.poll(() => readdir(app.savedDir)).toEqual(['captions.zip'])
  const archive = unzipSync(await readFile(join(app.savedDir, 'captions.zip')))
  const cues = await Promise.all(
    Object.entries(archive).map(async ([name, content]) => {
      const file = join(app.savedDir, name)
      await writeFile(file, content)
      const entries = ['-show_entries', 'packet=pts_time,duration_time', '-of', 'csv=p=0']
      return execFileSync('ffprobe', ['-v', 'error', ...entries, file], { encoding: 'utf8' })
    }),
  )
  // ffprobe prints a line with start and length for each cue, so this means four cues. Without
  // `trim` the last line break would count as a fifth. The second file must hold the very same
  // times.
  expect(cues[0]?.trim().split('\n')).toHaveLength(4)
  expect(cues[1]).toBe(cues[0])
})

test.skipIf(!canListen)(
  'a recorded take is captioned, tidied and exported, its words at their times',
  async () => {
    // Chromium then takes the speech file for the microphone and grants access without asking
    // anybody.
    const flags = [
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      `--use-file-for-fake-audio-capture=${await speech('voice.wav', 1)}`,
    ]
    const app = await startApp({ env: { TOVU_BROWSER_FLAGS: flags.join(' ') } })
    const { page } = app
    await newProject(page)
    await page.getByTestId('elp-record').click()
    await page.getByTestId('erd-mode-audio').click()
    await page.getByTestId('erd-record').click()
    // Lets at least 14 seconds be recorded: `REC 00:13` doesn't match, `REC 00:14` and `REC 00:20`
    // do.
    await page
      .getByTestId('erd-rec')
      .filter({ hasText: /REC 00:(1[4-9]|[2-5])/ })
      .waitFor()
    await page.getByTestId('erd-stop').click()
    await expect.poll(() => page.getByTestId('erd').count()).toBe(0)
    await writeCaptions(page)

    await page.getByTestId('ave-tidy').click()
    await page.getByTestId('etd-pauses-only').waitFor()
    // The second pause stays: what is said after it shows whether sound and words still begin together.
    await page.getByTestId('etd-cut').nth(1).getByRole('checkbox').click()
    await page.getByTestId('etd-apply').click()
    await page.getByText('shorter. Undo').waitFor()

    const film = await exportedFilm(app)
    const heard = reported(film, ['-af', 'silencedetect=noise=-42dB:d=1'], 'silence_end')
    // Watches a strip from 77 to 97 percent of the height, where the captions stand. It is black
    // between them, and as 99.99 percent of it must be dark to count, a few bright letters end the
    // stretch.
    const seen = reported(
      film,
      ['-vf', 'crop=iw:ih/5:0:ih*0.77,blackdetect=d=1:pix_th=0.2:pic_th=0.9999'],
      'black_end',
    )
    // One pause was kept, so one silence and one dark stretch of a second or more are left to
    // compare.
    expect([heard.length, seen.length]).toEqual([1, 1])
    expect(Math.abs((seen[0] ?? 0) - (heard[0] ?? 0))).toBeLessThan(0.15)
  },
)
