/*
 * Checks that the owner of the machine gets back in after the cloud or the stored session is
 * damaged, and after sharing the application with a second person. The first test breaks one thing
 * at a time and expects the home screen again each time. The second changes who is signed in from
 * step to step, so its order counts: the button to continue as the owner works without a password
 * until the owner sets one, and from then on the password is the only way used.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp, temporaryFolder, type RunningApp } from './app'
import { cloudOf } from './cloud'
import { signOut, signUp } from './people'
import { leaveFilm } from './project'

const home = (page: Page) => page.getByText('Let’s make something').waitFor()

/** Ends the local cloud as a crash would; the application starts it again. */
function killCloud({ process: { pid } }: RunningApp) {
  // Linux lists the children of a process here, separated by spaces: "812 813" becomes [812, 813].
  // The test therefore needs /proc.
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ').map(Number)
  // The cloud is told from the other child processes by the script name in its command line.
  const cloud = children.find(child => readFileSync(`/proc/${child}/cmdline`, 'utf8').includes('cloud.js'))
  if (!cloud) throw new Error('no cloud is running')
  // SIGKILL can't be caught, so the cloud gets no chance to finish or tidy up.
  process.kill(cloud, 'SIGKILL')
}

test('whatever happens to the session, the owner of the machine is let in', async () => {
  const dataDir = await temporaryFolder()
  let app = await startApp({ dataDir })
  await home(app.page)

  killCloud(app)
  // The fresh page can only reach the home screen once a cloud is running again.
  await app.page.reload()
  await home(app.page)

  const store = join(dataDir, 'tovu-mallo-store.json')
  // First the stored session breaks off in the middle of its JSON, then the cloud's whole folder
  // is gone. Both strike the same data folder, so the second hits what the first recovery left
  // behind.
  for (const damage of [
    () => writeFileSync(store, '{"tovu-mallo-session": "{\\"refr'),
    () => rmSync(join(dataDir, 'cloud'), { recursive: true }),
  ]) {
    // The application is stopped first, or it could write over the damage.
    await app.quit()
    damage()
    app = await startApp({ dataDir })
    await home(app.page)
  }
})

test('two people share a computer: films are their own, and the way in stays open until its owner has a password', async () => {
  const app = await startApp()
  const { page, dataDir } = app
  const cloud = cloudOf(app)
  await home(page)
  await signOut(page)
  const email = 'mira@example.com'
  const password = 'Abcdefg1!'
  await signUp(page, { firstName: 'Mira', lastName: 'Lind', email, password })
  await page.keyboard.type(cloud.codeFor(email))
  // The title is the mark by which Mira's work is recognised when she signs in again.
  await leaveFilm(page, 'Harbour')
  await signOut(page)

  await page.getByRole('button', { name: /^Continue as / }).click()
  await home(page)
  // Read as the owner: no render may be reported, although somebody else used the application just
  // before.
  expect(await page.evaluate(() => window.tovuShell.localRenderStatus())).toBeNull()
  await signOut(page)

  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.keyboard.press('Enter')
  await page.getByTestId('ave-mini-bar').getByText('Harbour').waitFor()
  await page.locator('.avatar').click()
  await page.getByText('My account').click()
  await page.getByRole('tab', { name: 'Danger zone' }).click()
  await page.getByRole('button', { name: 'Delete account…' }).click()
  await page.getByLabel('Type your password to confirm').fill(password)
  await page.keyboard.press('Enter')
  // Polled, because the deletion goes on after the key is pressed. The folder itself has to stay,
  // since reading a missing one throws.
  await expect.poll(() => readdirSync(join(dataDir, 'renders'))).toEqual([])

  await page.getByRole('button', { name: /^Continue as / }).click()
  await home(page)
  await page.locator('.avatar').click()
  await page.getByText('Sign out', { exact: true }).click()
  // This time signing out leads through a form for a new password, which closes the way in without
  // one.
  await page.getByLabel('New password', { exact: true }).fill('correct horse')
  await page.getByLabel('Confirm new password').fill('correct horse')
  await page.keyboard.press('Enter')
  await page.getByText('You have been signed out.').waitFor()
  // The owner never typed an address. The form already holds a local one, so the password alone is
  // enough for the last sign-in.
  expect(await page.getByLabel('Email').inputValue()).toMatch(/@tovu-mallo\.local$/)
  // count() answers at once without waiting, so the signed-out message has to be awaited before
  // it.
  expect(await page.getByRole('button', { name: /^Continue as / }).count()).toBe(0)
  await page.getByText('Forgot password?').click()
  // Without a mail service the page names the folder in which messages are laid down as files.
  await page.getByText('cloud/outbox').waitFor()
  await page.getByText('Back to sign in').click()
  await page.getByLabel('Password', { exact: true }).fill('correct horse')
  await page.keyboard.press('Enter')
  await home(page)
})
