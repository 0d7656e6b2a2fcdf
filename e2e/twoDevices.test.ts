/*
 * Plays out what happens when one project is edited on two devices, or when a device dies with
 * edits the cloud never got. Helpers bring the devices into such a state by cutting one off,
 * editing on it and then reconnecting or killing it. The tests then walk through taking over,
 * comparing, keeping and forking. Clips are counted throughout to tell the copies apart, so the
 * number of titles each helper adds matters to the tests that use it.
 */
import type { Page, Response } from 'playwright-core'
import { expect, test } from 'vitest'
import type { RunningApp } from './app'
import { cutOff, reconnect } from './cloud'
import { sharedAccount } from './devices'
import { newProject } from './project'

const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')
const saved = (page: Page) => page.getByText('Saved just now')
const openTile = (page: Page, name: string) => page.getByRole('option', { name, exact: true }).dblclick()

async function newVideo(page: Page, name: string) {
  await newProject(page, name)
  await saved(page).waitFor()
}

async function addTitle(page: Page) {
  await page.setViewportSize({ width: 1280, height: 800 }) // with room for all tabs of the library
  // The count is taken first, so the helper also works in a project that has clips already, and it
  // returns once the new one is there.
  const before = await clips(page).count()
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await expect.poll(() => clips(page).count()).toBe(before + 1)
}

async function save(page: Page) {
  const isSave = (answer: Response) => answer.request().method() === 'PUT' && answer.ok()
  // Listening starts together with the key press; begun afterwards, it could miss a quick answer.
  // The first successful PUT on the page ends the wait.
  await Promise.all([page.waitForResponse(isSave), page.keyboard.press('Control+s')])
}

/** A device that died with a project whose second title the cloud never got. */
async function crashWithUnsavedWork(account: Awaited<ReturnType<typeof sharedAccount>>) {
  const device = await account.device()
  const { page } = device
  await newVideo(page, 'Trip')
  await addTitle(page)
  await save(page)
  // The first title is saved by now; the one added after this line stays on the device.
  await cutOff(page)
  await addTitle(page)
  // Either notice will do. Seeing one means that the page has noticed the trouble before the
  // device is killed.
  await page.getByText('the server hasn’t confirmed').or(page.getByText('Retry now')).waitFor()
  await device.kill()
  return device
}

async function twoDevices() {
  const account = await sharedAccount()
  const [desk, laptop] = await Promise.all([account.device(), account.device()])
  return { account, desk, laptop }
}

/** A project in which both devices have added a title of their own, and the desk has the right to save. */
async function driftedApart({ desk, laptop }: { desk: RunningApp; laptop: RunningApp }) {
  await newVideo(desk.page, 'Trip')
  await addTitle(desk.page)
  await save(desk.page)
  // From here the copies part. The desk adds two titles to the saved one and has three; the laptop
  // opens the cloud's copy with one, adds one and has two.
  await cutOff(desk.page)
  await addTitle(desk.page)
  await addTitle(desk.page)
  await laptop.page.reload()
  await openTile(laptop.page, 'Trip')
  await laptop.page.getByTestId('veh-held-takeover').click()
  await clips(laptop.page).waitFor()
  await addTitle(laptop.page)
  await save(laptop.page)
  // The desk may come back only after the laptop's save, or there would be no newer copy in the
  // cloud to conflict with.
  await reconnect(desk.page)
  await desk.page.getByTestId('veh-takenover-reclaim').click()
  await desk.page.getByTestId('veh-recovery').waitFor()
}

test('a project goes from one device to the other and back', async () => {
  const { desk, laptop } = await twoDevices()
  await newVideo(desk.page, 'Trip')
  await addTitle(desk.page)
  await save(desk.page)

  await laptop.page.reload()
  await openTile(laptop.page, 'Trip')
  await laptop.page.getByTestId('veh-held-takeover').click()
  // Taking over on the laptop must show on the desk without any action there.
  await desk.page.getByTestId('veh-takenover').waitFor()
  await clips(laptop.page).waitFor()
  await addTitle(laptop.page)
  await save(laptop.page)
  expect(await clips(laptop.page).count()).toBe(2)

  await desk.page.getByTestId('veh-takenover-reclaim').click() // with nothing of its own it takes up the new copy
  await expect.poll(() => clips(desk.page).count()).toBe(2)
  await laptop.page.getByTestId('veh-takenover-close').click()
  await laptop.page.getByRole('option', { name: 'Trip' }).waitFor()
})

