import { commands, page } from 'vitest/browser'
import type { RenderPlan } from '../../../bridge/renderPlan'
import { imageDataOf, openStage } from '../../preview/testing/stage'
import { captureStage } from '../capture/captureStage'
import { atOutputSize } from '../prepare/atOutputSize'
import { prepareRenderPlan } from '../prepare/prepareRenderPlan'
import { Reel, type Films } from './reel'

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Frames of a plan, rendered by FFmpeg, as base64 PNGs. */
    renderFrames: (plan: RenderPlan, frames: readonly number[]) => Promise<string[]>
    /** A clip of a picture source of FFmpeg; answers its address. */
    makeFilm: (name: string, source: string, options?: string[]) => Promise<string>
    /** The same, turned by a quarter. */
    makeUprightFilm: (name: string, source: string) => Promise<string>
    /** Any file that FFmpeg makes; answers its address. */
    makeMedia: (name: string, args: readonly string[]) => Promise<string>
    fontStylesheet: () => Promise<string>
    keepPicture: (name: string, png: string) => Promise<void>
  }
}

const FPS = 15
const SIZE = { width: 640, height: 360 }
/** Captures are mostly larger than the stage. */
const CAPTURE_SIZE = { width: 2 * SIZE.width, height: 2 * SIZE.height }
const COLORS = 'c0=0x2040c0:c1=0xf0d040:c2=0x902020:nb_colors=3:speed=0.02:seed=5'

const HALF_THERE = 'format=rgba,colorchannelmixer=aa=0.5'
/** As animations are stored. */
const AS_ANIMATION = [
  ...['-vf', 'scale=out_color_matrix=bt709:out_range=tv,format=yuva420p', '-colorspace', 'bt709'],
  ...['-c:v', 'libvpx-vp9', '-auto-alt-ref', '0', '-b:v', '0', '-crf', '10', '-g', '15', '-cpu-used', '6'],
]

async function films(): Promise<Films> {
  const bars = (size: string) => `testsrc2=s=${size}:r=${FPS}:d=10`
  const made = {
    bars: commands.makeFilm('reel-bars.mp4', bars('640x360')),
    gradient: commands.makeFilm('reel-gradient.mp4', `gradients=s=640x360:r=${FPS}:d=10:${COLORS}`),
    tall: commands.makeFilm('reel-tall.mp4', bars('270x360')),
    squeezed: commands.makeFilm('reel-squeezed.mp4', `${bars('320x360')},setsar=2`),
    upright: commands.makeUprightFilm('reel-turned.mp4', bars('640x360')),
    sheer: commands.makeMedia('reel-sheer.webm', [
      ...['-f', 'lavfi', '-i', `${bars('640x360')},${HALF_THERE}`],
      ...AS_ANIMATION,
    ]),
  }
  const addresses = Object.entries(made).map(async ([name, address]) => [name, await address])
  return Object.fromEntries(await Promise.all(addresses)) as Films
}

/** Small pictures to compare: what stands half a pixel aside is no difference. */
const SMALL = { w: 64, h: 36 }
const TILE = { w: 16, h: 9 }

function small(picture: CanvasImageSource): ImageData {
  const canvas = new OffscreenCanvas(SMALL.w, SMALL.h)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, SMALL.w, SMALL.h)
  return imageDataOf(canvas, SMALL.w, SMALL.h)
}

/** Browsers miss some colours by 13 levels, but not their brightness. */
function brightness({ data }: ImageData, pixel: number): number {
  const [r = 0, g = 0, b = 0] = data.subarray(4 * pixel, 4 * pixel + 3)
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}

/** Whether a pixel looks like those around it, so that it doesn't matter if the picture stands a little aside. */
const isEven = (picture: ImageData, pixel: number) =>
  [-1, 1, -SMALL.w, SMALL.w].every(
    step => Math.abs(brightness(picture, pixel) - brightness(picture, pixel + step)) < 4,
  )

function differs(a: ImageData, b: ImageData, i: number): boolean {
  if (Math.abs((a.data[i] ?? 0) - (b.data[i] ?? 0)) > 24) return true
  const pixel = i >> 2
  return Math.abs(brightness(a, pixel) - brightness(b, pixel)) > 8 && isEven(a, pixel) && isEven(b, pixel)
}

/** Where a difference could be seen: its part of that tile of the picture where it is largest. */
function difference(a: ImageData, b: ImageData): number {
  const apart = new Map<number, number>()
  for (const i of a.data.keys()) {
    if (i % 4 === 3 || !differs(a, b, i)) continue
    const [x, y] = [(i >> 2) % SMALL.w, Math.floor((i >> 2) / SMALL.w)]
    const tile = Math.floor(x / TILE.w) + 100 * Math.floor(y / TILE.h)
    apart.set(tile, (apart.get(tile) ?? 0) + 1)
  }
  return Math.max(0, ...apart.values()) / (3 * TILE.w * TILE.h)
}

