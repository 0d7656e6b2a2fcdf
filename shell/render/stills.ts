import { existsSync } from 'node:fs'
import { copyFile, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { moveFile } from '../../media/moveFile'
import { decodePhoto, firstPicture } from '../../media/photos'

const heifBrands = ['heic', 'heix', 'heim', 'heis', 'hevc', 'hevx', 'mif1', 'msf1']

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
): Promise<string | null> {
  const head = await firstBytes(file).catch(() => '')
  if (head.slice(4, 8) !== 'ftyp' || !heifBrands.includes(head.slice(8, 12))) return file
  return asPng(join(folder, `src-${index}-heic.png`), png => decodePhoto(ffmpeg, file, png))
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
): Promise<string | null> {
  const head = await firstBytes(file)
  const repeatable = head.startsWith('\x89PNG') || head.startsWith('\xff\xd8')
  if (repeatable && !file.includes('%')) return file
  const copy = join(folder, `src-${index}-still`)
  try {
    if (!file.startsWith(folder)) await copyFile(file, copy)
    const input = existsSync(copy) ? copy : file
    return await asPng(join(folder, `src-${index}-still.png`), png => firstPicture(ffmpeg, input, png))
  } finally {
    await rm(copy, { force: true })
  }
}

/** A PNG that is there only when it is whole; null when it could not be made. */
async function asPng(png: string, make: (png: string) => Promise<boolean>): Promise<string | null> {
  if (existsSync(png)) return png
  const unfinished = png.replace(/\.png$/, '.part.png')
  if (!(await make(unfinished))) return null
  await moveFile(unfinished, png)
  return png
}
