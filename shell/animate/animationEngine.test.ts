/*
 * Runs the engine with a browser and ffmpeg on small documents and judges the footage by its
 * decoded pixels. One server, browser and engine serve all the tests, and what they render gathers
 * in the server's folder, which is also searched for leftovers. engineWith builds an engine with
 * single parts exchanged, and request describes a clip of 64 by 32 pixels that a test can alter
 * field by field.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AnimateProgress, AnimateRenderRequest } from '../../bridge/animate'
import { ffmpeg } from '../render/testing/media'
import { AnimationBrowser } from './animationBrowser'
import { AnimationEngine } from './animationEngine'
import { startAnimationServer } from './testing/animationServer'

let server: Awaited<ReturnType<typeof startAnimationServer>>
let browser: AnimationBrowser
let engine: AnimationEngine

// The order matters: the browser takes its options from the server, and engineWith reads both.
beforeAll(async () => {
  server = await startAnimationServer()
  browser = new AnimationBrowser(server.browserOptions)
  engine = engineWith({})
})
afterAll(async () => {
  await browser.quit()
  await server.stop()
})

const engineWith = (options: Partial<ConstructorParameters<typeof AnimationEngine>[0]>) =>
  new AnimationEngine({
    pages: server.pages,
    browser,
    finder: { readyFfmpeg: async () => ffmpeg },
    media: {
      rendersDir: server.folder,
      // The path stands in for the address, so footageOf can give its result straight to ffmpeg.
      grantShellFile: async path => ({ id: 'g', name: 'g', sizeBytes: 1, mimeType: 'video/webm', url: path }),
    },
    ...options,
  })

/**
 * As it stands this makes 8 frames: 800 ms at 10 a second.
 */
const request = (body: string, fields: Partial<AnimateRenderRequest> = {}): AnimateRenderRequest => ({
  clipId: 'clip',
  document: `<!doctype html><style>body { margin: 0 }</style>${body}`,
  width: 64,
  height: 32,
  fps: 10,
  durationMs: 800,
  assets: [],
  ...fields,
})

async function footageOf(body: string, fields?: Partial<AnimateRenderRequest>): Promise<string> {
  const result = await engine.render(request(body, fields), () => {})
  if (!result.ok) throw new Error(result.error)
  return result.file.url
}

/** The brightness of every pixel of all frames, laid over white; made smaller first when a size is given. */
function greysOf(file: string, size = ''): number[] {
  // The picture is split in two; one copy is painted opaque white and the other laid over it, so
  // transparent places count as white. The gray format then gives one byte a pixel.
  const graph = `[0]${size && `scale=${size},`}split[a][b];[a]lutyuv=y=235:u=128:v=128:a=255[white];[white][b]overlay,format=gray`
  // The decoder is named because FFmpeg's own VP9 decoder leaves out the alpha channel.
  const args = ['-v', 'error', '-c:v', 'libvpx-vp9', '-i', file, '-filter_complex', graph]
  return [...spawnSync(ffmpeg, [...args, '-f', 'rawvideo', 'pipe:1']).stdout]
}

/**
 * Footage of earlier tests stays in the folder, so tests compare this list before and after and do
 * not expect it to be empty.
 */
const leftovers = () => readdirSync(join(server.folder, 'animate')).filter(name => name.startsWith('clip-'))

test('each frame shows its own time, the same in every render, whichever page drew it', async () => {
  // Scripts that count frames, draw lots and read the clock; as bright as the time since the beginning.
  const body = `<canvas id="c" width="64" height="32"></canvas><script>
    const pen = c.getContext('2d')
    let count = 0
    requestAnimationFrame(function draw(now) {
      const grey = count++ * 8 + now / 20 + Math.floor(Math.random() * 10)
      pen.fillStyle = 'rgb(' + [grey, grey, grey] + ')'
      pen.fillRect(0, 0, 64, 32)
      requestAnimationFrame(draw)
    })
  </script>`
  const twoParts = { durationMs: 1600 }
  const [first, second] = [greysOf(await footageOf(body, twoParts)), greysOf(await footageOf(body, twoParts))]
  expect(first).toHaveLength(16 * 64 * 32)
  expect(second).toEqual(first)
  // A frame is 64 * 32 = 2048 bytes. Byte 1000 is column 40 of row 15, and since the script fills
  // the whole canvas, one pixel speaks for its frame.
  const frames = Array.from({ length: 16 }, (_, frame) => first[frame * 64 * 32 + 1000] ?? 0)
  // Each frame adds 8 for the count and 100 / 20 = 5 for the clock, hence 13, and the lot adds 0
  // to 9. Frame 10 should be 130 to 139; above 126 and below 144 passes, which leaves room for
  // encoding loss.
  for (const [frame, grey] of frames.entries()) {
    expect(grey).toBeGreaterThan(frame * 13 - 4)
    expect(grey).toBeLessThan(frame * 13 + 14)
  }
})

