import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { moveFile } from './moveFile'
import { runFfmpeg } from './startFfmpeg'

interface Finish {
  /** A filter for the picture, such as one that makes it smaller. */
  filter?: string
  /** Of a JPEG: 2 is best. */
  quality?: number
}

const patienceMs = 60_000

/** Programs that put a HEIC photo together where FFmpeg can't. The first is what our set-up installs. */
const converters: readonly ((photo: string, picture: string) => [program: string, ...args: string[]])[] = [
  (photo, picture) => ['heif-convert', photo, picture],
  (photo, picture) => ['heif-dec', photo, picture],
  ...(process.platform === 'darwin' ? [systemConverter] : []),
  (photo, picture) => ['magick', `heic:${photo}`, picture],
  ...(process.platform === 'win32' ? [] : [olderMagick]), // there it would be a tool for disks
]

function systemConverter(photo: string, picture: string): [string, ...string[]] {
  const format = extname(picture) === '.png' ? 'png' : 'jpeg'
  return ['sips', '-s', 'format', format, photo, '--out', picture]
}

function olderMagick(photo: string, picture: string): [string, ...string[]] {
  return ['convert', `heic:${photo}`, picture]
}

/**
 * Writes a photo of the HEIF family anew as a PNG or JPEG; whether it did. Such a photo is a grid of tiles, which
 * FFmpeg puts together from version 7 on. Before, it shows one of them at most, so that it comes last.
 */
export async function decodePhoto(
  ffmpeg: string,
  photo: string,
  picture: string,
  finish: Finish = {},
): Promise<boolean> {
  const { filter = 'null' } = finish
  const tiles = ['-filter_complex', `[0:g:0]${filter}[o]`, '-map', '[o]']
  return (
    (await writePicture(ffmpeg, photo, picture, finish, tiles)) ||
    (await convert(ffmpeg, photo, picture, finish)) ||
    (await firstPicture(ffmpeg, photo, picture, finish))
  )
}

/** Writes the first picture of a file as a PNG or JPEG; whether it did. */
export const firstPicture = (ffmpeg: string, file: string, picture: string, finish: Finish = {}) =>
  writePicture(ffmpeg, file, picture, finish, finish.filter ? ['-vf', finish.filter] : [])

async function writePicture(
  ffmpeg: string,
  file: string,
  picture: string,
  { quality }: Finish,
  graph: readonly string[],
): Promise<boolean> {
  const looks = quality === undefined ? [] : ['-q:v', String(quality)]
  const output = [...graph, '-frames:v', '1', ...looks, '-update', '1', picture]
  const { isDone } = await runFfmpeg(ffmpeg, { options: ['-y'], inputs: [{ file }], output })
  return isDone && existsSync(picture)
}

async function convert(ffmpeg: string, photo: string, picture: string, finish: Finish): Promise<boolean> {
  // A photo can hold several pictures, each of which becomes a file with a name like this one.
  const folder = await mkdtemp(`${picture}-`)
  const whole = join(folder, `photo${extname(picture)}`)
  try {
    for (const command of converters) {
      const [program, ...args] = command(photo, whole)
      if (!(await isDone(program, args))) continue
      const [first] = (await readdir(folder)).sort()
      if (!first) continue
      if (finish.filter) return await firstPicture(ffmpeg, join(folder, first), picture, finish)
      await moveFile(join(folder, first), picture)
      return true
    }
    return false
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const isDone = (program: string, args: readonly string[]) =>
  new Promise<boolean>(resolve => {
    execFile(program, args, { windowsHide: true, timeout: patienceMs }, error => resolve(error === null))
  })
