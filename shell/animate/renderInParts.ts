import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import type { AnimateRenderRequest } from '../../bridge/animate'
import { runFfmpeg } from '../../media/startFfmpeg'
import type { Offscreen } from '../../platform/offscreen'
import { startAnimationFilm } from './animationFilm'
import type { AnimationPages } from './animationPages'
import { type DrawingLimits, openDrawnPage } from './drawnPage'

/** Each has a page and an encoder of its own; with the browser's painting they keep three processors busy. */
const MOST_PARTS = Math.min(6, Math.max(2, Math.round(availableParallelism() / 3)))
/** Shorter ones take longer to begin than to draw. */
const LEAST_PART = 8

interface PartsJob {
  browser: Offscreen
  pages: AnimationPages
  limits: DrawingLimits
  request: AnimateRenderRequest
  /** What all parts take for the date at the beginning. */
  epochMs: number
  frames: number
  ffmpeg: string
  alpha: boolean
  /** Where the parts are kept until they are joined. */
  workFolder: string
  /** The finished footage. */
  path: string
  signal: AbortSignal
  onFrame(drawn: number): void
  onDrawn(): void
}

interface Part {
  path: string
  from: number
  to: number
}

/** Draws the stretches of an animation side by side and joins them. */
export async function renderInParts(job: PartsJob): Promise<void> {
  const { ffmpeg, frames, path, workFolder } = job
  await mkdir(workFolder, { recursive: true })
  const folder = await mkdtemp(join(workFolder, 'parts-'))
  try {
    const count = Math.min(MOST_PARTS, Math.ceil(frames / LEAST_PART))
    const names = Array.from({ length: count }, (_, index) => `${index}.${job.alpha ? 'webm' : 'mp4'}`)
    const edge = (index: number) => Math.round((index * frames) / count)
    await allOrNone(job.signal, signal => {
      let drawn = 0
      const onFrame = () => {
        job.onFrame(++drawn)
        if (drawn === frames) job.onDrawn()
      }
      return names.map((name, index) =>
        drawPart(job, { path: join(folder, name), from: edge(index), to: edge(index + 1) }, signal, onFrame),
      )
    })
    // The lengths are told, since the files' own are rounded to milliseconds.
    const entries = names.map((name, index) => {
      const seconds = (edge(index + 1) - edge(index)) / job.request.fps
      return `file '${name}'\nduration ${seconds.toFixed(6)}\n`
    })
    const list = join(folder, 'parts.txt')
    await writeFile(list, `ffconcat version 1.0\n${entries.join('')}`)
    const output = ['-c', 'copy', '-movflags', '+faststart', '-y', path]
    const joined = await runFfmpeg(ffmpeg, { options: ['-v', 'error'], inputs: [{ joined: list }], output })
    if (!joined.isDone) throw new Error(`the encoder failed: ${joined.log.trim().split('\n').at(-1)}`)
    job.signal.throwIfAborted()
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Waits for all; the first that fails ends the others, and tells why. */
async function allOrNone(
  outer: AbortSignal,
  begin: (signal: AbortSignal) => readonly Promise<void>[],
): Promise<void> {
  const failure = new AbortController()
  const works = begin(AbortSignal.any([outer, failure.signal]))
  await Promise.all(works.map(work => work.catch(error => failure.abort(error))))
  outer.throwIfAborted()
  failure.signal.throwIfAborted()
}

async function drawPart(job: PartsJob, part: Part, signal: AbortSignal, onFrame: () => void): Promise<void> {
  const { browser, pages, limits, request, epochMs, ffmpeg, alpha } = job
  const { fps } = request
  const page = await openDrawnPage(browser, pages, { ...request, epochMs }, limits)
  const film = startAnimationFilm(ffmpeg, { ...request, alpha, path: part.path })
  const stop = () => {
    film.stop()
    void page.close()
  }
  signal.addEventListener('abort', stop)
  try {
    signal.throwIfAborted()
    // Scripts may count the frames, so they have to go through all of them.
    const isScripted = /<script|\son\w+\s*=/i.test(request.document)
    for (let frame = isScripted ? 0 : part.from; frame < part.to; frame++) {
      signal.throwIfAborted()
      const isSeen = frame >= part.from
      await page.tick(frame * (1000 / fps), frame, isSeen)
      if (!isSeen) continue
      await film.add(await page.capture(frame))
      onFrame()
    }
    await page.close()
    await film.finish()
  } finally {
    signal.removeEventListener('abort', stop)
    stop()
  }
}
