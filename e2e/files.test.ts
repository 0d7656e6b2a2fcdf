/*
 * Drives the cloud file manager through its page: uploading, naming, moving, deleting, previewing,
 * searching, picking into a project and downloading. Each test starts an application of its own
 * and goes through openCloudFiles; the helpers then find tiles by name, upload, and make folders.
 * Steps within a test build on one another, because the selection, the clipboard and the open
 * folder carry over, so they can't be reordered freely. Waiting for a tile or a message to come or
 * go sets the pace, and a count that is read only once follows such a wait.
 */
import type { Page } from 'playwright-core'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { cloudOf, cutOff, reconnect } from './cloud'
import { testMedia } from './media'

/**
 * The match is on the whole text and minds capitals. Otherwise “Papers” would also find
 * “Papers_1”, and a click on two matches fails.
 */
const item = (page: Page, name: string) =>
  page.locator('[data-item]').filter({ has: page.getByText(name, { exact: true }) })
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/**
 * Returning only once this folder is listed means that the tests start from a loaded list. The
 * folder counts in later totals, such as 71 items for 70 uploads.
 */
async function openCloudFiles(page: Page) {
  await page.getByRole('tab', { name: 'Cloud files' }).click()
  await item(page, 'Video Projects').waitFor()
}

const textFile = (name: string, text: string, mimeType = 'text/plain') => ({
  name,
  mimeType,
  buffer: Buffer.from(text),
})

/**
 * Comes back as soon as the input holds the files, not when they have reached the cloud, so
 * callers wait for the tiles themselves.
 */
async function upload(page: Page, files: Parameters<ReturnType<Page['locator']>['setInputFiles']>[0]) {
  await page.locator('.file-manager input[type=file]').setInputFiles(files)
}

async function pick(page: Page, name: string, action: string) {
  await item(page, name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: action }).click()
}

/**
 * Waits for the finished tile, so it suits only folders that will be accepted; a refused one is
 * typed in by hand in the test below.
 */
async function newFolder(page: Page, name: string) {
  await button(page, 'New folder').click()
  await page.getByPlaceholder('Folder name').fill(name)
  await page.keyboard.press('Enter')
  await item(page, name).waitFor()
}

