/*
 * Follows a project from one computer to the cloud and on to another device, through a lost
 * upload, a file handed to a stranger and a crash. The devices come from `sharedAccount`; a second
 * device is given no footage, so a picture on its stage proves that the footage travelled.
 * `newProjectWith` and `makeCloudProject` bring a device to the point where a test interferes, and
 * `colourOnStage` tells whether the film still shows.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page, Request, Response } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedAccount } from './devices'
import { keptValue } from './kept'
import { clipsNamed, exportVideo, newProject } from './project'

/** What the stage shows in the middle of its picture. */
const colourOnStage = (page: Page) =>
  page.evaluate(() => {
    const videos = [...document.querySelectorAll<HTMLVideoElement>('[data-testid="ave"] video')]
    // From ready state 2 on, a video has a picture to draw. As long as none has, the answer is
    // null, and a polling caller asks again.
    const video = videos.find(({ readyState, videoWidth }) => readyState >= 2 && videoWidth > 0)
    if (!video) return null
    const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
    const brush = canvas.getContext('2d')
    // Shrinks the whole picture into one pixel, whose colour then stands for it. A pixel of 250,
    // 0, 0 counts as red; 0, 0, 250 is `other`.
    brush?.drawImage(video, 0, 0, 1, 1)
    const [red = 0, , blue = 0] = brush?.getImageData(0, 0, 1, 1).data ?? []
    return red > 200 && blue < 60 ? 'red' : 'other'
  })

async function add(page: Page, name: string) {
  // Goes to the end of the timeline first, so that the films follow each other in the order given.
  await page.keyboard.press('End')
  await page.getByText(name).first().click()
  await clipsNamed(page, name).waitFor()
}

async function newProjectWith(page: Page, ...films: string[]) {
  await page.setViewportSize({ width: 1440, height: 900 })
  await newProject(page, 'Trip')
  await page.getByTestId('elp-this-device').click()
  for (const film of films) await add(page, film)
}

/**
 * Waits for the word that the storage suffices before it goes ahead. It returns while the uploads
 * are still running, which lets a test break them off; the caller waits for the outcome.
 */
async function makeCloudProject(page: Page) {
  await page.getByTestId('ave-save-state').click()
  await page.getByTestId('ave-make-cloud').click()
  await page.getByText('Take this project to the cloud').waitFor()
  await page.getByTestId('cloudp-storage').getByText('fits in your').waitFor()
  await page.getByTestId('cloudp-go').click()
}

test('a project on one computer moves to the cloud over a broken line, and plays on the other', async () => {
  const account = await sharedAccount()
  const [desk, laptop] = await Promise.all([
    account.device({ media: ['red-2s.mp4', 'blue-2s.mp4'] }),
    account.device(),
  ])
  const { page } = desk
  await newProjectWith(page, 'red-2s.mp4', 'blue-2s.mp4')
  await page.keyboard.press('Home')
  await expect.poll(() => colourOnStage(page)).toBe('red')

  // ---- One of the two uploads breaks off ----
  let isCut = true
  // Loses the first POST and lets the rest through: that one finds `isCut` true and sets it to
  // false, so the second upload and the later retry pass. Other methods leave `isCut` as it is.
  await page.route(/\/organizations\/[^/]+\/files$/, route => {
    const isLost = isCut && route.request().method() === 'POST'
    isCut &&= !isLost
    return isLost ? route.abort() : route.continue()
  })
  await makeCloudProject(page)
  await page.getByText('1 uploaded · 1 didn’t').waitFor()
  // Asked once, without polling: the picture may not even drop out for a moment while half of the
  // footage is in the cloud.
  expect(await colourOnStage(page)).toBe('red')

  await page.getByTestId('ave-save-state').click()
  await page.getByRole('button', { name: 'Retry', exact: true }).click()
  await page.getByTestId('ave-cloud-status').getByText('Everything is in the cloud').waitFor()
  await page.keyboard.press('Escape')
  expect(await colourOnStage(page)).toBe('red')
  await page.getByTestId('ave-close').click()

  // ---- The other computer has all of it ----
  const other = laptop.page
  await other.setViewportSize({ width: 1440, height: 900 })
  // This page was loaded before the project existed in the cloud, so it fetches its list afresh.
  await other.reload()
  await other.getByRole('option', { name: 'Trip', exact: true }).dblclick()
  await clipsNamed(other, 'blue-2s.mp4').waitFor()
  await expect.poll(() => colourOnStage(other)).toBe('red')
  await exportVideo(other)
  await expect.poll(() => readdir(laptop.savedDir)).toEqual(['Trip.mp4'])
})

