/*
 * Runs the application on video files that lie on the disk, and changes those files behind its
 * back. The paths come from the data directory, so three of the tests start once to learn it, copy
 * a file there and restart with TOVU_PICK_FILES naming what the picker shall answer. They then
 * check playback by address, footage after a new sign-in, a replacement of another length, and
 * pictures after the file was overwritten.
 */
import { copyFile, rm } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app'
import { testMedia } from './media'
import { newProject } from './project'

/** Jumps to a place in a granted file and plays it from there; answers where that was. */
const playAt = (page: Page, id: string, seconds: number) =>
  page.evaluate(
    async ([source, at]) => {
      const video = document.createElement('video')
      video.muted = true
      video.src = source
      await new Promise((done, fail) => {
        // The handlers may follow the source, because the browser fires these events only after
        // the running script has yielded.
        video.onloadeddata = done
        video.onerror = () => fail(new Error(video.error?.message))
      })
      // Seeking ends with an event of its own. The time is read after it and before play, since
      // playing would move it on.
      video.currentTime = at
      await new Promise(done => (video.onseeked = done))
      const time = video.currentTime
      await video.play()
      return { time, width: video.videoWidth }
    },
    [`http://media.localhost/${id}`, seconds] as const,
  )

test('a picked video plays, seeks, survives a restart and is gone when its file is', async () => {
  const first = await startApp()
  const file = join(first.dataDir, 'mine.mp4')
  await copyFile(testMedia('timer-10s.mp4'), file)
  // The restart keeps the data directory, so the file copied a moment ago is still there when the
  // picker answers with it.
  let app = await first.restart({ env: { TOVU_PICK_FILES: file } })

  const [picked] = await app.page.evaluate(() => window.tovuShell.pickLocalMedia())
  expect(picked).toMatchObject({ name: 'mine.mp4', mimeType: 'video/mp4' })
  const id = picked?.id ?? ''
  // With zero digits closeTo accepts less than half a second of difference, so a seek may land on
  // a nearby frame.
  expect(await playAt(app.page, id, 8)).toMatchObject({ width: 1280, time: expect.closeTo(8, 0) })

  app = await app.restart()
  // The id from before the restart is used again without a new pick, so the grant itself must have
  // been kept.
  expect(await playAt(app.page, id, 3)).toMatchObject({ time: expect.closeTo(3, 0) })

  await rm(file)
  const status = (address: string) => app.page.evaluate(async url => (await fetch(url)).status, address)
  // 410 means gone: the id is still known, but the file behind it is not there.
  expect(await status(`http://media.localhost/${id}`)).toBe(410)
})

test('who signs out and in again finds the footage of this device in place', async () => {
  const { page } = await startApp({ media: ['timer-10s.mp4'] })
  const stageWidth = () =>
    page
      .locator('.epv-stage video:visible')
      .first()
      .evaluate((video: HTMLVideoElement) => video.videoWidth)
  await newProject(page)
  await page.getByRole('button', { name: 'Choose files' }).click()
  await page.getByTestId('elp-media').click()
  await expect.poll(stageWidth).toBe(1280)
  await page.getByTestId('ave-close').click()

  await page.getByRole('option').waitFor()
  await page.locator('.avatar').click()
  await page.getByText('Sign out', { exact: true }).click()
  await page.getByRole('button', { name: 'Sign out without one' }).click()
  await page.getByRole('button', { name: /^Continue as / }).click()
  await page.getByRole('option').dblclick()
  // The width is 0 until a video has loaded its metadata, so 1280 shows that the footage itself is
  // back and not just an empty player.
  await expect.poll(stageWidth).toBe(1280)
})

test('what is chosen in place of missing footage is measured, to be added at its full length', async () => {
  const first = await startApp()
  const file = join(first.dataDir, 'mine.mp4')
  const other = join(first.dataDir, 'phone.mov')
  await copyFile(testMedia('timer-10s.mp4'), file)
  // Both paths are given from the start, though the second file does not exist until the first has
  // been removed.
  const { page } = await first.restart({ env: { TOVU_PICK_FILES: [file, other].join(delimiter) } })
  await newProject(page)
  await page.getByRole('button', { name: 'Choose files' }).click()
  await page.getByTestId('elp-media').click()
  await page.getByTestId('ave-close').click()
  await rm(file)
  await page.getByRole('option').dblclick()

  await copyFile(testMedia('red-2s.mp4'), other)
  await page.getByRole('button', { name: 'Locate…' }).click()
  // The first film lasts ten seconds and the new one two. Seeing 00:02 means the length was
  // measured again and not carried over.
  await page.getByTestId('elp-media').getByText('00:02').waitFor()
  await page.getByTestId('elp-media').click()
  await page.getByText('00:00.0 → 00:02.0').waitFor()
})

/** The colour of the film on the stage, on the timeline and in the library. */
const coloursOf = (page: Page) =>
  page.evaluate(async () => {
    // Scales the picture down to one pixel and compares its red with its blue. A picture that drew
    // nothing leaves the pixel at zero for both, which gives 'none', so the polls go on until
    // there is something to see.
    const colourOf = (picture: CanvasImageSource | null) => {
      const context = new OffscreenCanvas(1, 1).getContext('2d')
      if (picture) context?.drawImage(picture, 0, 0, 1, 1)
      const [red = 0, , blue = 0] = context?.getImageData(0, 0, 1, 1).data ?? []
      return red === blue ? 'none' : red > blue ? 'red' : 'blue'
    }
    const tile = document.querySelector<HTMLElement>('.ect-frame')
    const onTile = new Image()
    // The timeline shows its frame as a CSS background, which a canvas cannot draw, so the address
    // is taken out of the style and loaded as an image.
    onTile.src = /url\("(.*)"\)/.exec(tile?.style.backgroundImage ?? '')?.[1] ?? ''
    await onTile.decode().catch(() => {})
    return [
      document.querySelector<HTMLVideoElement>('.epv-stage video'),
      onTile,
      document.querySelector<HTMLImageElement>('.elp-thumb img'),
    ].map(colourOf)
  })

test('a film that was saved anew meanwhile is seen as it is when its project is opened again', async () => {
  const first = await startApp()
  const file = join(first.dataDir, 'mine.mp4')
  await copyFile(testMedia('red-2s.mp4'), file)
  const { page } = await first.restart({ env: { TOVU_PICK_FILES: file } })
  await newProject(page)
  await page.getByRole('button', { name: 'Choose files' }).click()
  await page.getByTestId('elp-media').click()
  await expect.poll(() => coloursOf(page)).toEqual(['red', 'red', 'red'])
  await page.getByTestId('ave-close').click()

  // Path and name stay the same and only the content changes, so a frame or thumbnail kept from
  // before would still be red.
  await copyFile(testMedia('blue-2s.mp4'), file)
  await page.getByRole('option').dblclick()
  await expect.poll(() => coloursOf(page)).toEqual(['blue', 'blue', 'blue'])
})