test('files are uploaded, named, moved, copied, deleted and had back', async () => {
  const app = await startApp()
  const { page } = app
  await openCloudFiles(page)
  await upload(page, [textFile('notes.txt', 'one'), textFile('plan.txt', 'two')])
  await item(page, 'notes.txt').waitFor()
  await item(page, 'plan.txt').waitFor()
  await newFolder(page, 'Papers')
  await item(page, 'Papers').click()
  // A folder pasted beside itself gets “_1”, whereas files get a number in brackets before their
  // extension.
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+v')
  await item(page, 'Papers_1').waitFor()

  // A name that is taken gets a number; Escape leaves everything as it was.
  await item(page, 'plan.txt').click()
  await page.keyboard.press('F2')
  // Differs from notes.txt only in its capital, yet counts as taken: “Notes.txt” becomes “Notes
  // (1).txt”.
  await page.getByLabel('File name').fill('Notes.txt')
  await page.keyboard.press('Enter')
  await item(page, 'Notes (1).txt').waitFor()
  // Nothing is clicked before this, so the renamed file must still be the selected one for the key
  // to open its name again.
  await page.keyboard.press('F2')
  await page.keyboard.type('nothing')
  await page.keyboard.press('Escape')
  await item(page, 'Notes (1).txt').waitFor()

  await item(page, 'notes.txt').dragTo(item(page, 'Papers'))
  await item(page, 'notes.txt').waitFor({ state: 'detached' })
  await item(page, 'Notes (1).txt').click()
  // Copied in the outer folder and pasted inside Papers, so the clipboard has to outlast opening a
  // folder. The name is free in there and stays as it is.
  await page.keyboard.press('Control+c')
  await item(page, 'Papers').dblclick()
  await item(page, 'notes.txt').waitFor()
  await page.keyboard.press('Control+v')
  await item(page, 'Notes (1).txt').waitFor()

  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  await page.getByText('2 files', { exact: true }).waitFor()
  // The question opens with Cancel focused, so Enter must delete nothing. Pressing it before the
  // focus has arrived would send the key elsewhere.
  await page.locator(':focus', { hasText: 'Cancel' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Delete Files').waitFor({ state: 'detached' })
  await item(page, 'notes.txt').waitFor()
  // Cancelling has kept both files selected, so the key asks about the same two again.
  await page.keyboard.press('Delete')
  await button(page, 'Delete').last().click()
  await page.getByText('Recycle bin: 2 files').waitFor()
  expect(await page.locator('[data-file-id]').count()).toBe(0)
  await cutOff(page)
  // The wait is set up together with the click, or a quick request could be gone before anyone
  // listened. It ends when the request is sent, whatever becomes of it, so the next check looks at
  // a real attempt.
  await Promise.all([page.waitForRequest(/recycle-bin$/), button(page, 'Restore all').click()])
  await page.getByText('Recycle bin: 2 files').waitFor() // nothing came back
  await reconnect(page)
  await button(page, 'Restore all').click()
  await item(page, 'notes.txt').waitFor()
  await pick(page, 'notes.txt', 'Duplicate')
  // Both files are back in Papers, and “Notes (1).txt” takes the number 1 whatever its capitals,
  // so the copy of notes.txt gets 2.
  await item(page, 'notes (2).txt').waitFor()
})

test('the keys alone open folders, files, projects and menus, and a click means what lay under it', async () => {
  const app = await startApp()
  const { page } = app
  await cloudOf(app).addProject('Trip')
  await openCloudFiles(page)
  await newFolder(page, 'Papers')
  await upload(page, [textFile('a.txt', 'first'), textFile('b.txt', 'second')])
  await item(page, 'a.txt').waitFor()
  await item(page, 'b.txt').waitFor()
  // Uploads select what they bring, so the clicks and keys below have to wait until none is under
  // way.
  await expect.poll(() => page.locator('.upload').count()).toBe(0)

  // The field's tile goes away with the click, which moves the files.
  await button(page, 'New folder').click()
  await page.getByPlaceholder('Folder name').waitFor()
  await item(page, 'a.txt').click()
  await page.getByPlaceholder('Folder name').waitFor({ state: 'detached' })
  expect(await item(page, 'a.txt').getAttribute('aria-selected')).toBe('true')

  await page.keyboard.press('Escape')
  // The focus is on the tab and Escape has cleared the selection. From there the left arrow has to
  // reach the last file, b.txt, which is why “second” is expected.
  await page.getByRole('tab', { name: 'Cloud files' }).focus()
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  await page.locator('.shiki').getByText('second').waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.shiki').waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'Cloud files' }).focus()
  // Four steps to the left lead past both text files to the folders, so Enter opens a folder this
  // time and Back leads out of it.
  for (const key of ['ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft', 'Enter'])
    await page.keyboard.press(key)
  await button(page, 'Back').click()
  await item(page, 'Papers').click()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByText('This action cannot be undone.').waitFor() // the bin keeps no empty folders
  await page.keyboard.press('Escape')
  await item(page, 'Video Projects').click()
  await page.keyboard.press('Enter')
  await item(page, 'Trip').click()
  await page.keyboard.press('Enter')
  // The export button belongs to the editor, so seeing it proves that Enter on the project's tile
  // opened the project.
  await page.getByTestId('ave-export').waitFor()
})

test('a refused change is told, and what it concerned stays as it was', async () => {
  const app = await startApp()
  const { page } = app
  await openCloudFiles(page)
  await newFolder(page, 'Clips')
  await newFolder(page, 'Takes')
  // The tiles are found in the list by the same locator, so the rest of this test runs in that
  // view.
  await button(page, 'List').click()
  await item(page, 'Takes').click()
  await page.keyboard.press('F2')
  // A folder is refused a name that is taken, unlike a file, which is given a number.
  await page.getByLabel('Folder name').fill('Clips')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('There is already a folder called “Clips” here.').waitFor()
  await item(page, 'Takes').waitFor()
  await cutOff(page)
  await button(page, 'New folder').click()
  await page.getByPlaceholder('Folder name').fill('Never made')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('can’t be reached').waitFor()
  // Checked after the alert, because a tile that isn't there yet would pass as well.
  await item(page, 'Never made').waitFor({ state: 'detached' })
  await reconnect(page)

  // The answer's own words are expected in the alert. Other addresses still reach the cloud.
  await page.route('**/files/bulk-delete', route => route.fulfill({ status: 500, json: { error: 'No.' } }))
  await upload(page, textFile('kept.txt', 'x'))
  await item(page, 'kept.txt').click()
  await page.keyboard.press('Delete')
  await button(page, 'Delete').last().click()
  await page.getByRole('alert').getByText('No.').waitFor()
  // The refused file has to stay selected, so that deleting can be tried again at once.
  await page.getByText('1 selected').first().waitFor()

  // Neither the end of an upload nor a refusal takes away what somebody is writing.
  const note = page.getByLabel('Note', { exact: true })
  await button(page, 'Edit the note').click()
  await note.fill('The good take')
  await upload(page, textFile('next.txt', 'x'))
  await item(page, 'next.txt').waitFor()
  // Matches addresses with one last part after “/files/”, such as a single file's. It is set only
  // after next.txt has arrived, so it concerns just the saving of the note.
  await page.route(/\/files\/[^/]+$/, route => route.fulfill({ status: 500, json: { error: 'Not now.' } }))
  await button(page, 'Save').click()
  await page.getByRole('alert').getByText('Not now.').waitFor()
  expect(await note.inputValue()).toBe('The good take')

  // Catches only addresses that end in “/files”; one with a query behind it goes through.
  await page.route(/\/files$/, route => route.fulfill({ status: 422, json: { error: 'Too odd.' } }))
  await upload(page, textFile('odd.txt', 'x'))
  // Leaves the files at once, since the refusal must be told on another tab too and has to name
  // the file.
  await page.getByRole('tab', { name: 'Projects' }).click()
  await page.getByRole('alert').filter({ hasText: 'odd.txt' }).getByText('Too odd.').waitFor()
})

test('documents are shown without running anything they bring', async () => {
  const app = await startApp()
  const { page } = app
  await openCloudFiles(page)
  // Each snippet would leave another number on the outermost window, 1 for the image, 2 for the
  // script and 3 for the drawing, so a failure names its source.
  const attack = '<img src="x" onerror="top.hacked = 1"><script>top.hacked = 2</script>'
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><script>top.hacked = 3</script></svg>`
  // The names run from a to e so that the right arrow steps through one kind of viewer after
  // another. The PDF holds HTML on purpose.
  await upload(page, [
    textFile('a.md', `# Title\n${attack}\n\n[Away](https://example.com)`, 'text/markdown'),
    textFile('b.csv', 'Name,Price\nLens,300', 'text/csv'),
    textFile('c.svg', svg, 'image/svg+xml'),
    textFile('d.pdf', `<html>${attack}</html>`, 'application/pdf'),
    textFile('e.html', attack, 'text/html'),
  ])
  await item(page, 'e.html').waitFor()
  await page.route('**/x', () => {}) // a picture that never comes holds nothing up
  await item(page, 'a.md').dblclick()
  const frame = page.frameLocator('iframe.foreign')
  await frame.getByRole('heading', { name: 'Title' }).waitFor()
  // Counted after the heading has appeared, since an empty frame would also hold none of these.
  expect(await frame.locator('script, [onerror]').count()).toBe(0)
  const address = page.url()
  await page.locator('.dialog-transition-enter-active').waitFor({ state: 'detached' }) // the frame moves until then
  await frame.getByText('Away').click()

  // The last click landed inside the frame, and the arrow keys must still turn to the next file.
  await page.keyboard.press('ArrowRight')
  await page.getByRole('cell', { name: 'Lens' }).waitFor()
  await page.keyboard.press('ArrowRight')
  await page.getByRole('img', { name: 'c.svg' }).last().waitFor()
  await page.keyboard.press('ArrowRight')
  await page.locator('iframe.pdf').waitFor()
  await page.keyboard.press('ArrowRight')
  // HTML is shown as its source, so the script's text is to be read here and not run.
  await page.locator('.shiki').getByText('top.hacked = 2').waitFor()
  // One look after all five previews covers them together, as a mark set by an earlier one would
  // still be there.
  expect(await page.evaluate(() => Reflect.get(window, 'hacked') as unknown)).toBeUndefined()
  expect(page.url()).toBe(address)
  await page.keyboard.press(' ')
  await page.locator('.shiki').waitFor({ state: 'detached' })
})

