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
