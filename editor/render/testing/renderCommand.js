import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { copyFonts } from '../../../fonts/copy.js'

/** Plain JavaScript, since the test runner's configuration loads it. */

const run = promisify(execFile)
const media = 'dist/test-media'
/** Browsers would turn the colours of a tagged PNG into others. */
const plain = 'setparams=color_primaries=unknown:color_trc=unknown'
/** The pictures are small, and many tests run at once: more threads would only wait for each other. */
const oneThread = ['-threads', '1']

/**
 * Renders some frames of a plan that a page has prepared, and answers them as base64 PNGs in the order asked for. Media
 * are files of the test server.
 *
 * @param {import('vitest/node').BrowserCommandContext} context
 * @param {import('../../../bridge/renderPlan').RenderPlan} plan
 * @param {number[]} frames
 */
export async function renderFrames({ project }, plan, frames) {
  /** @type {typeof import('../../../media/ffmpegVersion')} */
  const { graphFromFile } = await project.import(resolve('media/ffmpegVersion.ts'))
  const folder = await mkdtemp(join(tmpdir(), 'tovu-frames-'))
  try {
    const files = plan.sources.map(({ url }, i) =>
      url ? resolve(`.${decodeURI(url)}`) : join(folder, `${i}.png`),
    )
    for (const [i, { data }] of plan.sources.entries()) {
      if (data) await writeFile(files[i] ?? '', data, 'base64')
    }
    for (const { id, cube } of plan.luts ?? []) await writeFile(join(folder, `${id}.cube`), cube)

    let first = 0
    /** @type {Map<number, string>} */
    const pictures = new Map()
    const chunks = plan.chunks.map((chunk, i) => {
      const start = first
      first += chunk.frames
      const wanted = [...new Set(frames)].filter(frame => frame >= start && frame < first)
      return { chunk, i, start, wanted: wanted.sort((a, b) => a - b) }
    })
    await Promise.all(
      chunks.map(async ({ chunk, i, start, wanted }) => {
        if (wanted.length === 0) return
        const graph = chunk.filterComplex.replace(/\{\{lut:([^}]*)\}\}/g, '$1.cube')
        const chosen = wanted.map(frame => `eq(n,${frame - start})`).join('+')
        const shown = `scale=in_color_matrix=bt709:in_range=tv:flags=accurate_rnd+full_chroma_int,format=rgb24,${plain}`
        await writeFile(join(folder, `graph-${i}`), `${graph};${chunk.out}select='${chosen}',${shown}[shown]`)
        const inputs = chunk.inputs.flatMap(
          ({ source, seekS = 0, durS = 0, loopImage, animated, decoder }) => [
            ...oneThread,
            ...(loopImage ? ['-loop', '1', '-framerate', String(plan.fps)] : ['-ss', String(seekS)]),
            ...(decoder ? ['-c:v', decoder] : []),
            ...(animated ? ['-ignore_loop', '0'] : []),
            ...['-t', String(durS), '-i', files[source] ?? ''],
          ],
        )
        const picked = ['-fps_mode', 'passthrough', '-frames:v', String(wanted.length), `shown-${i}-%d.png`]
        const graphOf = [...(await graphFromFile('ffmpeg', `graph-${i}`)), '-map', '[shown]']
        const quietly = ['-v', 'error', '-filter_complex_threads', '1']
        await run('ffmpeg', [...quietly, ...inputs, ...graphOf, ...picked], { cwd: folder })
        for (const [place, frame] of wanted.entries()) {
          pictures.set(frame, await readFile(join(folder, `shown-${i}-${place + 1}.png`), 'base64'))
        }
      }),
    )
    return frames.map(frame => pictures.get(frame) ?? '')
  } finally {
    await rm(folder, { recursive: true })
  }
}

/**
 * Makes a clip from a picture source of FFmpeg, once, and answers its address on the test server.
 *
 * @param {unknown} _context
 * @param {string} name
 * @param {string} source
 * @param {string[]} options
 */
export function makeFilm(_context, name, source, options = []) {
  const colours = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709']
  return makeMedia(_context, name, [
    ...['-f', 'lavfi', '-i', source, '-f', 'lavfi', '-i', 'anullsrc', '-shortest'],
    ...['-vf', 'scale=out_color_matrix=bt709:out_range=tv,format=yuv420p', ...colours],
    ...['-c:v', 'libx264', '-qp', '6', '-preset', 'veryfast', '-g', '15', '-bf', '0', ...options],
  ])
}

/**
 * Makes such a clip as a phone does that is held upright: the picture lies on its side, and the file says so. Not every
 * FFmpeg can write that.
 *
 * @param {unknown} _context
 * @param {string} name
 * @param {string} source
 */
export async function makeUprightFilm(_context, name, source) {
  const upright = join(media, name)
  if (existsSync(upright)) return `/${upright}`
  const film = await readFile(`.${await makeFilm(_context, `lying-${name}`, source)}`)
  const matrix = film.indexOf('tkhd') + 44
  for (const [i, value] of [0, 1, 0, -1, 0].entries()) film.writeInt32BE(value * 0x10000, matrix + 4 * i)
  const unfinished = join(media, `unfinished-${randomUUID()}-${name}`)
  await writeFile(unfinished, film)
  await rename(unfinished, upright)
  return `/${upright}`
}

/**
 * Has FFmpeg make any file, once, and answers its address on the test server.
 *
 * @param {unknown} _context
 * @param {string} name
 * @param {string[]} args
 */
export async function makeMedia(_context, name, args) {
  const file = join(media, name)
  if (existsSync(file)) return `/${file}`
  await mkdir(media, { recursive: true })
  const unfinished = join(media, `unfinished-${randomUUID()}-${name}`)
  await run('ffmpeg', ['-v', 'error', '-y', ...args, unfinished])
  await rename(unfinished, file)
  return `/${file}`
}

/**
 * Keeps a picture of what a test found, for people to look at.
 *
 * @param {unknown} _context
 * @param {string} name
 * @param {string} png
 */
export async function keepPicture(_context, name, png) {
  await mkdir('dist/differences', { recursive: true })
  await writeFile(join('dist/differences', `${name.replace(/[^\w -]/g, '_')}.png`), png, 'base64')
}

/** Answers the address of the stylesheet that declares every face. */
export function fontStylesheet() {
  copyFonts()
  return '/dist/public/fonts/faces.css'
}