test('a long folder is searched, sorted, scrolled and marked by a band', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  await openCloudFiles(page)
  // Every file is as many bytes long as its number, from 1 to 70, which makes the order by size
  // known.
  const seed = [...Array(70).keys()].map(at => textFile(`take ${at + 1}.txt`, 'x'.repeat(at + 1)))
  await upload(page, seed)
  // Asks the cloud itself, because the page draws only part of a long list and its tiles can't be
  // counted.
  await expect
    .poll(async () => (await cloud.ask<{ files: unknown[] }>('GET', '~/files?scope=org')).files.length)
    .toBe(70)
  await page.getByText('71 items').waitFor()
  await item(page, 'take 1.txt').waitFor()
  expect(await item(page, 'take 70.txt').count()).toBe(0)

  await expect.poll(() => page.locator('.upload').count()).toBe(0)
  await page.keyboard.press('Escape') // uploads select what they bring
  await button(page, 'Sort').click()
  await page.getByRole('menuitemradio', { name: 'Size' }).click()
  // Choosing the same order again turns it round, so the largest file, take 70, comes first.
  await button(page, 'Sort').click()
  await page.getByRole('menuitemradio', { name: 'Size' }).click()
  await item(page, 'take 70.txt').waitFor()

  const first = await item(page, 'take 70.txt').boundingBox()
  if (!first) throw new Error('The first file is out of sight')
  // Starts 3 pixels outside the corner, since pressing on the tile itself would take hold of the
  // file. One and a half widths further ends in the middle of the second tile, hence two selected.
  await page.mouse.move(first.x - 3, first.y - 3)
  await page.mouse.down()
  await page.mouse.move(first.x + first.width * 1.5, first.y + 60, { steps: 4 })
  await page.mouse.up()
  await page.getByText('2 selected').first().waitFor()
  await page.keyboard.press('Escape')

  await page.getByPlaceholder('Search files...').fill('take 33')
  await page.getByText('2 items').waitFor() // the folder stays
  await item(page, 'take 33.txt').waitFor()
})

