/*
 * Takes away parts of the cloud's data folder while the app is stopped, and checks that a project
 * still opens from the copy on the device. Both tests begin at home with one project that holds
 * one title, quit before they touch the disk, and restart on the same data.
 */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, type RunningApp } from './app'
import { newProject } from './project'

const tile = (page: Page) => page.getByRole('option', { name: 'Trip', exact: true })
const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')

async function withOneTitle(): Promise<RunningApp> {
  const app = await startApp()
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 800 })
  await newProject(page, 'Trip')
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await clips(page).waitFor()
  await page.getByTestId('ave-close').click()
  await tile(page).waitFor()
  return app
}

test('projects of a cloud that is gone are brought back from this device', async () => {
  const app = await withOneTitle()
  await app.quit()
  await rm(join(app.dataDir, 'cloud'), { recursive: true })
  const { page } = await app.restart()
  await page.getByTestId('veh-lost-projects-restore').click()
  await tile(page).dblclick()
  await clips(page).waitFor()
})

test('a project whose copy in the cloud is damaged goes on from the one on this device', async () => {
  const app = await withOneTitle()
  await app.quit()
  const kept = join(app.dataDir, 'cloud/files/kept')
  // An empty folder here would make the removal below prove nothing.
  expect(await readdir(kept)).not.toEqual([])
  await rm(kept, { recursive: true })
  // The folder returns empty, so its contents are lost while the rest of the cloud's data still
  // stands.
  await mkdir(kept)
  const { page } = await app.restart()
  await tile(page).dblclick()
  await page.getByTestId('veh-damaged-open').click()
  await clips(page).waitFor()
  await page.getByText('Saved just now').waitFor()
  // After the save, the project has to open again without the button for damaged copies.
  await page.reload()
  await tile(page).dblclick()
  await clips(page).waitFor()
})
