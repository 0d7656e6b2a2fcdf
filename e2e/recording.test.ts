/*
 * Records from the browser's fake devices and follows each take to where it should end up: on the
 * timeline, or back in its project after a crash. `record` returns as soon as the recording has
 * been asked for, so each test waits for the REC clock itself and decides how the recording ends.
 * The crash tests kill the app and start another one on the same data folder, which is all that
 * the two have in common.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { cutOff } from './cloud'
import { newProject } from './project'

/** The browser's own test picture and a beep every second; its questions are answered. */
const devices = {
  TOVU_BROWSER_FLAGS: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--auto-select-desktop-capture-source=Entire',
  ].join(' '),
}

/**
 * Waits for the first save, so that a project exists to come back to if the test kills the app.
 */
async function startProject() {
  const app = await startApp({ env: devices })
  await newProject(app.page)
  await app.page.getByText('Saved just now').waitFor()
  return app
}

/**
 * The camera is the mode the dialog opens with, so only other modes need a click. The record
 * button stays disabled for a while after that, hence the poll.
 */
async function record(page: Page, mode = 'camera'): Promise<void> {
  await page.getByTestId('elp-record').click()
  if (mode !== 'camera') await page.getByTestId(`erd-mode-${mode}`).click()
  await expect.poll(() => page.getByTestId('erd-record').isEnabled()).toBe(true)
  await page.getByTestId('erd-record').click()
}

/**
 * Cards still marked as pending don't match, so waiting for a take also means waiting until that
 * mark is gone.
 */
const takes = (page: Page, name: string) =>
  page.locator('.elp-card:not(.elp-card--pending)', { hasText: name })

test('a take of the camera comes after a countdown, is uploaded, and plays on the timeline', async () => {
  const { page } = await startProject()
  await page.getByTestId('elp-record').click()
  await expect.poll(() => page.getByTestId('erd-record').isEnabled()).toBe(true)
  await page.getByTestId('erd-studio').click()
  // Chooses something other than the preset 1080p, so that the height of 720 at the end can only
  // come from this choice.
  await page.getByText('1080p (HD)').click()
  await page.getByText('720p').click()
  await page.getByTestId('erd-record').click()
  await page.getByTestId('erd-countdown').waitFor()
  await page.getByTestId('erd-rec').filter({ hasText: 'REC 00:04' }).waitFor()
  await page.getByTestId('erd-stop').click()
  await page.getByText('Recording added to your timeline').waitFor()
  // Nobody closes the recorder here: it has to go away by itself after the stop.
  await expect.poll(() => page.getByTestId('erd').count()).toBe(0)
  await takes(page, 'Recording').waitFor()
  const video = page.locator('.epv-stage video:visible').first()
  const height = () => video.evaluate((element: HTMLVideoElement) => element.videoHeight)
  await expect.poll(height).toBe(720)
})

test('a screen recording goes on in the floating bar while somebody edits, and stops there', async () => {
  const { page } = await startProject()
  await record(page, 'screen')
  const bar = page.getByTestId('recbar')
  await bar.waitFor()
  await page.getByRole('tab', { name: 'Text' }).click()
  await page.getByTestId('elp-text-title').click()

  const place = async () => (await bar.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 }
  // Grabs the bar at half its height, wherever it is by then, and always lets go at y = 200. The
  // steps in between give the page a real series of move events.
  const drag = async (fromX: number, toX: number) => {
    const { y, height } = await place()
    await page.mouse.move(fromX, y + height / 2)
    await page.mouse.down()
    await page.mouse.move(toX, 200, { steps: 4 })
    await page.mouse.up()
  }
  // Takes hold 20 pixels inside the left edge and pulls far beyond the left side of the window.
  await drag((await place()).x + 20, -900)
  const { x, width } = await place()
  expect(Math.round(x + width)).toBe(72) // it can't be lost at the side
  // With its right edge at 72, the bar can still be grabbed at 68, and this brings it back into
  // view.
  await drag(68, 600)

  // Starts listening before the click, or the new window could open unnoticed.
  const detached = page.context().waitForEvent('page')
  await page.getByTestId('recbar-detach').click()
  const small = await detached
  await small.getByTestId('recbar').filter({ hasText: 'REC 0' }).waitFor()
  await small.getByTestId('recbar-stop').click()
  await page.getByText('Recording added to your timeline').waitFor()
  // Checked without a poll: the small window must already be gone when the main one reports the
  // recording.
  expect(small.isClosed()).toBe(true)
})

test('a crash costs a recording only its last two seconds', async () => {
  const app = await startProject()
  await record(app.page, 'audio')
  await app.page.getByTestId('erd-rec').filter({ hasText: 'REC 00:05' }).waitFor()
  await app.kill()

  const { page } = await startApp({ dataDir: app.dataDir, env: devices })
  await page.getByRole('option').first().dblclick()
  await takes(page, 'Voiceover').waitFor()
  const length = await takes(page, 'Voiceover').innerText()
  // The clock stood at 5 when the app was killed, and 5 - 2 leaves at least 3 seconds. Text
  // without a length gives NaN, which fails too.
  expect(Number(/00:(\d\d)/.exec(length)?.[1])).toBeGreaterThanOrEqual(3)
})

test('a take that a crash cut off comes back in its own project, beside its last edits', async () => {
  const app = await startApp({ env: devices })
  // Garden is closed again and Holiday stays open, so the take belongs to Holiday while Garden is
  // there to receive it by mistake.
  for (const name of ['Garden', 'Holiday']) {
    await newProject(app.page, name)
    await app.page.getByText('Saved just now').waitFor()
    if (name === 'Garden') await app.page.getByTestId('ave-close').click()
  }
  await record(app.page, 'audio')
  await app.page.getByTestId('erd-rec').filter({ hasText: 'REC 00:02' }).waitFor()
  // Shrinks the recorder so that the editor behind it can be used while the recording goes on.
  await app.page.getByTestId('erd-shrink').click()
  await cutOff(app.page)
  await app.page.getByRole('tab', { name: 'Text' }).click()
  await app.page.getByTestId('elp-text-title').click()
  await app.page.waitForTimeout(1000) // the title is on this device by then
  await app.kill()

  const { page } = await startApp({ dataDir: app.dataDir, env: devices })
  await page.getByRole('option').first().filter({ hasText: 'Holiday' }).waitFor() // it pushes the other aside
  await page.getByRole('option', { name: 'Garden' }).dblclick()
  await page.getByTestId('elp-record').waitFor()
  await page.waitForTimeout(2000) // takes come back a moment after the project
  // Zero would also be the answer before any take had come back, so a poll would pass at once and
  // prove nothing. Hence the fixed wait before it.
  expect(await takes(page, 'Voiceover').count()).toBe(0)
  await page.getByTestId('ave-close').click()
  await page.getByRole('option', { name: 'Holiday' }).dblclick()
  // The take is looked for only after the offered recovery has been accepted and its notice is
  // gone, so it must sit beside the recovered edits and not be replaced by them.
  await page.getByTestId('veh-recovery-accept').click()
  await page.getByTestId('veh-recovery').waitFor({ state: 'hidden' })
  await takes(page, 'Voiceover').waitFor()
})
