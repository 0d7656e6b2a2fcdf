import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { copyFile, open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'

const heifBrands = ['heic', 'heix', 'heim', 'heis', 'hevc', 'hevx', 'mif1', 'msf1']
const onePicture = ['-frames:v', '1', '-update', '1']

async function firstBytes(file: string): Promise<string> {
  const handle = await open(file)
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(16), 0, 16, 0)
    return buffer.toString('latin1', 0, bytesRead)
  } finally {
    await handle.close()
  }
}

/** Turns a photo of the HEIF family into a PNG in the folder; any other file is its own answer. */
export async function normaliseHeicSource(
  file: string,
  folder: string,
  index: number,
  ffmpeg: string,
): Promise<string> {
  const head = await firstBytes(file).catch(() => '')
  if (head.slice(4, 8) !== 'ftyp' || !heifBrands.includes(head.slice(8, 12))) return file
  const tiles = ['-filter_complex', '[0:g:0]null[o]', '-map', '[o]']
  return asPng(join(folder, `src-${index}-heic.png`), [
    // Such a photo is a grid of tiles: newer versions put it together, older ones need a helper.
    png => [ffmpeg, '-hide_banner', '-v', 'error', '-y', '-i', file, ...tiles, ...onePicture, png],
    png => ['heif-convert', file, png],
    png => ['magick', `heic:${file}`, png],
    png => ['convert', `heic:${file}`, png],
    png => [ffmpeg, '-hide_banner', '-v', 'error', '-y', '-i', file, ...onePicture, png],
  ])
}

/**
 * Turns a still that FFmpeg can't repeat into a PNG in the folder: of the kinds that it reads as video, and those
 * whose name it would take for the pattern of a series.
 */
export async function repeatableStill(
  file: string,
  folder: string,
  index: number,
  ffmpeg: string,
): Promise<string> {
  const head = await firstBytes(file)
  const repeatable = head.startsWith('\x89PNG') || head.startsWith('\xff\xd8')
  if (repeatable && !file.includes('%')) return file
  const copy = join(folder, `src-${index}-still`)
  try {
    if (!file.startsWith(folder)) await copyFile(file, copy)
    const input = existsSync(copy) ? copy : file
    return await asPng(join(folder, `src-${index}-still.png`), [
      png => [ffmpeg, '-hide_banner', '-v', 'error', '-y', '-i', input, ...onePicture, png],
    ])
  } finally {
    await rm(copy, { force: true })
  }
}

/** Tries one command after the other until one has written the picture. */
async function asPng(png: string, commands: ((png: string) => string[])[]): Promise<string> {
  if (existsSync(png)) return png
  const unfinished = png.replace(/\.png$/, '.part.png')
  let said = ''
  for (const command of commands) {
    const [program = '', ...args] = command(unfinished)
    const error = await new Promise<string | null>(done => {
      execFile(program, args, { windowsHide: true }, (failed, _out, stderr) =>
        done(failed ? stderr || failed.message : null),
      )
    })
    if (error === null && existsSync(unfinished)) {
      await rename(unfinished, png)
      return png
    }
    said = error ?? said
  }
  throw new Error(`could not read this photo: ${said.trim().slice(-800)}`)
}
