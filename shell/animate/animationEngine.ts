/*
 * Makes video files and single pictures from animation documents, and finds footage made earlier.
 * A render checks its request, readies ffmpeg, has renderInParts draw and encode in the shared
 * browser, and passes the file to media for the result. A single picture needs no encoder: one
 * page is stepped to the wanted moment and captured. Footage is named after its clip, which is how
 * find gets back to it. The controller in #running admits one render at a time and lets cancel
 * reach it; single pictures do not wait for it.
 */
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AnimateFrameResult, AnimateProgress, AnimateRenderResult } from '../../bridge/animate'
import type { LocalMediaFile } from '../../bridge/localMedia'
import { messageOf } from '../calls'
import type { LocalMedia } from '../localMedia'
import { encoderAvailable } from '../render/codecs'
import type { FfmpegFinder } from '../render/ffmpegFinder'
import type { AnimationBrowser } from './animationBrowser'
import type { AnimationPages } from './animationPages'
import { checkedFrame, checkedRender, MOST_FRAMES } from './animationRequest'
import { type DrawingLimits, openDrawnPage } from './drawnPage'
import { renderInParts } from './renderInParts'

interface EngineDeps {
  browser: AnimationBrowser
  pages: AnimationPages
  finder: Pick<FfmpegFinder, 'readyFfmpeg'>
  media: Pick<LocalMedia, 'grantShellFile' | 'rendersDir'>
  limits?: DrawingLimits
}

const usualLimits: DrawingLimits = { loadMs: 45_000, stepMs: 30_000 }

type OnProgress = (progress: AnimateProgress) => void

/** How many frames before the wanted one a page is taken through. */
const MOST_STEPS = 300

/** Makes footage and single pictures of animations. */
export class AnimationEngine {
  readonly #deps: EngineDeps
  /** Ends the render that goes on. */
  #running: AbortController | null = null

  constructor(deps: EngineDeps) {
    this.#deps = deps
  }

  get #folder() {
    return join(this.#deps.media.rendersDir, 'animate')
  }

