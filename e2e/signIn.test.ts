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
  await page.keyboard.type('000000')
  await page.getByText('That code is not right').waitFor()
  await page.keyboard.type(cloud.codeFor(email).toLowerCase())
  await page.getByRole('button', { name: 'Mira Lind' }).waitFor()

  await cloud.ask('POST', '/auth/mfa/setup-email', {})
  await signOut(page)
  await signIn(page)
  await page.getByText('Enter your 8-character sign-in code.').waitFor()
  await page.keyboard.type(cloud.codeFor(email))
  await page.getByRole('button', { name: 'New folder' }).first().click()
  await page.getByRole('textbox', { name: 'New folder' }).fill('Kept')

  // From now on the cloud refuses the session, as after a change of password elsewhere.
  const refused = /\/(organizations|auth\/refresh)/
  await page.route(refused, route =>
    route.request().method() === 'OPTIONS'
      ? route.continue()
      : route.fulfill({
          status: 401,
          headers: {
            'access-control-allow-origin': 'http://app.localhost',
            'access-control-allow-credentials': 'true',
          },
        }),
  )
  await page.keyboard.press('Enter')
  await page.getByText('Your session expired.').waitFor()
  await page.locator('.v-btn--loading').first().waitFor({ state: 'detached' }) // else the folder may still be made
  await page.unroute(refused)
  await signIn(page)
  await page.getByText('Enter your 8-character sign-in code.').waitFor()
  await page.keyboard.type(cloud.codeFor(email))
  await page.getByText('Two-factor').waitFor({ state: 'detached' })
  expect(await page.getByRole('textbox', { name: 'New folder' }).inputValue()).toBe('Kept')
  await page.getByRole('button', { name: 'Create', exact: true }).click()
  await page.getByRole('option', { name: 'Kept' }).waitFor()
})
