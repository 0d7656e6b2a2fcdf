/*
 * Follows one template through two devices that share an account: the desk saves and publishes an
 * edit, and the laptop opens it over a project of its own and fills its slot from the account's
 * files. Each step rests on the one before, as the laptop finds a slot because a clip was ticked
 * on the desk. The export is tried before and after the filling, to show that an open slot holds
 * it back. At the end the laptop's earlier project must still be listed.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { readFile } from 'node:fs/promises'
import { sharedAccount } from './devices'
import { testMedia } from './media'
import { clipsNamed, newProject } from './project'

const clips = (page: Page) => page.locator('.etl-clip')

async function newVideo(page: Page, name: string) {
  await page.setViewportSize({ width: 1440, height: 900 })
  await newProject(page, name)
  await page.getByText('Saved just now').waitFor()
}

async function addTitle(page: Page) {
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
}

async function pick(page: Page, file: string) {
  await page.getByText(file, { exact: true }).last().click()
  await page.getByRole('button', { name: 'Use this' }).click()
}

test('an edit made on one device is a template on the other, which fills it and loses nothing', async () => {
  const account = await sharedAccount()
  const film = await readFile(testMedia('timer-10s.mp4'))
  await account.upload('walk.mp4', new Uint8Array(film))
  // The desk alone is given red-2s.mp4, and the upload goes by the name walk.mp4, so a clip of
  // that name on the laptop proves that the slot took the account's file.
  const [desk, laptop] = await Promise.all([account.device({ media: ['red-2s.mp4'] }), account.device()])

  // ---- The template ----
  await newVideo(desk.page, 'Opener')
  await desk.page.getByTestId('elp-this-device').click()
  await desk.page.getByText('red-2s.mp4').first().click()
  await clipsNamed(desk.page, 'red-2s.mp4').waitFor()
  await addTitle(desk.page)
  await expect.poll(() => clips(desk.page).count()).toBe(2)
  await desk.page.getByTestId('ave-save-template').click()
  await desk.page.getByTestId('tsave-name').getByRole('textbox').fill('Season opener')
  const media = desk.page.getByTestId('tsave-row').filter({ hasText: 'red-2s.mp4' })
  await media.getByRole('checkbox').uncheck()
  // This first save is meant to be turned down: with the row unticked, the hint must appear, and
  // the same dialog is then put right and saved.
  await desk.page.getByTestId('tsave-save').click()
  await desk.page.getByText('is only on this computer. Tick it to make it a slot').waitFor()
  await media.getByRole('checkbox').check()
  await media.getByRole('textbox').fill('Your view')
  // Counted from zero, so this is the second row.
  await desk.page.getByTestId('tsave-row').nth(1).getByRole('checkbox').check()
  await desk.page.getByTestId('tsave-save').click()
  await desk.page.getByText('“Season opener” saved').waitFor()
  await desk.page.getByTestId('ave-templates').click()
  const card = desk.page.getByTestId('tcard-season-opener')
  await card.getByTestId('tcard-menu').click()
  await desk.page.getByTestId('tcard-publish').click()
  await desk.page.getByText('Published “Season opener”').waitFor()

  // ---- Used on the other device ----
  const { page } = laptop
  await newVideo(page, 'Trip')
  await addTitle(page)
  await page.getByTestId('ave-templates').click()
  await page.getByTestId('tcard-season-opener').getByRole('button').first().click()
  await page.getByTestId('tgal-text-slot-2').getByRole('textbox').fill('Above the clouds')
  await page.getByTestId('tgal-use').click()
  // Two rows were ticked, but the text was typed in before the template was used, so one slot is
  // left.
  await page.getByText('Template ready — 1 slot to fill').waitFor()
  await page.getByText('Above the clouds').first().waitFor()
  await page.getByTestId('ave-export').click()
  await page.getByText('Fill your template slots first').waitFor()

  await page.locator('.etl-slot').dblclick()
  await pick(page, 'walk.mp4')
  await page.getByText('All slots filled').waitFor()
  await clipsNamed(page, 'walk.mp4').waitFor()
  await page.getByTestId('ave-export').click()
  await page.getByText('How should the finished video look?').waitFor()
  await page.keyboard.press('Escape')
  await page.getByTestId('ave-close').click()
  await page.getByRole('option', { name: 'Trip (before the template)' }).waitFor()
})
