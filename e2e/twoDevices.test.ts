import type { Page, Response } from 'playwright-core'
import { expect, test } from 'vitest'
import type { RunningApp } from './app'
import { sharedAccount } from './devices'

const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')
const saved = (page: Page) => page.getByText('Saved just now')
const openTile = (page: Page, name: string) => page.getByRole('option', { name, exact: true }).dblclick()
const shot = (page: Page, name: string) => page.screenshot({ path: `/tmp/w11/shots/${name}.png` })

async function newVideo(page: Page, name: string) {
  await page.getByRole('button', { name: 'New project' }).first().click()
  await page.getByTestId('ave-setup-name').fill(name)
  await page.getByTestId('ave-setup-create').click()
  await saved(page).waitFor()
}

async function addTitle(page: Page) {
  const before = await clips(page).count()
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await expect.poll(() => clips(page).count()).toBe(before + 1)
}

async function save(page: Page) {
  const isSave = (answer: Response) => answer.request().method() === 'PUT' && answer.ok()
  await Promise.all([page.waitForResponse(isSave), page.keyboard.press('Control+s')])
}

/** The page can't reach the cloud; the device itself goes on working. */
const cutOff = (page: Page) => page.route(/\/api\/v1\//, route => route.abort())
const reconnect = (page: Page) => page.unrouteAll()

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
  await cutOff(desk.page)
  await addTitle(desk.page)
  await addTitle(desk.page)
  await laptop.page.reload()
  await openTile(laptop.page, 'Trip')
  await laptop.page.getByTestId('veh-held-takeover').click()
  await clips(laptop.page).waitFor()
  await addTitle(laptop.page)
  await save(laptop.page)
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
  await shot(desk.page, 'recovery')
  const opened: Page[] = []
  desk.context.on('page', page => opened.push(page))
  await desk.page.getByTestId('veh-recovery-compare').click()
  await expect.poll(() => opened.length, { timeout: 20_000 }).toBe(2)
  const [mine, cloud] = opened as [Page, Page]
  await mine.getByText('The copy on this device').waitFor()
  await cloud.getByText('The copy in the cloud').waitFor()
  await shot(mine, 'compare-mine')
  await shot(cloud, 'compare-cloud')
  expect(await clips(mine).count()).toBe(3)
  expect(await clips(cloud).count()).toBe(2)
  await mine.getByTestId('veh-compare-use').click()
  await mine.getByTestId('veh-adopt-go').click()
  await mine.getByText('This version is now the project').waitFor()
  await shot(mine, 'adopted')
  await expect.poll(() => cloud.isClosed()).toBe(true)
})