/** How much neighbouring pixels differ: more in a sharp or grainy picture, less in a soft one. */
function detail({ data, width, height }: ImageData): number {
  let sum = 0
  for (let i = 4 * width + 5; i < data.length; i += 4) {
    const value = data[i] ?? 0
    sum += Math.abs(value - (data[i - 4] ?? 0)) + Math.abs(value - (data[i - 4 * width] ?? 0))
  }
  return sum / (width * height)
}

const MOST_APART = 0.2
const MOST_JUMPS = 8

/** What stage and export have of a moment that differs; empty when they look alike. */
function complaint(
  shown: ImageData,
  shownSmall: ImageData,
  exported: ImageData,
  exportedSmall: ImageData,
  mostApart: number,
) {
  const share = difference(shownSmall, exportedSmall)
  const details = [detail(shown), detail(exported)] as const
  const isAsSharp = Math.abs(details[0] - details[1]) < 2 + 0.25 * details[1]
  if (share < mostApart && isAsSharp) return ''
  return `${Math.round(100 * share)} % of a part; detail ${details.map(value => value.toFixed(1)).join(' / ')}`
}

async function decoded(base64: string): Promise<ImageBitmap> {
  return createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob())
}

/** Keeps both pictures side by side. */
async function keep(name: string, shown: ImageData, exported: ImageBitmap) {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 2 * SIZE.width, height: SIZE.height })
  const context = canvas.getContext('2d')
  context?.putImageData(shown, 0, 0)
  context?.drawImage(exported, SIZE.width, 0)
  await commands.keepPicture(name, canvas.toDataURL().replace(/^[^,]*,/, ''))
}

interface Wanted {
  /** Also compares what a capture of the stage looks like. */
  captured?: boolean
  /** The size that the project is edited in; that of the exported picture when missing. */
  canvas?: { width: number; height: number }
}

/**
 * Compares the stage with the export at every moment of a reel. Answers where they differ; the pictures then lie in
 * `dist/differences`, the stage's on the left.
 */
export async function differences(
  fill: (reel: Reel) => void,
  { captured = false, canvas = SIZE }: Wanted = {},
) {
  const media = await films()
  let reel: Reel | undefined
  const stage = await openStage(
    store => {
      store.composition.snapMode = false
      reel = new Reel(store, media)
      fill(reel)
      Object.assign(store.composition, { ...canvas, fps: FPS })
    },
    { playerMode: true },
  )
  try {
    const { comp, show, picture } = stage
    await page.viewport(1200, 700) // a larger page would be photographed smaller than it is
    const moments = reel?.moments ?? []
    // Files of the test server, as if they were on this device.
    const stored = JSON.stringify(comp.composition).replaceAll('"orgFileId":"', '"orgFileId":"local:')
    const wanted = atOutputSize(JSON.parse(stored), { ...SIZE, fps: FPS })
    // A small machine gets many short steps, which are rendered side by side here.
    const options = { excludeAudio: true, machine: { memoryMiB: 2048, vcpus: 2 } }
    const { plan, reasons } = await prepareRenderPlan(wanted, 'org', options)
    if (!plan) throw new Error(reasons.join('; '))
    const frames = moments.map(({ atMs }) => Math.floor((atMs * FPS) / 1000 + 0.01))
    const pngs = await commands.renderFrames(plan, frames)

    const found: Record<string, string> = {}
    for (const [i, { name, atMs, mostApart = MOST_APART }] of moments.entries()) {
      const exported = await decoded(pngs[i] ?? '')
      const exportedSmall = small(exported)
      const exportedData = imageDataOf(exported, SIZE.width, SIZE.height)
      await show(atMs + 1)
      // Pictures inside filters come a little later than the frame itself.
      const waitUntil = performance.now() + 1000
      let jumps = 0
      for (;;) {
        const shown = await picture()
        let apart = complaint(
          shown,
          small(await createImageBitmap(shown)),
          exportedData,
          exportedSmall,
          mostApart,
        )
        const capture = captured && !apart ? captureStage(stage.stage, CAPTURE_SIZE) : null
        if (captured && !apart && !capture) apart = 'there is no capture'
        if (capture && difference(small(capture), exportedSmall) >= Math.max(MOST_APART, mostApart))
          apart = 'the capture differs'
        if (!apart) break
        if (performance.now() < waitUntil) {
          await show(atMs + 1)
          continue
        }
        // Now and then this browser keeps painting the frame before the last jump; another jump helps. They are
        // counted, not timed: on a busy machine one picture can take a second.
        if (jumps++ < MOST_JUMPS) {
          await show(atMs < 1000 ? atMs + 500 : atMs - 500)
          await show(atMs + 1)
          continue
        }
        found[name] = apart
        await keep(
          name,
          apart.includes('capture') && capture ? imageDataOf(capture, SIZE.width, SIZE.height) : shown,
          exported,
        )
        break
      }
    }
    return found
  } finally {
    stage.close()
  }
}
