/*
 * Follows the preview panel out of the main window, through a restart of the app, and back again.
 * The playhead and the width of the stage's video serve as evidence throughout: `stageVideo` reads
 * them from whichever window holds the preview at that moment, and `opening` catches that window
 * as it appears.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, type RunningApp } from './app'
import { newProject } from './project'

/** The window that opens, and the name and size it has. */
async function opening(app: RunningApp, act: Promise<unknown>) {
  // The action is already under way when it is passed in, but the listener is added in the same
  // tick, before a page event can be delivered.
  const [panel] = await Promise.all([app.context.waitForEvent('page'), act])
  await panel.getByTestId('ave-panel-preview').waitFor()
  return panel
}
/**
 * Gives the playhead in whole seconds and the width of the picture, which stays 0 until the
 * video's metadata has loaded. `[2, 1280]` therefore also proves that there is a film to see.
 */
const stageVideo = (page: Page) =>
  page
    .locator('.epv-stage video')
    .first()
    .evaluate((video: HTMLVideoElement) => [Math.round(video.currentTime), video.videoWidth])

test('the preview moves to its own window, works there, and is there again after a restart', async () => {
  const app = await startApp({ media: ['timer-10s.mp4'] })
  const { page } = app
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  await page
    .getByTestId('elp-media')
    .filter({ hasText: 'timer-10s.mp4' })
    .dragTo(page.locator('.etl-track').nth(1))
  await expect.poll(() => page.locator('[data-testid^="etl-clip-"]').count()).toBe(1)
  await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.press('Shift+ArrowRight')
  await expect.poll(() => stageVideo(page)).toEqual([2, 1280])

  const panel = await opening(app, page.getByTestId('ave-float-preview').click())
  expect(await panel.title()).toBe('Preview — Video editor')
  await expect.poll(() => stageVideo(panel)).toEqual([2, 1280]) // a moved video would start anew
  await panel.keyboard.press('Shift+ArrowRight')
  await expect.poll(() => stageVideo(panel)).toEqual([3, 1280])
  await panel.keyboard.press('Control+s')
  await page.getByText('Saved just now').waitFor()
  // Finds the entry by the start of its key, since the rest of the key isn't known here.
  const keptLayout = () =>
    page.evaluate(async () => {
      const values = Object.entries(await window.tovuShell.storeRead())
      return values.find(([key]) => key.startsWith('tovu-mallo-workspace:'))?.[1]
    })
  await expect.poll(keptLayout).toContain('"pipped":true')

  await page.getByRole('tab', { name: 'Text' }).click()
  await page.getByTestId('elp-text-title').click() // so that the window closes only after a save
  const again = await app.restart()
  const restored = await opening(again, again.page.getByRole('option').first().dblclick())
  // Only the width counts here, as the playhead isn't expected to survive the restart.
  await expect.poll(() => stageVideo(restored).then(([, width]) => width)).toBe(1280)
  await restored.getByTestId('ave-float-preview').click()
  await again.page.getByTestId('ave-panel-preview').waitFor()
  // The panel's window has to close once the preview is docked, which leaves the main page alone.
  await expect.poll(() => again.context.pages().length).toBe(1)
})
