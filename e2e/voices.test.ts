/*
 * Makes voiceovers in the application and checks them by ear, so to speak: ffmpeg measures the
 * exported film, and the moment a sound sets in is compared with the start time shown in the
 * editor. The second test kills the application while a voice is being made and looks for the
 * finished clip after a restart on the same data folder.
 */
import { spawnSync } from 'node:child_process'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, type RunningApp } from './app'
import { clipsNamed, exportedFilm, newProject } from './project'

async function openProject({ page }: RunningApp, fileName: string) {
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  await page.getByText(fileName).click()
  await clipsNamed(page, fileName).waitFor()
}

async function sayLine(page: Page, text: string, speaker?: string) {
  await page.getByTestId('evo-add-line').click()
  await page.getByTestId('evo-line').last().fill(text)
  // Without a speaker the new line keeps the one it was given by the page.
  if (!speaker) return
  await page.getByTestId('evo-speaker').last().click()
  await page.getByRole('option', { name: speaker }).click()
}

/** Loudness of a file in dB, one figure for each tenth of a second. */
function loudness(file: string): number[] {
  // At 48000 samples a second, blocks of 4800 last a tenth of a second, and reset=1 measures each
  // block by itself.
  const filter = 'aresample=48000,asetnsamples=4800,astats=metadata=1:reset=1,ametadata=print:file=-'
  const { stdout } = spawnSync(
    'ffmpeg',
    ['-v', 'error', '-i', file, '-vn', '-af', filter, '-f', 'null', '-'],
    {
      encoding: 'utf8',
    },
  )
  // Complete silence is printed as -inf, which Number would turn into NaN; -120 stands in for it.
  return [...stdout.matchAll(/Overall\.RMS_level=(\S+)/g)].map(([, level]) =>
    level === '-inf' ? -120 : Number(level),
  )
}

/** When a sound begins that follows half a second of silence, in seconds. */
function onsetsIn(file: string): number[] {
  const levels = loudness(file)
  // Places before the start of the file count as silent, so a sound at the very beginning is an
  // onset too.
  const isHeard = (at: number) => (levels[at] ?? -120) > -45
  // A block counts when it is heard and the five before it aren't. A sound at index 12 after
  // silence in 7 to 11 gives 1.2 seconds.
  return levels.flatMap((_, at) =>
    isHeard(at) && [1, 2, 3, 4, 5].every(back => !isHeard(at - back)) ? at / 10 : [],
  )
}

test('two characters speak a script, which is moved and then heard in the film at its time', async () => {
  const env = { TOVU_BROWSER_FLAGS: '--screen-info={1440x900}' }
  const app = await startApp({ media: ['photo.png'], env })
  const { page } = app
  await openProject(app, 'photo.png')
  await page.getByTestId('elp-ai-voice').click()
  await page.getByTestId('evo-voice').getByText('Robert').waitFor() // a voice that this computer has
  await page.getByTestId('evo-add-character').click()
  await sayLine(page, 'Go.')
  await sayLine(page, 'Stop.', 'Character 2')
  await page.getByTestId('evo-voice').last().click()
  await page.getByTestId('evp-voice-local:awb').click()
  await page.getByTestId('evp-sample').click()
  await page.getByTestId('evp-sample').getByText('Stop').waitFor() // it is heard
  await page.getByTestId('evp-use').click()
  await page.getByTestId('evo-voice').getByText('Alan').waitFor()
  await page.getByTestId('evo-generate').click()
  await page.getByText('Voiceover added to the timeline').waitFor()

  const tile = clipsNamed(page, 'Voiceover')
  const box = await tile.boundingBox()
  if (!box) throw new Error('The voiceover is not on the timeline.')
  await page.mouse.move(box.x + box.width / 2, box.y + 35)
  await page.mouse.down()
  await page.mouse.move(box.x + box.width / 2 + 100, box.y + 35, { steps: 8 })
  await page.mouse.up()
  const times = await page.locator('.eip-time').innerText()
  // Takes the digits after the first colon, so 0:01.5 gives 1.5. Minutes are ignored, which holds
  // while the clip starts within the first one.
  const [start = 0] = [...times.matchAll(/:([\d.]+)/g)].map(([, seconds]) => Number(seconds))
  // Shows that the drag has moved the clip away from the start; otherwise the comparison below
  // would prove little.
  expect(start).toBeGreaterThan(0.5)
  const [heard = 0] = onsetsIn(await exportedFilm(app))
  // The onset is known only to a tenth of a second, so the tolerance is a little wider than that.
  expect(Math.abs(heard - start)).toBeLessThan(0.15)
})

test('a voice that was being made when the application died is there at the next start', async () => {
  const first = await startApp({ media: ['photo.png'] })
  const { page } = first
  await openProject(first, 'photo.png')
  await page.getByTestId('elp-ai-voice').click()
  await page.getByTestId('evo-voice').getByText('Robert').waitFor()
  const story = 'We left the hut before sunrise, and for two hours nobody said a word. '
  // Ten repeats make a long text, so that the voice is still in the making when the application is
  // killed.
  await sayLine(page, story.repeat(10))
  await page.getByText('Saved just now').waitFor()
  // The wait is set up before the click and awaited after it, so the request can't slip by, and
  // the kill comes only once it has been sent.
  const asked = page.waitForRequest(/voiceover\/generate$/)
  await page.getByTestId('evo-generate').click()
  await asked
  await page.waitForTimeout(400) // as little as any crash may take
  await first.kill()

  const { page: next } = await startApp({ dataDir: first.dataDir })
  await next.getByText('Untitled video').first().dblclick()
  await next.getByTestId('veh-recovery-accept').click()
  await clipsNamed(next, 'Voiceover').click()
  await next.getByTestId('eip-clean-go').waitFor() // a sound, and no block any more
})