  async render(raw: unknown, onProgress: OnProgress): Promise<AnimateRenderResult> {
    if (this.#running) {
      return { ok: false, error: 'An animation is already rendering. Wait for it, or stop it first.' }
    }
    const running = new AbortController()
    // Set before the first await, so a second call made in the meantime is turned away above.
    this.#running = running
    // Stays empty until a name is chosen, so an earlier failure has nothing to delete.
    let path = ''
    try {
      const request = checkedRender(raw)
      const ffmpeg = await this.#readyFfmpeg(onProgress)
      // Decides the container too: webm with transparency when this encoder is there, else mp4
      // without.
      const alpha = await encoderAvailable(ffmpeg, 'libvpx-vp9')
      await mkdir(this.#folder, { recursive: true })
      const extension = alpha ? 'webm' : 'mp4'
      // The time in the name gives a new render its own file beside the older footage of the clip.
      path = join(this.#folder, `${request.clipId}-${Date.now().toString(36)}.${extension}`)

      const { width, height, fps, durationMs, label } = request
      // At least one frame: 40 ms at 10 a second is 0.4, which rounds to 0 and is raised to 1.
      const frames = Math.min(MOST_FRAMES, Math.max(1, Math.round((durationMs / 1000) * fps)))
      onProgress({ phase: 'loading', fraction: 0, frames })
      const { pages, limits = usualLimits } = this.#deps
      await this.#deps.browser.use(browser =>
        renderInParts({
          browser,
          pages,
          limits,
          request,
          epochMs: Date.now(),
          frames,
          ffmpeg,
          alpha,
          path,
          workFolder: join(this.#folder, 'temporary'),
          signal: running.signal,
          // Drawing fills the bar up to 0.9, so frame 4 of 8 reports 0.45; the rest is left for
          // encoding and opening the file.
          onFrame: frame =>
            onProgress({ phase: 'capturing', fraction: (frame / frames) * 0.9, frame, frames }),
          onDrawn: () => onProgress({ phase: 'encoding', fraction: 0.92, frames }),
        }),
      )
      if ((await stat(path)).size === 0) throw new Error('the encoder wrote an empty file')
      const file = await this.#deps.media.grantShellFile(path)
      if (!file) throw new Error('the rendered file could not be opened')
      onProgress({ phase: 'done', fraction: 1, frames })
      // The duration is that of the frames, not of the request: 1250 ms at 10 a second gives 13
      // frames and so 1300 ms.
      return {
        ok: true,
        file: label === undefined ? file : { ...file, name: `${nameOf(label)}.${extension}` },
        durationMs: Math.round((frames / fps) * 1000),
        width,
        height,
        frames,
        alpha,
      }
    } catch (error) {
      // Removes a half-written file. A failed removal is swallowed so that it does not hide the
      // error that led here.
      if (path) await rm(path, { force: true }).catch(() => {})
      // Asked before the error is read, because a stop may surface as any error from the work it
      // interrupts.
      if (running.signal.aborted) return { ok: false, error: 'Render stopped.', cancelled: true }
      return { ok: false, error: messageOf(error) }
    } finally {
      // Comes after the removal above, so the next render is let in only when this one has cleared
      // up.
      this.#running = null
    }
  }

  cancel(): void {
    // Only gives the signal; the engine stays busy until render has wound up. Without a render it
    // does nothing.
    this.#running?.abort()
  }

  /** A picture of one moment, with a checkerboard where nothing is drawn. */
  async frame(raw: unknown): Promise<AnimateFrameResult> {
    const { browser, pages, limits = usualLimits } = this.#deps
    try {
      const { atMs, durationMs, fps, ...drawing } = checkedFrame(raw)
      const frameMs = 1000 / fps
      // A moment past the end becomes the end, and others go to the nearest frame: 250 ms at 10 a
      // second is 2.5, so frame 3.
      const wanted = Math.round(Math.min(atMs, durationMs) / frameMs)
      const png = await browser.use(async running => {
        const page = await openDrawnPage(running, pages, { ...drawing, epochMs: Date.now() }, limits)
        try {
          // Scripts may build each frame on the one before, so the page is stepped, not jumped.
          // For frame 1000 the steps begin at 700; what came earlier is left out.
          for (let frame = Math.max(0, wanted - MOST_STEPS); frame <= wanted; frame++)
            await page.tick(frame * frameMs, frame, frame === wanted)
          await page.showTransparency()
          // The same moment once more, so that the checkerboard is drawn before the capture.
          await page.tick(wanted * frameMs, wanted, true)
          // The await keeps the page open until the picture is there; without it the finally block
          // would close the page first.
          return await page.capture(wanted)
        } finally {
          await page.close()
        }
      })
      return { ok: true, dataUrl: `data:image/png;base64,${png.toString('base64')}` }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  /** The newest footage of a clip. */
  async find(clipId: unknown): Promise<LocalMediaFile | null> {
    if (typeof clipId !== 'string' || !/^[\w-]{1,64}$/.test(clipId)) return null
    // Before the first render there may be no folder, which counts as no footage.
    const names = await readdir(this.#folder).catch(() => [])
    let newest: { path: string; at: number } | null = null
    for (const name of names) {
      // The hyphen belongs to the test: block must not find blocks-other.webm.
      if (!name.startsWith(`${clipId}-`) || !/\.(webm|mp4)$/.test(name)) continue
      const path = join(this.#folder, name)
      // A file that vanishes after the listing is passed over.
      const found = await stat(path).catch(() => null)
      if (found?.isFile() && found.size > 0 && found.mtimeMs > (newest?.at ?? -1))
        newest = { path, at: found.mtimeMs }
    }
    return newest && this.#deps.media.grantShellFile(newest.path)
  }

  async #readyFfmpeg(onProgress: OnProgress): Promise<string> {
    try {
      // Awaited here so that a rejection reaches this catch and gets its message.
      return await this.#deps.finder.readyFfmpeg(percent =>
        onProgress({ phase: 'engine', fraction: percent / 100 }),
      )
    } catch (error) {
      throw new Error(`The render engine could not be downloaded: ${messageOf(error)}`, { cause: error })
    }
  }
}

/** A name for people, without what file systems refuse. */
const nameOf = (label: string): string =>
  label
    .replace(/[\\/:*?"<>|]+/g, ' ')
    .trim()
    .slice(0, 60) || 'Animation'