test('cloud media is picked into a project and found again from there', async () => {
  const app = await startApp()
  const { page } = app
  await cloudOf(app).addProject('Trip')
  await openCloudFiles(page)
  await upload(page, [testMedia('red-2s.mp4'), testMedia('photo.png')])
  await upload(page, textFile('words.txt', 'x'))
  await item(page, 'words.txt').waitFor()

  await item(page, 'red-2s.mp4').dblclick()
  await page.getByRole('button', { name: 'Start editing' }).click()
  await page.getByTestId('elp-cloud-media').click()
  // Everything below is looked for inside the dialog, as the page behind it may have tiles and
  // buttons with the same names.
  const picker = page.getByRole('dialog').filter({ hasText: 'Add media to the editor' })
  await picker.locator('.unusable', { hasText: 'words.txt' }).waitFor()
  for (const folder of ['Video Projects', 'Trip'])
    await picker.locator('[data-item]', { hasText: folder }).dblclick()
  await picker.getByText('These files belong to the project').waitFor()
  // Two steps back undo the two folders opened above and return to where photo.png lies.
  await picker.getByRole('button', { name: 'Back' }).click()
  await picker.getByRole('button', { name: 'Back' }).click()
  await picker.locator('[data-item]', { hasText: 'photo.png' }).click()
  await picker.getByText('1 file selected').waitFor()
  await picker.getByRole('button', { name: 'Add', exact: true }).click()
  const photo = page.locator('[data-testid=elp-media]', { hasText: 'photo.png' })
  await photo.click({ button: 'right' })
  await page.getByTestId('elp-media-reveal').click()
  // Revealing leads from the editor back to the files, so the tile may appear late and is asked
  // for repeatedly.
  await expect.poll(() => item(page, 'photo.png').getAttribute('aria-selected')).toBe('true')
})

test('a selection is saved to the device', async () => {
  const app = await startApp()
  const { page } = app
  await openCloudFiles(page)
  await upload(page, [textFile('one.txt', 'first'), textFile('two.txt', 'second')])
  await item(page, 'two.txt').waitFor()
  await item(page, 'one.txt').waitFor()
  await page.keyboard.press('Control+a')
  await button(page, 'Download').click()
  // A file that isn't there yet gives null instead of an error, so polling goes on until the whole
  // text is saved.
  const saved = (name: string) => readFile(join(app.savedDir, name), 'utf8').catch(() => null)
  await expect.poll(() => saved('one.txt')).toBe('first')
  await expect.poll(() => saved('two.txt')).toBe('second')
})
