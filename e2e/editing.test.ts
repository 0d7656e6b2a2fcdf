/*
 * Edits projects by mouse and keyboard and checks that the result is still there after a restart
 * or a crash. The tests count clips after each step, because a key press takes effect only a
 * little later and the next one builds on it. Several of them also make sure that letters typed
 * into a field or a title aren't taken for shortcuts, above all “s”, which cuts a clip.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { cutOff } from './cloud'
import { keptProjects } from './kept'
import { newProject } from './project'

const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')
const stageVideo = (page: Page) => page.locator('.epv-stage video:visible').first()

/** Each clip as the timeline shows it: its label, and where it lies. */
async function timelineOf(page: Page) {
  const shown = await clips(page).evaluateAll(tiles =>
    tiles.map(tile => {
      const { left, width } = (tile as HTMLElement).style
      return { label: tile.textContent?.trim(), left, width }
    }),
  )
  // Sorted by position, so that two timelines compare equal even if their elements stand in
  // another order on the page. parseFloat drops the unit from the style's value.
  return shown.sort((a, b) => parseFloat(a.left) - parseFloat(b.left))
}

test('footage is imported, cut and copied, a panel leaves and returns, and a restart finds it all', async () => {
  const app = await startApp({ media: ['timer-10s.mp4', 'red-2s.mp4'] })
  const { page } = app
  await newProject(page)
  await page.getByTestId('elp-this-device').click()
  await page.getByText('timer-10s.mp4').click()
  await expect.poll(() => clips(page).count()).toBe(1)
  // videoWidth is 0 until the footage has loaded, so this waits for a picture and not just for the
  // element.
  await expect.poll(() => stageVideo(page).evaluate((video: HTMLVideoElement) => video.videoWidth)).toBe(1280)

  const name = page.getByTestId('ave-project-name')
  await name.fill('Harbour')
  await name.pressSequentially('s') // types, and cuts nothing
  await name.press('Enter')
  // Moves away from the start of the clip, so that the cut below leaves a part on either side.
  for (let second = 0; second < 4; second++) await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.press('s')
  await expect.poll(() => clips(page).count()).toBe(2)
  await page.keyboard.press('Control+c')
  await page.getByText('Clip copied').waitFor()
  await page.keyboard.press('Control+v')
  await expect.poll(() => clips(page).count()).toBe(3)
  // Undo takes back the paste alone, from 3 clips to 2, and leaves the cut in place; redo makes
  // them 3 again.
  await page.keyboard.press('Control+z')
  await expect.poll(() => clips(page).count()).toBe(2)
  await page.keyboard.press('Control+Shift+z')
  await expect.poll(() => clips(page).count()).toBe(3)

  // The wait begins before the click and is awaited after it; otherwise the new page could open
  // before anybody listens.
  const opened = app.context.waitForEvent('page')
  await page.getByTestId('ave-float-preview').click()
  const panel = await opened
  await panel.locator('.epv-stage').waitFor()
  await panel.getByTestId('ave-float-preview').click()
  await page.locator('.epv-stage').waitFor()

  const edited = await timelineOf(page)
  await page.getByTestId('ave-close').click()
  await page.getByRole('option', { name: 'Harbours' }).waitFor()

  const again = await app.restart()
  await again.page.getByRole('option', { name: 'Harbours' }).dblclick()
  await expect.poll(() => clips(again.page).count()).toBe(3)
  expect(await timelineOf(again.page)).toEqual(edited)
  await again.page.getByText('red-2s.mp4').waitFor() // on the shelf, though not on the timeline
  await expect
    .poll(() => stageVideo(again.page).evaluate((video: HTMLVideoElement) => video.videoWidth))
    .toBe(1280)
})

test('a title is written where it is seen, and no letter is taken for a shortcut', async () => {
  const { page } = await startApp()
  await newProject(page)
  await page.getByRole('tab', { name: 'Text' }).click()
  await page.getByTestId('elp-text-title').click()
  // Typed without a click into the text, so a new title has to take the keyboard by itself. The
  // words hold the letter “s” twice, and the single clip at the end shows that neither cut it.
  await page.keyboard.type('Harbour sights')
  const title = page.locator('.epv-text')
  await expect.poll(() => title.textContent()).toBe('Harbour sights')
  // Takes the focus away from the text, so the double-click has to bring it back. It must also
  // select all the words, since “Seas” replaces them.
  await page.getByTestId('ave-undo').focus()
  await title.dblclick()
  await page.keyboard.type('Seas')
  await expect.poll(() => title.textContent()).toBe('Seas')
  expect(await clips(page).count()).toBe(1)
})

test('an edit made just before quitting is there at the next start; after a crash it is offered', async () => {
  const app = await startApp({ media: ['red-2s.mp4'] })
  const { page } = app
  await newProject(page)
  await page.getByRole('button', { name: 'Choose files' }).click()
  await page.getByTestId('elp-media').waitFor()
  await page.getByText('Saved just now').waitFor()
  await page.getByTestId('elp-media').click()
  await expect.poll(() => clips(page).count()).toBe(1)

  // Quits as soon as the clip is on the timeline, without waiting for a save. What was saved
  // before is the project with its file, but without this clip.
  const again = await app.restart()
  await again.page.getByRole('option').dblclick()
  await expect.poll(() => clips(again.page).count()).toBe(1)
  // Without a connection the cut can't reach the cloud, so after the crash only this device knows
  // of the second clip.
  await cutOff(again.page)
  await again.page.keyboard.press('Shift+ArrowRight')
  await again.page.keyboard.press('s')
  await expect.poll(() => clips(again.page).count()).toBe(2)
  const cutIn = await clips(again.page).evaluateAll(tiles =>
    tiles.map(({ dataset }) => dataset.testid?.replace('etl-clip-', '') ?? ''),
  )
  // Looks for the ids of both clips in what is kept on the device. Without this wait the kill
  // could come before the cut is stored, and there would be nothing to offer.
  const isKept = async () => {
    const kept = await keptProjects(again)
    return cutIn.every(id => kept.includes(id))
  }
  await expect.poll(isKept).toBe(true)
  await again.kill()

  const afterCrash = await startApp({ dataDir: app.dataDir })
  await afterCrash.page.getByRole('option').dblclick()
  await afterCrash.page.getByText('Unsaved changes found on this device').waitFor()
  await afterCrash.page.getByTestId('veh-recovery-accept').click()
  await expect.poll(() => clips(afterCrash.page).count()).toBe(2)
})
