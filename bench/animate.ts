/*
 * Turns a five-second animated HTML page into footage and reports the speed in frames per second,
 * then times a look at a single frame of the same page. The page server passes foreign paths to
 * the same pages object that the engine holds, and the browser gets the server's port, so they are
 * built in that order. The look is timed after the full render, on the same engine and browser,
 * and so leaves their first use out.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { startPageServer } from '../platform/pageServer'
import { AnimationBrowser } from '../shell/animate/animationBrowser'
import { AnimationEngine } from '../shell/animate/animationEngine'
import { AnimationPages } from '../shell/animate/animationPages'
import { ffmpeg } from '../shell/render/testing/media'
import type { Bench, Figure } from './bench'

/** A lower third that never rests: gradients, a soft shadow, text and a script that is called for every frame. */
const lowerThird = `<!doctype html><style>
  body { margin: 0; font: 54px sans-serif; color: #fff }
  @keyframes drift { to { transform: translateX(900px) } }
  .bar { position: absolute; left: 96px; bottom: 96px; padding: 24px 48px; border-radius: 16px;
    background: linear-gradient(90deg, #123d42, #2dd4c4); box-shadow: 0 12px 60px #000a; animation: drift 5s linear }
</style><div class="bar"><b>Noor Vale</b><br><span id="count"></span></div>
<script>window.tovuFrame = ms => (count.textContent = Math.round(ms) + ' ms')</script>`

async function animation(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-animate-'))
  const pages = new AnimationPages(resolve('dist/page/fonts'))
  const server = await startPageServer({
    pageFolder: folder,
    exchange: async () => {},
    pageMayLoad: async () => {},
    foreign: path => pages.answer(path),
  })
  const browser = new AnimationBrowser({ profile: join(folder, 'profile'), port: server.port })
  const engine = new AnimationEngine({
    pages,
    browser,
    finder: { readyFfmpeg: async () => ffmpeg },
    media: {
      rendersDir: folder,
      // The path itself serves as the url here, so nothing has to be granted for the footage that
      // lands in the folder.
      grantShellFile: async path => ({ id: '', name: '', sizeBytes: 1, mimeType: '', url: path }),
    },
  })
  const sound = { clipId: 'bench', document: lowerThird, width: 1920, height: 1080, fps: 30, assets: [] }
  try {
    const start = performance.now()
    const result = await engine.render({ ...sound, durationMs: 5000 }, () => {})
    // A failed render comes back as a result and not as an exception, so it has to be thrown here
    // to fail the bench.
    if (!result.ok) throw new Error(result.error)
    // Five seconds at 30 fps are 150 frames, so the floor of 12 frames/s allows a render of 12.5
    // seconds.
    const seconds = (performance.now() - start) / 1000
    const lookStart = performance.now()
    await engine.frame({ ...sound, durationMs: 5000, atMs: 2500 })
    return [
      {
        name: 'animation to footage, 5 s of 1080p30 with transparency',
        value: result.frames / seconds,
        unit: 'frames/s',
        budget: 12,
        atLeast: true,
      },
      { name: 'a look at one frame of it', value: performance.now() - lookStart, unit: 'ms' },
    ]
  } finally {
    // The browser goes first because its profile lies inside the folder, and the retries ride out
    // files that are slow to be released.
    await browser.quit()
    server.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}

export const benches: Bench[] = [{ name: 'animate', run: animation }]
