import type { Page } from 'playwright-core'

/** From the home screen, without giving the account a password. */
export async function signOut(page: Page) {
  await page.locator('.avatar').click()
  await page.getByText('Sign out').click()
  const withoutPassword = page.getByRole('button', { name: 'Sign out without one' })
  await withoutPassword.or(page.getByText('You have been signed out.')).waitFor()
  if (await withoutPassword.isVisible()) await withoutPassword.click()
  await page.getByText('You have been signed out.').waitFor()
}

interface NewPerson {
  firstName: string
  lastName: string
  email: string
  password: string
}

/** From the sign-in, up to the question for the code that was mailed. */
export async function signUp(page: Page, { firstName, lastName, email, password }: NewPerson): Promise<void> {
  await page.getByText('Create an account').click()
  await page.getByLabel('First name').fill(firstName)
  await page.getByLabel('Last name').fill(lastName)
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.getByLabel('Confirm password').fill(password)
  await page.keyboard.press('Enter')
  await page.getByText('Confirm your email').waitFor()
}