test('somebody else opens the file of a public project with its footage, and keeps it as a project', async () => {
  const account = await sharedAccount()
  const { page, savedDir } = await account.device({ media: ['red-2s.mp4'] })
  await newProjectWith(page, 'red-2s.mp4')
  await page.getByTestId('ave-visibility').click()
  await page.getByTestId('ave-visibility-public').click()
  await page.getByText('1 file is only on this device').waitFor()
  await makeCloudProject(page)
  await page.getByText('This is now a cloud project').waitFor()
  await page.getByTestId('ave-close').click()
  await page.getByRole('option', { name: 'Trip', exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Download' }).click()
  await expect.poll(() => readdir(savedDir)).toEqual(['Trip.tmvx'])

  const { page: other } = await account.strangersDevice({ open: [join(savedDir, 'Trip.tmvx')] })
  await other.getByText('1 clip(s) copied into your files').waitFor()
  await expect.poll(() => colourOnStage(other)).toBe('red')
  await other.getByTestId('ave-project-name').fill('Our trip')
  await other.keyboard.press('Enter')
  await other.getByText('Saved just now').waitFor()
  await other.getByTestId('ave-close').click()
  await other.getByRole('option', { name: 'Our trip', exact: true }).waitFor()
  // The renamed project is the sole tile, so no `Trip` was left beside it.
  expect(await other.locator('.tile b').allInnerTexts()).toEqual(['Our trip'])
})

test('an upload that a crash broke off goes on with what is missing at the next start', async () => {
  const account = await sharedAccount()
  const crashed = await account.device({ media: ['timer-40s.mp4'] })
  await newProjectWith(crashed.page, 'timer-40s.mp4')
  // Of the three parts two arrive; the last one never gets away.
  await crashed.page.evaluate(() => {
    // The number of a part is known from the address in `open`, but holding it back happens in
    // `send`, so the set carries the mark from one to the other. A held request gets neither
    // answer nor error, and the page goes on waiting. The change lives in this page and is gone
    // after the restart.
    const { open, send } = XMLHttpRequest.prototype
    const held = new WeakSet<XMLHttpRequest>()
    XMLHttpRequest.prototype.open = function (method: string, url: string | URL) {
      if (/\/uploads\/[^/]+\/3\?/.test(String(url))) held.add(this)
      open.call(this, method, url, true)
    }
    XMLHttpRequest.prototype.send = function (body) {
      if (!held.has(this)) send.call(this, body)
    }
  })
  const arrived: number[] = []
  crashed.page.on('requestfinished', request => arrived.push(...partOf(request)))
  await makeCloudProject(crashed.page)
  // Parts may finish in either order, hence the sorting.
  await expect.poll(() => arrived.sort()).toEqual([1, 2])
  const isSave = (answer: Response) => /video-projects/.test(answer.url()) && answer.ok()
  // The wait is set up before the key is pressed, or a quick answer could be missed.
  await Promise.all([crashed.page.waitForResponse(isSave), crashed.page.keyboard.press('Control+s')])
  const noted = async () => (await keptValue(crashed, 'tovu-upload-sessions-v1')).match(/"partNumber":\d/g)
  // A part that arrived but was not yet noted on disk would be sent again after the crash, so the
  // kill has to wait for both notes. Without a match `noted` gives null, which fails the check and
  // is polled again.
  await expect.poll(noted).toHaveLength(2)
  await crashed.kill()

  const { page } = await account.device({ dataDir: crashed.dataDir })
  const sent: number[] = []
  // Counts parts as they are sent, not as they arrive, so a needless second try of part 1 or 2
  // would show as well.
  page.on('request', request => sent.push(...partOf(request)))
  await page.getByRole('option', { name: 'Trip', exact: true }).dblclick()
  await page.getByText('This is now a cloud project').waitFor()
  expect(sent).toEqual([3])
})

/** The number of the part that a request sends, if it sends one. */
function partOf(request: Request): number[] {
  // A PUT to `/uploads/abc/3?x=1` gives `[3]`. Any other request gives an empty list, which adds
  // nothing when the callers spread it into `push`.
  const part = request.method() === 'PUT' && /\/uploads\/[^/]+\/(\d+)\?/.exec(request.url())?.[1]
  return part ? [Number(part)] : []
}
