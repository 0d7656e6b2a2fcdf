/*
 * Follows animated HTML clips from the assistant's tools to the finished film. The tools create,
 * fill and render a clip over HTTP, while the application's page and the exported file show what
 * came of it. The first test reads single pixels shortly before and after a jump, to see that the
 * rendered animation keeps to the time of the film. The second moves the data folder and later
 * deletes the footage between runs; the project must be saved and the application stopped before
 * the move.
 */
import { spawnSync } from 'node:child_process'
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp, temporaryFolder } from './app'
import { connectOverHttp } from './assistantClient'
import { testMedia } from './media'

/** The colour of one pixel, as [red, green, blue]. */
function pixelOf(file: string, atS: number, x: number, y: number): number[] {
  // With -ss before -i, ffmpeg seeks in the input, and a single frame is taken from there.
  const at = ['-ss', String(atS), '-i', file, '-frames:v', '1']
  // Two by two pixels are cut out, because video usually stores colour for such blocks. As rgb24
  // that makes 12 bytes, of which the first three are the top left pixel.
  const crop = ['-vf', `crop=2:2:${x}:${y},format=rgb24`, '-f', 'rawvideo', 'pipe:1']
  // A failed run of ffmpeg gives an empty list, which matches no expected colour.
  return [...spawnSync('ffmpeg', ['-v', 'error', ...at, ...crop]).stdout.subarray(0, 3)]
}
/**
 * closeTo allows half of 10 to the power of 1.8, about 31.5, for each part. Compression shifts
 * colours a little, so equality would be too strict.
 */
const near = (colour: number[]) => colour.map(part => expect.closeTo(part, -1.8)) // within 30

/** A square that jumps to the right after half a second, drawn by whatever clock the page has. */
const jumping = `<style>
  #square { position: absolute; top: 0; width: 320px; height: 180px; background: #00f }
</style>
<div id="square"></div>
<script>
  const from = performance.now()
  function move(now) {
    square.style.left = now - from < 499 ? '0px' : '320px'
    requestAnimationFrame(move)
  }
  requestAnimationFrame(move)
</script>`

test('an animation is written, seen moving on the stage, rendered and exported', async () => {
  // The export is written below this temporary home folder, which is also given to the application
  // as HOME.
  const home = await temporaryFolder()
  const app = await startApp({ env: { HOME: home } })
  const { call, says, look } = await connectOverHttp(app.dataDir)
  await call('create_project', { name: 'Film', aspect: '16:9' })
  await call('set_canvas', { width: 640, height: 360 })
  await call('add_device_media', { path: testMedia('red-2s.mp4') })
  const { clipId } = await call<{ clipId: string }>('animate_create', { at_ms: 0, duration_ms: 1000 })
  await call('animate_set_html', { clip_id: clipId, html: jumping })

  // ---- On the stage ----
  const frame = app.page.frameLocator(`[data-testid="epv-animate-${clipId}"] iframe`)
  // On the stage the script runs by the page's own clock, so the test polls until the jump has
  // happened.
  await expect.poll(() => frame.locator('#square').evaluate(square => square.style.left)).toBe('320px')

  // ---- As footage ----
  expect((await look('animate_preview', { clip_id: clipId, at_ms: 0 })).length).toBeGreaterThan(1000)
  // 1000 ms at 30 frames a second make the 30 frames.
  expect(await says('animate_render', { clip_id: clipId })).toContain('1.0 s, 30 frames, with transparency')
  await call('set_clip_transform', { clip_id: clipId, scale: 1 })
  const film = join(home, 'film.mp4')
  await call('export_video', { destination_path: film, resolution: '720p' })
  // The 640 by 360 canvas is exported at 1280 by 720, so the square covers 640 by 360 pixels
  // there. At a height of 100, x = 300 lies in its left position and x = 900 in its right one.
  const [left, right] = [300, 900]
  // Red is the video underneath, which shows wherever the animation is transparent; blue is the
  // square.
  const [red, blue] = [near([254, 0, 0]), near([0, 0, 255])]
  // At 30 frames a second the jump falls on frame 15, at 0.5 s. The times 0.45 and 0.54 lie close
  // on either side, so an animation running by real time instead of film time would show up here.
  expect(pixelOf(film, 0.45, left, 100)).toEqual(blue)
  expect(pixelOf(film, 0.45, right, 100)).toEqual(red)
  expect(pixelOf(film, 0.54, left, 100)).toEqual(red)
  expect(pixelOf(film, 0.54, right, 100)).toEqual(blue)
})

test('footage is found after a move of the data folder, and can be made again when it is lost', async () => {
  const home = await temporaryFolder()
  const dataDir = join(home, 'data')
  const app = await startApp({ dataDir, env: { HOME: home } })
  const { call } = await connectOverHttp(dataDir)
  await call('create_project', { name: 'Film', aspect: '16:9' })
  await call('set_canvas', { width: 320, height: 180 })
  const { clipId: clip_id } = await call<{ clipId: string }>('animate_create', { duration_ms: 500 })
  await call('animate_set_html', { clip_id, html: '<b>Hello</b>' })
  await call('animate_render', { clip_id })
  await call('save_project')
  await app.quit()

  const movedTo = join(home, 'moved')
  await rename(dataDir, movedTo)
  // Starts the application on the moved folder and opens its first project, the only one the test
  // has made.
  const openAgain = async () => {
    const next = await startApp({ dataDir: movedTo, env: { HOME: home } })
    const assistant = await connectOverHttp(movedTo)
    const { projects } = await assistant.call<{ projects: { id: string }[] }>('list_projects')
    await assistant.call('open_project', { project_id: projects[0]?.id })
    return { ...next, ...assistant }
  }
  const moved = await openAgain()
  const film = moved.page.locator('.epv-stage video').first()
  // videoWidth stays 0 until the browser has read the file, so 320, the width of the canvas,
  // proves that the footage was found in its new place.
  await expect.poll(() => film.evaluate((shown: HTMLVideoElement) => shown.videoWidth)).toBe(320)
  await moved.quit()

  const renders = join(movedTo, 'renders/animate')
  // Only the rendered files go; the saved project still refers to them.
  await rm(renders, { recursive: true })
  const { page } = await openAgain()
  await page.getByTestId('ave-render-again').click()
  // Reading the folder fails until it has been made again. The empty list then keeps the poll
  // going until exactly one entry is there.
  await expect.poll(() => readdir(renders).catch(() => [])).toHaveLength(1)
  // The notice about missing media has to disappear by itself once the footage is back.
  await page.getByTestId('ave-media-health').waitFor({ state: 'hidden' })
})
