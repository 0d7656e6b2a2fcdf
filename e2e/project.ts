import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { RunningApp } from './app'

export async function newProject(page: Page, name?: string): Promise<void> {
  await page.getByRole('button', { name: 'New project' }).first().click()
  if (name) await page.getByTestId('ave-setup-name').fill(name)
  await page.getByTestId('ave-setup-create').click()
}

/** A list that is still being renewed would move them under the pointer. */
export const tilesInPlace = (page: Page) =>
  page.locator('.tv-home__nav .progress').waitFor({ state: 'detached' })

/** The timeline's clips with a text on them. */
export const clipsNamed = (page: Page, name: string) => page.locator('.etl-clip').filter({ hasText: name })

/** Exports the way the dialog proposes, up to where the video leaves for its destinations. */
export async function exportVideo(page: Page): Promise<void> {
  await renderVideo(page)
  await page.getByTestId('ave-export-confirm').click()
}

/** The finished video waits in the dialog. */
async function renderVideo(page: Page): Promise<void> {
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-export-generate').click()
  await page.getByTestId('ave-export-confirm').waitFor()
}

/** A project with a title, and its film, which nobody has saved: the small bar at home offers it. */
export async function leaveFilm(page: Page, name: string): Promise<void> {
  await newProject(page, name)
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await renderVideo(page)
  await page.keyboard.press('Escape')
  await page.getByTestId('ave-close').click()
  await page.getByTestId('ave-mini-bar').getByText('Your video is ready').waitFor()
}

/** Exports the only film of this device, and answers where it lies once all of it is there. */
export async function exportedFilm({
  page,
  savedDir,
}: Pick<RunningApp, 'page' | 'savedDir'>): Promise<string> {
  await exportVideo(page)
  await page.getByText(/^Saved “/).waitFor()
  const [name = ''] = await readdir(savedDir)
  return join(savedDir, name)
}
