/*
 * Takes one account through its settings in the running application, from a changed profile to its
 * deletion, with a second instance of the application as another device. Each stage needs the one
 * before it: the second device signs in with the password and the two-factor secret set up
 * earlier, and it must be in before it can be signed out from afar. An unusual surname is planted
 * in the project title, the profile and the picture, so that a search of the data folder can show
 * at the end that nothing is left.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { totpCode, totpStep } from '../cloud/accounts/totp'
import { startApp, temporaryFolder } from './app'
import { newProject } from './project'

const home = (page: Page) => page.getByText('Let’s make something').waitFor()

async function openAccount(page: Page, tab: string) {
  await page.locator('.avatar').click()
  await page.getByText('My account').click()
  await page.getByRole('tab', { name: tab }).click()
}

/** Every file below a folder that holds the text. */
function filesWith(folder: string, text: string): string[] {
  // Files are compared as bytes, so databases and pictures are searched too. Text is found only
  // where it is stored as plain UTF-8.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(path => readFileSync(path).includes(text))
}

async function makeProject(page: Page, title: string) {
  await newProject(page)
  const name = page.getByTestId('ave-project-name')
  await name.fill(title)
  await name.press('Enter')
  // Closing waits for the save, and the wait for the list entry below makes sure that the project
  // is there when this returns.
  await page.getByText('Saved just now').waitFor()
  await page.getByTestId('ave-close').click()
  await page.getByRole('option', { name: title }).waitFor()
}

test('an account’s life: password, two-factor, a second device, its revocation, the end', async () => {
  const cloudData = await temporaryFolder()
  const app = await startApp()
  const { page } = app
  await home(page)

  await makeProject(page, 'Quillfeather’s film')
  await openAccount(page, 'Profile')
  await page.getByLabel('Last name').fill('Quillfeather')
  await page.keyboard.press('Enter')
  await page.getByText('Saved.').waitFor()
  // The name stands in a comment inside the picture, so a forgotten copy of the file would turn up
  // in the same search.
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><!-- Quillfeather --></svg>'
  await page
    .locator('input[accept="image/*"]')
    .setInputFiles({ name: 'me.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(picture) })
  await page.getByText('Remove picture').waitFor()
  // The test never chose this address. It is read here for signing in on the second device and for
  // the search at the end.
  const email = await page.getByLabel('Email').inputValue()

  await page.getByRole('tab', { name: 'Password' }).click()
  await page.getByLabel('New password', { exact: true }).fill('correct horse')
  await page.getByLabel('Confirm new password').fill('correct horse')
  await page.keyboard.press('Enter')
  await page.getByText('Password set.').waitFor()

  await page.getByRole('tab', { name: 'Two-factor' }).click()
  await page.getByRole('button', { name: 'Set up' }).first().click()
  await page.getByAltText('Setup QR code').waitFor()
  // The secret is shown as 32 base32 characters of 5 bits each, 160 bits in all.
  const secret = await page.getByText(/^[A-Z2-7]{32}$/).innerText()
  // Typed without choosing a field, so the dialog has to put the focus into the code field itself.
  await page.keyboard.type('000000')
  await page.keyboard.press('Enter')
  await page.getByText('That code is not right').waitFor()
  // Remembered because the code of this step is used up by the next lines.
  const step = totpStep(Date.now())
  await page.getByLabel('Code').fill(totpCode(secret, step))
  await page.keyboard.press('Enter')
  await page.getByText('Two-factor is on.', { exact: true }).waitFor()

  // Another device, which knows the first one's cloud and nothing else.
  const apiBase = await page.evaluate(() => window.tovuShell.apiBase())
  const { page: second } = await startApp({ dataDir: cloudData, env: { TOVU_API_BASE: apiBase } })
  await second.getByLabel('Email').fill(email)
  await second.getByLabel('Password', { exact: true }).fill('correct horse')
  await second.keyboard.press('Enter')
  await second.getByText('Two-factor').waitFor()
  // If step 100 was used and the clock is still in it, the code of step 101 is sent, a little
  // ahead of time; if the clock has reached 103, that one is taken. The cloud has to accept a code
  // one step early.
  const nextStep = Math.max(step + 1, totpStep(Date.now())) // each code is good once
  await second.keyboard.type(totpCode(secret, nextStep))
  await second.getByRole('option', { name: 'Quillfeather’s film' }).waitFor()

  await page.getByRole('tab', { name: 'Devices' }).click()
  await page.getByRole('button', { name: 'Sign out everywhere else' }).click()
  await page.getByText('Signed out everywhere else.').waitFor()
  // Nothing is clicked in the second window: it has to notice the lost session by itself.
  await second.getByText('Your session expired.').waitFor()

  await page.getByRole('tab', { name: 'Sign-in history' }).click()
  await page
    .getByText(/^Signed in$/)
    .first()
    .waitFor()
  // Proves that the search finds the name while the account exists. Without this, the empty
  // results at the end could just mean that the search doesn't work.
  expect(filesWith(app.dataDir, 'Quillfeather')).not.toEqual([])

  await page.getByRole('tab', { name: 'Danger zone' }).click()
  await page.getByRole('button', { name: 'Delete account…' }).click()
  // A wrong password comes first and must leave the account in place.
  await page.getByLabel('Type your password to confirm').fill('wrong horse')
  await page.keyboard.press('Enter')
  await page.getByText('That password is not right.').waitFor()
  await page.getByLabel('Type your password to confirm').fill('correct horse')
  await page.keyboard.press('Enter')
  await page.getByText('You have been signed out.').waitFor()
  // The application is stopped before the search, so no running process is still writing to the
  // folder.
  await app.quit()
  for (const trace of ['Quillfeather', email]) expect(filesWith(app.dataDir, trace)).toEqual([])
})
