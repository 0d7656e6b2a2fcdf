/*
 * Follows projects that are begun or opened while the cloud can't be reached. They have to stay
 * visible at home, outlive a quit or a crash, stay hidden from another person, and move to the
 * cloud once the line is back. Some tests make requests fail, while the last one leaves them
 * without an answer, which the app can't notice from an error.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { connectOverHttp } from './assistantClient'
import { cloudOf, cutOff, reconnect, routeNow } from './cloud'
import { newProject, tilesInPlace } from './project'
import { signOut, signUp } from './people'

const tile = (page: Page, name: string) => page.getByRole('option', { name, exact: true })
const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')
const onlyHere = (page: Page) => page.getByText('Only on this device')

/** A crash may take no edit older than this. */
const onDeviceWithinMs = 400

async function beginProject(page: Page, name: string) {
  // Callers break the connection first: the notice awaited below says that changes are kept on the
  // device, whereas a project that reaches the cloud shows “Saved just now”.
  await newProject(page, name)
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await clips(page).waitFor()
  await page.getByText('Changes are saved on this device').waitFor()
  // The notice alone doesn't prove that the last edit is on the disk. This pause uses up the time
  // allowed for that, so a kill straight afterwards may lose nothing.
  await page.waitForTimeout(onDeviceWithinMs)
}

async function backHome(page: Page) {
  await page.getByTestId('ave-close').click()
  // Waits for “First” whichever project was open, so a project of that name must exist already.
  await tile(page, 'First').waitFor()
}

test('projects begun without a connection stay in sight, and reach the cloud by themselves', async () => {
  const { page } = await startApp()
  await page.setViewportSize({ width: 1280, height: 800 })
  await cutOff(page)
  await beginProject(page, 'First')
  await backHome(page)
  await beginProject(page, 'Second')
  await backHome(page)
  await expect.poll(() => onlyHere(page).count()).toBe(2)
  expect(await page.getByText('Create your first project').count()).toBe(0)

  await reconnect(page)
  // Nothing is clicked after reconnecting, so the labels can only go if the projects are sent
  // without being asked for.
  await expect.poll(() => onlyHere(page).count()).toBe(0)
  expect(await page.getByText('Offline', { exact: true }).count()).toBe(0)
  for (const name of ['First', 'Second']) {
    await tile(page, name).dblclick()
    await clips(page).waitFor()
    await page.getByTestId('ave-close').click()
    await tile(page, name).waitFor()
  }
})

test.each(['a clean quit', 'a crash, a look and the way back home'])(
  'a project begun without a connection is there after %s',
  async how => {
    const app = await startApp()
    await app.page.setViewportSize({ width: 1280, height: 800 })
    await cutOff(app.page)
    await beginProject(app.page, 'First')
    if (how === 'a clean quit') {
      await backHome(app.page)
      await app.quit()
    } else await app.kill()
    // The same data folder, but a new app whose connection isn't cut, so the draft can reach the
    // cloud in this run.
    const { page } = await startApp({ dataDir: app.dataDir })
    await tile(page, 'First').waitFor()
    const notices = how === 'a clean quit' ? 0 : 1
    await expect.poll(() => page.getByText('closed unexpectedly').count()).toBe(notices)
    await tile(page, 'First').dblclick()
    await clips(page).waitFor()
    await page.getByTestId('ave-close').click()
    await expect.poll(() => onlyHere(page).count()).toBe(0)
    // Once it is in the cloud, the draft and its copy there must show as one tile and not as two.
    expect(await tile(page, 'First').count()).toBe(1)
  },
)

test('what one person began stays out of sight of the next, and is there when they come back', async () => {
  const app = await startApp()
  const { page } = app
  const cloud = cloudOf(app)
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.getByText('Let’s make something').waitFor()
  // Aborts only requests for projects, files and folders; others still get through.
  await page.route(/\/organizations\/[^/]+\/(video-editor|files|folders)/, route => route.abort())
  await beginProject(page, 'First')
  await backHome(page)
  await signOut(page)
  await reconnect(page)

  const email = 'mira@example.com'
  const password = 'Abcdefg1!'
  await signUp(page, { firstName: 'Mira', lastName: 'Lind', email, password })
  await page.keyboard.type(cloud.codeFor(email))
  await page.getByText('Let’s make something').waitFor()
  // count() doesn't wait, so the greeting above has to be there first, or an empty page would pass
  // as well.
  expect(await tile(page, 'First').count()).toBe(0)
  expect(await page.getByText('Changes are saved on this device').count()).toBe(0)

  await signOut(page)
  await page.getByRole('button', { name: /^Continue as / }).click()
  await tile(page, 'First').dblclick()
  await clips(page).waitFor()
})

test('over a line that went dead people open the next project, and assistants begin one', async () => {
  const app = await startApp()
  const { page } = app
  for (const name of ['First', 'Second']) {
    await newProject(page, name)
    await page.getByText('Saved just now').waitFor()
    await page.getByTestId('ave-close').click()
    await tile(page, name).waitFor()
  }
  let isDead = true
  // A handler that neither continues nor aborts leaves the request hanging. isDead is read anew at
  // each request, so changing it lets later ones through, while the one for “First” stays
  // unanswered.
  await routeNow(page, /\/open-project\//, route => (isDead ? undefined : route.continue()))
  await tile(page, 'First').dblclick()
  await page.getByRole('button', { name: 'Cancel' }).click()
  isDead = false
  await tile(page, 'Second').dblclick()
  await page.getByTestId('ave-project-name').waitFor()

  const { call } = await connectOverHttp(app.dataDir)
  // Goes into “Second”, which is still open, and is the clip that the last line of this test looks
  // for.
  await call('add_text', { content: 'Last words' })
  await routeNow(page, /\/api\/v1\//, () => {}) // no answer, ever
  await call('create_project', { name: 'Third' })
  // No clips shows that the assistant now works in the new project, and not in “Second” with its
  // text.
  expect(await call('describe_project')).toMatchObject({ name: 'Third', clipCount: 0 })
  await reconnect(page)
  await page.getByTestId('ave-close').click()
  await tile(page, 'Third').waitFor() // it pushes the others aside
  // A double-click while the tiles still move could open the wrong project.
  await tilesInPlace(page)
  await tile(page, 'Second').dblclick()
  await clips(page).waitFor()
})
