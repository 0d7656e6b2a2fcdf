import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** Plain JavaScript, since the test runner's configuration loads it. */

const run = promisify(execFile)
const folder = 'dist/test-media'
/** Test pages run side by side and may want the same clip at once. @type {Map<string, Promise<string>>} */
const asked = new Map()

/**
 * Each frame shows its own number: as bright and dark columns above, to be read, and in digits below.
 *
 * @param {import('./footage').Footage} footage
 */
function pictureFilter({ hue = [128, 128], frameBits }) {
  const bit = `mod(floor(N/pow(2,floor(X/(W/${frameBits})))),2)`
  const code = `if(lt(Y,H*0.6),if(${bit},215,40),120)`
  const digits = `drawtext=text='%{frame_num}':fontsize=h/3:x=(w-tw)/2:y=h*0.64:fontcolor=white`
  return `geq=lum='${code}':cb=${hue[0]}:cr=${hue[1]},${digits}`
}

/**
 * Makes a clip with FFmpeg, once for each request, and answers its address on the test server.
 *
 * @param {unknown} _context
 * @param {import('./footage').Footage} footage
 */
export function makeFootage(_context, footage) {
  const name = createHash('sha1').update(JSON.stringify(footage)).digest('hex').slice(0, 12)
  const clip = asked.get(name) ?? makeClip(name, footage)
  asked.set(name, clip)
  return clip
}

/**
 * @param {string} name
 * @param {import('./footage').Footage} footage
 */
async function makeClip(name, footage) {
  const { seconds, width, height, fps = 30, keyframeEvery = 30, codec = 'libx264' } = footage
  const file = join(folder, `${name}.mp4`)
  if (existsSync(file)) return `/${file}`

  mkdirSync(folder, { recursive: true })
  const unfinished = join(folder, `${name}.${process.pid}.mp4`)
  // The pictures are drawn small and scaled up, since FFmpeg computes each pixel.
  const smallHeight = 2 * Math.round((160 * height) / width)
  await run('ffmpeg', [
    ...['-v', 'error', '-y', '-f', 'lavfi', '-i', `color=gray:s=320x${smallHeight}:r=${fps}:d=${seconds}`],
    ...['-f', 'lavfi', '-i', `sine=440:d=${seconds}`],
    ...['-vf', `${pictureFilter(footage)},scale=${width}:${height}:flags=neighbor`],
    ...['-c:v', codec, '-pix_fmt', 'yuv420p', '-g', String(keyframeEvery), '-preset', 'veryfast'],
    ...['-c:a', 'aac', '-movflags', '+faststart', unfinished],
  ])
  renameSync(unfinished, file)
  return `/${file}`
}

/**
 * Answers an address of another origin with a page, as the shell would.
 *
 * @param {import('vitest/node').BrowserCommandContext} context
 * @param {string} url
 * @param {string} html
 * @param {string} policy
 */
export async function servePage({ page }, url, html, policy) {
  const headers = { 'content-type': 'text/html', 'content-security-policy': policy }
  await page.context().route(url, route => route.fulfill({ body: html, headers }))
}
