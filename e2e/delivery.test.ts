/*
 * Drives the export dialog, and at the end the music shelf, against a cloud that the tests steer.
 * The first three tests and the last share a mutable state object with that cloud: they set the
 * jobs' progress, refusals and lost answers in it, and read from it which orders and posts
 * arrived. A cloud render gets no further by itself here, so a test has to set its status or call
 * finish before it can expect a video. The fourth test exports without cloud rendering and breaks
 * the upload in the page instead.
 */
import { readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { routeNow } from './cloud'
import { sharedAccount } from './devices'
import { makersCloud } from './makersCloud'
import { testMedia } from './media'
import { newProject } from './project'

/** An application on a cloud that renders and publishes, with a project that holds a title. */
async function titledProject(name: string) {
  const account = await sharedAccount()
  const cloud = await makersCloud(account.apiBase)
  // Two accounts that can be posted to, and one that needs a new sign-in, which the first test
  // expects to find disabled.
  cloud.state.accounts.push(
    { id: 'tube', platform: 'youtube', name: 'Northbound Trips' },
    { id: 'book', platform: 'facebook', name: 'Northbound' },
    { id: 'old', platform: 'tiktok', name: 'Old account', healthStatus: 'requires_reauth' },
  )
  // This address replaces the one that device() would set, because it spreads options.env last.
  // The session still comes from a login at the shared account's cloud.
  const app = await account.device({ env: { TOVU_API_BASE: cloud.apiBase } })
  const { page } = app
  await page.setViewportSize({ width: 1280, height: 800 })
  await newProject(page, name)
  await page.getByTestId('elp-tab-text').click()
  await page.getByText('Title', { exact: true }).first().click()
  await page.locator('[data-testid^="etl-clip-"]').waitFor()

  /** The render ends with this footage as its video. */
  async function finish(jobId: string) {
    // Real footage is uploaded to the account, so the finished job leads to a video that can be
    // played, saved and posted. With an unknown jobId, Object.assign fills a throwaway object and
    // no job changes.
    const film = new Uint8Array(readFileSync(testMedia('red-2s.mp4')))
    const { id: orgFileId, streamPath } = await account.upload('render.mp4', film)
    const job = cloud.state.jobs.find(({ id }) => id === jobId)
    Object.assign(job ?? {}, { status: 'done', progress: 100, orgFileId, streamPath, outputSeconds: 2 })
  }
  return { account, app, page, state: cloud.state, finish }
}

async function renderInCloud(page: Page) {
  // Leaves the dialog at the choice of destinations. The callers pick those and start the render
  // themselves.
  await page.getByTestId('ave-export').click()
  await page.getByTestId('ave-render-target-cloud').click()
  await page.getByTestId('ave-export-next').click()
}

const stage = (page: Page) => page.getByTestId('ave-progress-stage')

test('a cloud render is saved and posted, and what failed is sent again without the rest', async () => {
  const { account, app, page, state, finish } = await titledProject('Above the clouds')
  await renderInCloud(page)
  await page.getByTestId('ave-dest-device').check()
  await page.getByTestId('ave-dest-social-tube').click()
  await page.getByTestId('ave-dest-social-book').click()
  expect(await page.getByTestId('ave-dest-social-old').locator('input').isDisabled()).toBe(true)
  await page.getByTestId('ave-dest-desc-tube').fill('Three days, two passes.')
  await page.getByTestId('ave-cover-frame').click()
  await page.getByAltText('Cover preview').waitFor()

  await page.getByTestId('ave-export-generate').click()
  await page.getByText('Waiting in line — #2').waitFor()
  state.isExpired = true // a session may end during a long render
  // This text stands only in the cloud's job, so seeing it shows that the app went on asking after
  // its session had ended.
  Object.assign(state.jobs[0] ?? {}, { status: 'rendering', progress: 42, stage: 'Rendering the picture' })
  await stage(page).getByText('Rendering the picture').waitFor()
  expect(state.orders[0]).toMatchObject({ projectName: 'Above the clouds', payload: { width: 1920 } })
  await finish('job-1')

  // Refusals go by account id and must be set before publishing. Here “tube” fails while “book”
  // goes through, which leaves a delivery that is partly done.
  state.refusing.tube = 'No more uploads today.'
  await page.getByRole('button', { name: 'Export & publish' }).click()
  await page.getByText('No more uploads today.').waitFor()
  for (const line of [
    'Saved “Above the clouds - copy.mp4” to this computer',
    'Saved “Above the clouds - copy.mp4” to your files',
    'Published to Northbound',
  ])
    await page.getByText(line).waitFor()

  state.refusing = {}
  await page.getByTestId('ave-export-again').click()
  await page.getByText('All done!').waitFor()
  // The first post names both accounts and the second only the refused one, so “book” doesn't get
  // the video twice.
  expect(state.posts.map(post => post.destinations.map(({ socialAccountId }) => socialAccountId))).toEqual([
    ['tube', 'book'],
    ['tube'],
  ])
  // One saved file here, and one uploaded file of that name below, show that trying again repeated
  // neither of the steps that had worked.
  expect(await readdir(app.savedDir)).toEqual(['Above the clouds - copy.mp4'])
  const { body } = await account.ask('GET', '~/files?recursive=true&scope=org')
  const names = body.files.map((file: { displayName: string }) => file.displayName)
  expect(names.filter((name: string) => name === 'Above the clouds - copy.mp4')).toHaveLength(1)
})

test('what is ordered or posted without an answer is not done twice', async () => {
  const { page, state, finish } = await titledProject('Once only')
  await renderInCloud(page)
  await page.getByTestId('ave-dest-social-tube').click()
  // From here on orders still reach the cloud and are recorded, but the app hears nothing back.
  state.isLosingAnswers = true
  await page.getByTestId('ave-export-generate').click()
  await page.getByText('Waiting in line — #2').waitFor() // the list of renders told that it has begun
  state.isLosingAnswers = false
  // Counts different ids, not orders: two orders with the same requestId still give a set of size
  // 1, while a fresh id for the repeat would give 2.
  expect(new Set(state.orders.map(({ requestId }) => requestId)).size).toBe(1) // the browser itself may repeat
  for (const { id } of state.jobs) await finish(id)

  state.isLosingAnswers = true
  await page.getByRole('button', { name: 'Export & publish' }).click()
  await page.getByText('the video may be out already').waitFor()
  // How many posts went out without an answer isn't fixed, so the count is taken here. Trying
  // again must add exactly one: after 1 it is 2, after 2 it is 3. The shared requestId marks them
  // all as the same post.
  const tries = state.posts.length
  state.isLosingAnswers = false
  await page.getByTestId('ave-export-again').click()
  await page.getByText('All done!').waitFor()
  expect(state.posts).toHaveLength(tries + 1)
  expect(new Set(state.posts.map(({ requestId }) => requestId)).size).toBe(1)
})

test('cloud renders go on when the project is closed, and can be cancelled and tried again', async () => {
  const { page, state, finish } = await titledProject('Harbour')
  await renderInCloud(page)
  await page.getByTestId('ave-export-generate').click()
  await page.getByText('Waiting in line — #2').waitFor()
  await page.getByTestId('ave-progress-cancel').click()
  await page.getByTestId('ave-abort-confirm').click()
  await expect.poll(() => state.jobs[0]?.status).toBe('canceled')

  await page.getByTestId('ave-export-generate').click()
  // The cancelled job stays in the list, so the new order is its second entry, job-2, and its card
  // has the test id ave-job-job-2.
  await expect.poll(() => state.jobs.length).toBe(2)
  const [, second] = state.jobs
  Object.assign(second ?? {}, { status: 'failed', errorMessage: 'A clip is missing.' })
  await page.getByRole('alert').getByText('A clip is missing.').waitFor()
  await page.keyboard.press('Escape')

  const queue = page.getByTestId('ave-cloud-queue')
  await queue.click()
  await page.getByTestId('ave-job-job-2').getByRole('button', { name: 'Retry' }).click()
  await page.getByTestId('ave-job-job-2').getByText('Waiting').waitFor()
  // Two jobs are known by now, but the number counts only the one that waits again, not the
  // cancelled one.
  await expect.poll(() => queue.innerText()).toBe('1')
  await page.keyboard.press('Escape')

  // The project is closed before the render ends, so the news has to reach the small bar without
  // an open editor.
  await page.getByTestId('ave-close').click()
  await page.getByTestId('ave-mini-bar').getByText('Harbour').waitFor()
  await finish('job-2')
  await page.getByTestId('ave-mini-bar').getByText('Your video is ready').waitFor()
  await page.getByTestId('ave-mini-bar').click()
  const video = page.getByTestId('ave-export-preview-video')
  // A video's duration is NaN until its metadata has loaded, hence the poll. With 0 digits,
  // toBeCloseTo accepts anything less than half a second away from 2.
  await expect.poll(() => video.evaluate(element => (element as HTMLVideoElement).duration)).toBeCloseTo(2, 0)
})

test('a video goes to a folder and to this computer, and an upload that failed is sent again by itself', async () => {
  const account = await sharedAccount()
  await account.ask('POST', '~/folders', { scope: 'org', name: 'Brand films' })
  const { page, savedDir } = await account.device({ media: ['red-2s.mp4'] })
  await newProject(page, 'Ridge')
  await page.getByTestId('elp-this-device').click()
  await page.getByText('red-2s.mp4').click()
  await page.locator('[data-testid^="etl-clip-"]').waitFor()

  await page.getByTestId('ave-export').click()
  // This device talks to the shared cloud directly, and there the cloud can't be chosen as the
  // place to render.
  expect(await page.getByTestId('ave-render-target-cloud').isDisabled()).toBe(true)
  await page.getByTestId('ave-export-next').click()
  await page.getByTestId('ave-dest-blocked').getByText('Publishing to social accounts needs').waitFor()
  await page.getByTestId('ave-dest-files').check()
  await page.getByTestId('ave-dest-filename').fill('Ridge, final')
  await page.getByTestId('ave-dest-folder').click()
  await page.getByRole('option', { name: 'Brand films' }).click()
  await page.getByTestId('lp-confirm').click()
  await page.getByTestId('ave-export-generate').click()

  const uploads = /\/organizations\/[^/]+\/files$/
  // Only the POST that uploads is broken. Other requests to the same path, such as reading the
  // list, go on.
  await routeNow(page, uploads, route =>
    route.request().method() === 'POST' ? route.abort() : route.continue(),
  )
  await page.getByTestId('ave-export-confirm').click()
  await page.getByText('Partly done').waitFor()
  // Has to come before the next try, or that upload would be aborted as well.
  await page.unroute(uploads)
  await page.getByTestId('ave-export-again').click()
  await page.getByText('Uploaded “Ridge, final.mp4” to your files').waitFor()
  await page.getByText('Saved “Ridge, final.mp4” to this computer').waitFor()
  expect(await readdir(savedDir)).toEqual(['Ridge, final.mp4'])

  // The uploaded file names its folder only by id, so the folders are fetched too and the id is
  // traced back to the name picked in the dialog.
  const { folders } = (await account.ask('GET', '~/folders?scope=org')).body
  const { files } = (await account.ask('GET', '~/files?scope=org&recursive=true')).body
  const film = files.find((file: { displayName: string }) => file.displayName === 'Ridge, final.mp4')
  expect(folders.find((folder: { id: string }) => folder.id === film.folderId).name).toBe('Brand films')
})

test('music is found by words and moods, read in pages, heard and put on the timeline', async () => {
  const { account, page, state } = await titledProject('Song')
  const tone = new Uint8Array(readFileSync(testMedia('tone-3s.mp3')))
  const { streamPath: streamUrl } = await account.upload('tone.mp3', tone)
  // The numbers below follow from this list: 50 tracks make a page of 40 and one of 10, the 25
  // with an odd index are calm, and only number 49 is by Ada Finch. As 49 is odd, the search for
  // “ada” finds it while the calm filter is still on.
  state.tracks = Array.from({ length: 50 }, (_, index) => ({
    trackId: `track-${index}`,
    name: `Song ${index}`,
    artist: index === 49 ? 'Ada Finch' : 'North Pier',
    moods: [index % 2 ? 'calm' : 'epic'],
    durationSeconds: 3,
    license: 'CC BY',
    streamUrl,
  }))
  await page.getByTestId('elp-tab-music').click()
  await page.getByLabel('Search music').fill('song')
  const tracks = page.getByTestId('elp-track')
  await expect.poll(() => tracks.count()).toBe(40)
  await page.getByLabel('Go to page 2').click()
  await expect.poll(() => tracks.count()).toBe(10)
  await page.getByRole('button', { name: 'calm' }).click()
  // The second page was open until now. Since 25 tracks fit on one page, the filter has to lead
  // back to the first.
  await expect.poll(() => tracks.count()).toBe(25)
  await page.getByLabel('Search music').fill('ada')
  await expect.poll(() => tracks.allInnerTexts()).toEqual([expect.stringContaining('Song 49')])

  await page.getByRole('button', { name: 'Play Song 49' }).click()
  await page.getByRole('button', { name: 'Stop Song 49' }).click()
  await page.getByRole('button', { name: 'Add Song 49' }).click()
  // The title that titledProject placed is the first clip, and the song is the second.
  await expect.poll(() => page.locator('[data-testid^="etl-clip-"]').count()).toBe(2)
})