test('of two copies that drifted apart a person plays both and keeps one', async () => {
  const { desk, laptop } = await twoDevices()
  await driftedApart({ desk, laptop })
  const opened: Page[] = []
  // The listener has to be in place before the click that opens the two windows, or their events
  // would be lost.
  desk.context.on('page', page => opened.push(page))
  await desk.page.getByTestId('veh-recovery-compare').click()
  await expect.poll(() => opened.length).toBe(2)
  // Windows are taken in the order they opened, this device's copy first. The texts awaited next
  // confirm that order.
  const [mine, cloud] = opened as [Page, Page]
  await mine.getByText('The copy on this device').waitFor()
  await cloud.getByText('The copy in the cloud').waitFor()
  expect(await clips(mine).count()).toBe(3)
  expect(await clips(cloud).count()).toBe(2)
  await clips(mine).first().click()
  await mine.getByText('This copy is read-only while you compare').waitFor()
  // Tries to delete everything in the read-only copy; the count must stay at three.
  await mine.keyboard.press('Control+a')
  await mine.keyboard.press('Delete')
  expect(await clips(mine).count()).toBe(3)
  await mine.getByTestId('epv-play').click()
  await mine.getByTestId('veh-compare-use').click()
  await mine.getByTestId('veh-adopt-go').click()
  await mine.getByText('This version is now the project').waitFor()
  // Choosing one copy must also close the window that shows the other.
  await expect.poll(() => cloud.isClosed()).toBe(true)
})

test('what a crash kept from the cloud is offered again, and both versions can live on', async () => {
  const account = await sharedAccount()
  const crashed = await crashWithUnsavedWork(account)

  // Starting on the dead device's data folder is what lets the unsaved title be found.
  const { page, context, process } = await account.device({ dataDir: crashed.dataDir })
  await page.getByText('closed unexpectedly').waitFor()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByText('Unsaved changes found on this device').waitFor()
  const windows: Page[] = []
  context.on('page', opened => windows.push(opened))
  await page.getByTestId('veh-recovery-compare').click()
  await expect.poll(() => windows.length).toBe(2)
  const [mine] = windows as [Page, Page]
  await mine.getByTestId('veh-compare-fork').click()
  // The suggested name may be filled in after the field appears, so its value is polled.
  await expect.poll(() => mine.getByTestId('veh-fork-name').getByRole('textbox').inputValue()).toBe('Trip v2')
  await mine.getByTestId('veh-fork-go').click()
  await mine.getByText('Saved as “Trip v2”').waitFor()

  // The window closes only when the last edit is in the cloud.
  await mine.route(/video-projects/, async route => {
    // Holding each matching request for 1.5 seconds makes sure that the window is asked to close
    // while the title's save is still on its way.
    await new Promise(resolve => setTimeout(resolve, 1500))
    await route.continue()
  })
  await addTitle(mine)
  // With runBeforeUnload the call doesn't wait for the window to be gone, which leaves time to see
  // the notice and then poll for the closing.
  await mine.close({ runBeforeUnload: true })
  await mine.getByText('Saving your changes…').waitFor()
  await expect.poll(() => mine.isClosed()).toBe(true)
  // A null exit code means that the application still runs after this window has closed.
  expect(process.exitCode).toBeNull()
  await page.reload()
  await openTile(page, 'Trip v2')
  await clips(page).nth(2).waitFor()
  // Two titles from before the crash and one added to the fork.
  expect(await clips(page).count()).toBe(3)
})

test('what was edited of a project that is deleted elsewhere outlives a crash, and goes on as a new one', async () => {
  const account = await sharedAccount()
  const crashed = await crashWithUnsavedWork(account)
  const { body } = await account.ask('GET', '~/files?scope=org&recursive=true')
  // The project is deleted through the account's interface while no device has it open, so the
  // restarted one meets a project that is gone.
  await account.ask('DELETE', `~/video-editor/video-projects/${body.files[0].id}`)

  const { page } = await account.device({ dataDir: crashed.dataDir })
  await page.getByText('Only on this device').waitFor()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByTestId('veh-gone-keep').click()
  await saved(page).waitFor()
  // Both titles must be there, the one that was saved and the one the cloud never got.
  expect(await clips(page).count()).toBe(2)
  await page.getByTestId('ave-close').click()
  await expect.poll(() => page.getByText('Only on this device').count()).toBe(0)
  await openTile(page, 'Trip')
  await expect.poll(() => clips(page).count()).toBe(2)
})
