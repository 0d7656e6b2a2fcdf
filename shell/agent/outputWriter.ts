import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { copyFile, mkdir, open, realpath, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import type { SaveOutputRequest } from '../../bridge/agent'
import { extensionsFor } from '../../media/formats'
import { moveFile } from '../../media/moveFile'
import { fieldsOf } from '../calls'

const MEDIA_EXTENSIONS = extensionsFor('written').map(extension => `.${extension}`)

/** Its message tells the assistant why nothing was written. */
export class OutputRefused extends Error {}

const refuse = (message: string): never => {
  throw new OutputRefused(message)
}

/** Answers the path when an assistant may write a video there: a media file among the user's own files. */
export async function checkDestination(destination: unknown, home = homedir()): Promise<string> {
  if (typeof destination !== 'string' || destination === '') {
    throw new OutputRefused('A destination path is required.')
  }
  if (!isAbsolute(destination)) {
    refuse(
      `"${destination}" is not an absolute path. Give the full path, e.g. /Users/you/site/public/hero.mp4.`,
    )
  }
  const path = resolve(destination)
  checkPlace(path, path, home)
  const extension = extname(path).toLowerCase()
  if (!MEDIA_EXTENSIONS.includes(extension)) {
    const allowed = MEDIA_EXTENSIONS.join(', ')
    refuse(`Refused: "${extension || 'no extension'}" is not a media file extension. Use one of ${allowed}.`)
  }
  // A link must not lead where the path itself could not.
  const real = await realPlaceOf(path)
  checkPlace(real, path, await realPlaceOf(home))
  const existing = await stat(path).catch(() => null)
  if (existing && !existing.isFile()) refuse(`Refused: ${path} exists and is not a file.`)
  return path
}

function checkPlace(place: string, path: string, home: string): void {
  const below = relative(home, place)
  if (isAbsolute(below) || below === '..' || below.startsWith(`..${sep}`)) {
    refuse(`Refused: ${path} is outside the home directory. Tovu-Mallo only writes files under ${home}.`)
  }
  if (below.split(sep).some(name => name.startsWith('.'))) {
    refuse(
      `Refused: ${path} is inside a hidden configuration directory. Pick somewhere in the user's own files.`,
    )
  }
}

/** Where a path really leads, also when its end does not exist yet. */
async function realPlaceOf(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(await realPlaceOf(parent), basename(path))
  }
}

/** Writes a finished render where an assistant asked for it. What lies there is replaced only by the whole of it. */
export async function saveOutput(
  request: SaveOutputRequest,
  rendersDir: string,
  home = homedir(),
): Promise<{ path: string; sizeBytes: number }> {
  const { destinationPath, checkOnly, sourcePath, source } = fieldsOf(request)
  const path = await checkDestination(destinationPath, home)
  if (checkOnly === true) return { path, sizeBytes: 0 }
  const { url, headers } = fieldsOf(source)
  if (!sourcePath && typeof url !== 'string') refuse('Nothing to save — no source path and no source URL.')

  const place = await realPlaceOf(path) // a link stays, and the file it leads to is replaced
  await mkdir(dirname(place), { recursive: true })
  const unfinished = join(dirname(place), `.${basename(place)}.${randomUUID()}`)
  try {
    if (sourcePath) await copyFile(await renderedFile(sourcePath, rendersDir), unfinished)
    else await download(String(url), fieldsOf(headers) as Record<string, string>, unfinished)
    const file = await open(unfinished, 'r+')
    await file.sync().finally(() => file.close())
    await moveFile(unfinished, place)
  } catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
  return { path, sizeBytes: (await stat(path)).size }
}

/** Pages may only have copied what was rendered for them. */
async function renderedFile(path: unknown, rendersDir: string): Promise<string> {
  const real = typeof path === 'string' ? await realpath(path).catch(() => '') : ''
  const isRender = real.startsWith((await realPlaceOf(rendersDir)) + sep) && (await stat(real)).isFile()
  return isRender ? real : refuse('Refused: the source is not a video that Tovu-Mallo rendered.')
}

async function download(url: string, headers: Record<string, string>, path: string): Promise<void> {
  if (!/^https?:/i.test(url)) refuse('Refused: the rendered video has no web address.')
  const answer = await fetch(url, { headers })
  if (!answer.ok || !answer.body) {
    throw new OutputRefused(`Could not fetch the rendered video (HTTP ${answer.status}).`)
  }
  await pipeline(Readable.fromWeb(answer.body as ReadableStream), createWriteStream(path))
}