test('edges stay clean, also when the footage is made smaller', async () => {
  // A white disc over white must vanish. A darkened edge would pull the lowest value down, at full
  // size or after scaling.
  const body = `<b style="position: absolute; left: 11px; top: 5px; width: 23px; height: 21px; border-radius: 50%; background: #fff"></b>`
  const file = await footageOf(body, { durationMs: 100 })
  expect(Math.min(...greysOf(file))).toBeGreaterThan(245)
  expect(Math.min(...greysOf(file, '38:18'))).toBeGreaterThan(245)
})

// Each case shortens the limit it is about to 3 s and leaves the other long, so the message shows
// which one struck. The second script hangs at 300 ms, which is frame 3 at 10 frames a second.
test.each([
  {
    what: 'at once',
    script: 'for (;;);',
    limits: { loadMs: 3000, stepMs: 30_000 },
    step: 'loading the page',
  },
  {
    what: 'later',
    script: 'setTimeout(() => { for (;;); }, 300)',
    limits: { loadMs: 45_000, stepMs: 3000 },
    step: 'frame 3',
  },
])('a document that loops for ever $what is given up, and the next one drawn', async entry => {
  const before = leftovers()
  const engineInHaste = engineWith({ limits: entry.limits })
  const result = await engineInHaste.render(request(`<script>${entry.script}</script>`), () => {})
  expect(result).toEqual({ ok: false, error: `${entry.step} took longer than 3 s` })
  expect(leftovers()).toEqual(before)
  // This engine shares its browser with the hasty one, so it also shows that the hung page does
  // not block the next drawing.
  expect(await engine.frame({ ...request('<b>Next</b>'), atMs: 0 })).toMatchObject({ ok: true })
})

test('one render at a time; a stopped one leaves nothing behind', async () => {
  const before = leftovers()
  const told: AnimateProgress[] = []
  let busy: unknown
  const stopped = await engine.render(request('<b>Long</b>', { durationMs: 60_000, fps: 60 }), progress => {
    told.push(progress)
    if (progress.frame !== 3) return
    // Asked while the first render still goes on, and only kept here, because the progress
    // callback cannot wait; it is awaited below.
    busy = engine.render(request('<b>Second</b>'), () => {})
    engine.cancel()
  })
  expect(stopped).toEqual({ ok: false, error: 'Render stopped.', cancelled: true })
  expect(await busy).toMatchObject({ error: expect.stringContaining('already rendering') })
  // 60 s at 60 frames a second are 3600 frames. Loading comes first because the finder used here
  // reports no download.
  expect(told[0]).toEqual({ phase: 'loading', fraction: 0, frames: 3600 })
  expect(leftovers()).toEqual(before)
  // Succeeds only if the stopped render has made the engine free again.
  await footageOf('<b>Next</b>')
})

test('a clip finds its newest footage', async () => {
  const place = (name: string) => join(server.folder, 'animate', name)
  // Times are in seconds. The empty file is newer than block-new but has no bytes, and
  // blocks-other is newest of all but belongs to another id.
  for (const [name, text, at] of [
    ['block-old.webm', 'x', 100],
    ['block-new.webm', 'x', 300],
    ['block-empty.webm', '', 400],
    ['blocks-other.webm', 'x', 500],
  ] as const) {
    writeFileSync(place(name), text)
    utimesSync(place(name), at, at)
  }
  expect(await engine.find('block')).toMatchObject({ url: place('block-new.webm') })
  expect(await engine.find('nobody')).toBeNull()
  // Slashes and dots do not fit the pattern for ids, so the answer is null before the folder is
  // read.
  expect(await engine.find('../animate/block')).toBeNull()
})
