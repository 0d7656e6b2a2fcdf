/*
 * Works through the library of projects and folders on the home page with mouse and keys. Some
 * projects are put straight into the cloud through cloudOf, while folders are made by hand with
 * createFolder. The first test is one long chain in which each step needs the names and places
 * left by the one before. The last test delays the cloud's answers to begin a project before the
 * library is ready.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { cloudOf } from './cloud'
import { newProject } from './project'

const tile = (page: Page, name: string) => page.getByRole('option', { name, exact: true })
/**
 * Reads the names at once without waiting, and only of tiles that are drawn, so wait for a tile
 * first.
 */
const names = (page: Page) => page.locator('.tile b').allInnerTexts()

async function createFolder(page: Page, name: string) {
  await page.getByRole('button', { name: 'New folder' }).first().click()
  await page.getByRole('textbox', { name: 'New folder' }).fill(name)
  await page.keyboard.press('Enter')
  await tile(page, name).waitFor()
}

async function pickFromMenu(page: Page, name: string, item: string) {
  await tile(page, name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: item }).click()
}

test('projects and folders are created, renamed, copied, moved and deleted', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  await page.getByText('Let’s make something').waitFor()
  await createFolder(page, 'Client work')
  await cloud.addProject('Intro')
  await createFolder(page, 'Archive')
  // Folders stand before projects: Intro was made after “Client work” and still comes last.
  expect(await names(page)).toEqual(['Archive', 'Client work', 'Intro'])

  await pickFromMenu(page, 'Intro', 'Rename')
  const input = page.getByRole('textbox', { name: 'Rename project' })
  // A name of spaces is refused, and the field stays open with what was typed.
  await input.fill('   ')
  await page.keyboard.press('Enter')
  await page.getByText('Give it a name.').waitFor()
  expect(await input.inputValue()).toBe('   ')
  await input.fill('Trailer')
  await page.keyboard.press('Enter')
  await tile(page, 'Trailer').click()

  await page.keyboard.press('Control+c')
  // Pasting into the same folder asks for a name and suggests one, which Enter accepts.
  await page.keyboard.press('Control+v')
  await page.getByRole('textbox', { name: 'Paste a copy' }).waitFor()
  await page.keyboard.press('Enter')
  await tile(page, 'Trailer-copy-1').waitFor()

  await tile(page, 'Trailer-copy-1').dragTo(tile(page, 'Client work'))
  await tile(page, 'Trailer-copy-1').waitFor({ state: 'detached' })
  await tile(page, 'Client work').dblclick()
  await tile(page, 'Trailer-copy-1').click()
  // The cut project has to survive leaving this folder and opening another before it is pasted.
  await page.keyboard.press('Control+x')
  await page.getByRole('button', { name: 'Back' }).click()
  await tile(page, 'Archive').dblclick()
  await page.getByText('Nothing in here yet').waitFor()
  await page.keyboard.press('Control+v')
  await tile(page, 'Trailer-copy-1').waitFor()

  await page.keyboard.press('ArrowLeft') // nothing is selected: one level up
  // Archive now holds the copy, so this deletes a folder with contents and a project in one go.
  await tile(page, 'Archive').click()
  await tile(page, 'Trailer').click({ modifiers: ['Control'] })
  await page.keyboard.press('Delete')
  await page.getByText('Folders take everything inside them.').waitFor()
  // Waits for the focus to be on Delete, so that Enter confirms.
  await page.locator('button:focus', { hasText: 'Delete' }).press('Enter')
  await tile(page, 'Archive').waitFor({ state: 'detached' })
  expect(await names(page)).toEqual(['Client work'])

  await page.getByRole('tab', { name: 'Cloud files' }).click()
  await page.getByRole('button', { name: 'Restore all' }).click()
  await page.getByText('Recycle bin').waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'Projects' }).click()
  await tile(page, 'Trailer').waitFor()
})

test('a long folder is scrolled, selected by keys and by a band', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  await page.getByText('Let’s make something').waitFor()
  await createFolder(page, 'Series')
  // Added one after another, so that Part 90 is surely the newest.
  for (let part = 1; part <= 90; part++) await cloud.addProject(`Part ${part}`, 'Series')
  await tile(page, 'Series').dblclick()
  await tile(page, 'Part 90').waitFor() // the newest comes first
  expect(await tile(page, 'Part 1').count()).toBe(0)

  await page.keyboard.press('Control+a')
  await page.getByText('90 selected').waitFor()
  // Selecting all includes tiles that aren't drawn. The arrow then goes to the end, and Part 1 can
  // only be found once the list has scrolled there.
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => tile(page, 'Part 1').getAttribute('aria-selected')).toBe('true')

  await page.getByRole('listbox').evaluate(area => area.scrollTo(0, 0))
  const first = await tile(page, 'Part 90').boundingBox()
  if (!first) throw new Error('The first tile is out of sight')
  // Starts left of the first tile, so as not to drag it, and ends in the middle of the second,
  // Part 89.
  await page.mouse.move(first.x - 6, first.y + 20)
  await page.mouse.down()
  await page.mouse.move(first.x + first.width * 1.5, first.y + 40, { steps: 4 })
  await page.mouse.up()
  await page.getByText('2 selected').waitFor()
  expect(await tile(page, 'Part 89').getAttribute('aria-selected')).toBe('true')
})

test('a first project, begun before the library stands, is in it afterwards', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  const cache = 'tovu-mallo-library-cache'
  // The library must have been set up and noted before its folders are deleted, or a late write
  // could undo the clearing below.
  await page.waitForFunction(async key => key in (await window.tovuShell.storeRead()), cache)
  const { folders } = await cloud.ask<{ folders: { id: string }[] }>('GET', '~/folders?scope=org')
  for (const { id } of folders) await cloud.ask('DELETE', `~/folders/${id}`)
  await page.evaluate(key => window.tovuShell.storeWrite(key, ''), cache)
  // The real answer is fetched at once but held back for 1.5 seconds, and “Early” is begun
  // meanwhile. The route outlasts the reload.
  await page.route(/\/folders\?/, async route => {
    const answer = await route.fetch()
    await page.waitForTimeout(1500)
    await route.fulfill({ response: answer })
  })
  await page.reload()
  await newProject(page, 'Early')
  await page.getByTestId('ave-close').click()
  await tile(page, 'Early').waitFor()
  await page.unrouteAll({ behavior: 'ignoreErrors' }) // it may be listed before the last answer comes
})
