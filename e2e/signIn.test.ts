/*
 * Takes one person through signing out, signing up, a second factor and two expired sessions, all
 * in a single app. The steps build on each other: the account made first is the one that signs in
 * later, and once the second factor is set up, each sign-in needs a fresh code, which `cloud`
 * hands over in place of a mailbox.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { cloudOf } from './cloud'
import { signOut, signUp } from './people'

const email = 'mira@example.com'
const password = 'Abcdefg1!'

async function signIn(page: Page) {
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.keyboard.press('Enter')
}

test('a person signs out, up, and in again with a second factor; an expired session is renewed in place', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  await page.getByText('Let’s make something').waitFor() // the first start asks nothing
  await signOut(page)

  await signUp(page, { firstName: 'Mira', lastName: 'Lind', email, password })
  await page.getByText('cloud/outbox').waitFor() // nobody mails the code
  // A wrong code comes first, to show that the form recovers and takes the right one without a
  // reload.
  await page.keyboard.type('000000')
  await page.getByText('That code is not right').waitFor()
  // Typed in lower case on purpose: the case of the letters must not matter.
  await page.keyboard.type(cloud.codeFor(email).toLowerCase())
  await page.getByRole('button', { name: 'Mira Lind' }).waitFor()

  await cloud.ask('POST', '/auth/mfa/setup-email', {})
  await signOut(page)
  // Asks for the code only when the page wants it, because each sign-in brings a new one. It
  // returns once the two-factor step has left the page.
  async function signInWithCode() {
    await signIn(page)
    await page.getByText('Enter your 8-character sign-in code.').waitFor()
    await page.keyboard.type(cloud.codeFor(email))
    await page.getByText('Two-factor').waitFor({ state: 'detached' })
  }
  await signInWithCode()

  // What a person does just when their session ends; the sign-in may lie over the page by then.
  const kept = page.getByRole('option', { name: 'Kept' })
  await page.getByRole('button', { name: 'New folder' }).first().click()
  await page.getByRole('textbox', { name: 'New folder' }).fill('Kept')
  await cloud.endSession()
  // Sent straight to the button, because a real click would wait for as long as something covers
  // it.
  await page.getByRole('button', { name: 'Create', exact: true }).dispatchEvent('click')
  await page.getByText('Your session expired.').waitFor()
  await page.locator('.v-btn--loading').first().waitFor({ state: 'detached' }) // else the folder may still be made
  await signInWithCode()
  // The half-finished dialog must still be there with its text after the renewal, and the click
  // below then really creates the folder.
  expect(await page.getByRole('textbox', { name: 'New folder' }).inputValue()).toBe('Kept')
  expect(await page.getByText('Please sign in.').count()).toBe(0)
  await page.getByRole('button', { name: 'Create', exact: true }).click()
  await kept.click()

  await cloud.addProject('Harbour', 'Kept')
  await cloud.endSession()
  // Here the action itself has to be caught up on: Harbour appears after the sign-in without
  // anybody opening the folder a second time.
  await kept.dispatchEvent('dblclick')
  await page.getByText('Your session expired.').waitFor()
  await signInWithCode()
  await page.getByRole('option', { name: 'Harbour' }).waitFor()
})
