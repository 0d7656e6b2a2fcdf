import { expect } from 'vitest'
import { commands, page } from 'vitest/browser'
import type { RenderPlan } from '../../../bridge/renderPlan'
import { imageDataOf, openStage } from '../../preview/testing/stage'
import { captureStage } from '../capture/captureStage'
import { atOutputSize } from '../prepare/atOutputSize'
import { prepareRenderPlan } from '../prepare/prepareRenderPlan'
import { Reel } from './reel'

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Frames of a plan, rendered by FFmpeg, as base64 PNGs. */
    renderFrames: (plan: RenderPlan, frames: readonly number[]) => Promise<string[]>
    makeFilm: (name: string, source: string) => Promise<string>
    keepPicture: (name: string, png: string) => Promise<void>
  }
}

const FPS = 30
const SIZE = { width: 640, height: 360 }

/** Small pictures to compare: what stands half a pixel aside is no difference. */
const SMALL = { w: 64, h: 36 }

function small(picture: CanvasImageSource): ImageData {
  const canvas = new OffscreenCanvas(SMALL.w, SMALL.h)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('no canvas')
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, SMALL.w, SMALL.h)
  return imageDataOf(canvas, SMALL.w, SMALL.h)
}

/** The part of the picture where a difference could be seen. */
function difference(a: ImageData, b: ImageData): number {
  const apart = a.data.filter((value, i) => Math.abs(value - (b.data[i] ?? 0)) > 24)
  return apart.length / (3 * SMALL.w * SMALL.h)
}

/** How much neighbouring pixels differ: more in a sharp or grainy picture, less in a soft one. */
function detail({ data, width, height }: ImageData): number {
  let sum = 0
  for (let y = 1; y < height; y++) {
    for (let x = 1; x < width; x++) {
      const at = 4 * (y * width + x) + 1
      const value = data[at] ?? 0
      sum += Math.abs(value - (data[at - 4] ?? 0)) + Math.abs(value - (data[at - 4 * width] ?? 0))
    }
  }
  return sum / (width * height)
}

const films = () =>
  Promise.all([
    commands.makeFilm('reel-test.mp4', `testsrc2=s=640x360:r=${FPS}:d=10`),
    commands.makeFilm(
      'reel-gradient.mp4',
      `gradients=s=640x360:r=${FPS}:d=10:c0=0x2040c0:c1=0xf0d040:c2=0x902020:nb_colors=3:speed=0.02:seed=5`,
    ),
    commands.makeFilm('reel-tall.mp4', `testsrc=s=270x360:r=${FPS}:d=10`),
  ])

/** Compares stage and export at every moment of a reel; answers where they differ, and by how much. */
export async function differences(fill: (reel: Reel) => void, captured = false) {
  const media = await films()
  let reel: Reel | undefined
  const stage = await openStage(
    store => {
      store.composition.snapMode = false
      reel = new Reel(store, media)
      fill(reel)
      Object.assign(store.composition, { ...SIZE, fps: FPS })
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
    const { plan, reasons } = await prepareRenderPlan(wanted, 'org', { excludeAudio: true })
    if (!plan) throw new Error(reasons.join('; '))
    const frames = moments.map(({ atMs }) => Math.floor((atMs * FPS) / 1000 + 0.01))
    const pngs = await commands.renderFrames(plan, frames)

    const found: Record<string, string> = {}
    for (const [i, { name, atMs }] of moments.entries()) {
      const image = new Image()
      image.src = `data:image/png;base64,${pngs[i]}`
      await image.decode()
      const exported = { small: small(image), detail: detail(imageDataOf(image, SIZE.width, SIZE.height)) }
      await show(atMs + 1)

      // Pictures inside filters come a little later than the frame itself.
      let apart = ''
      const giveUpAt = performance.now() + 1500
      do {
        const shown = await picture()
        const bitmap = await createImageBitmap(shown)
        const share = difference(small(bitmap), exported.small)
        const softer = detail(shown) / exported.detail
        apart =
          share < 0.05 && (Math.abs(detail(shown) - exported.detail) < 2 || (softer > 0.75 && softer < 1.33))
            ? ''
            : `${(100 * share).toFixed(1)} % ×${softer.toFixed(2)}`
        if (captured && !apart) {
          const capture = captureStage(stage.stage, SIZE)
          const captureShare = capture ? difference(small(capture), exported.small) : 1
          if (captureShare >= 0.05) apart = `captured ${(100 * captureShare).toFixed(1)} %`
        }
        if (performance.now() > giveUpAt || import.meta.env.VITE_KEEP) {
          const sheet = new OffscreenCanvas(2 * SIZE.width, SIZE.height)
          const context = sheet.getContext('2d')
          context?.drawImage(bitmap, 0, 0)
          context?.drawImage(image, SIZE.width, 0)
          const bytes = new Uint8Array(await (await sheet.convertToBlob()).arrayBuffer())
          await commands.keepPicture(
            name,
            btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join('')),
          )
        }
      } while (apart && performance.now() < giveUpAt)
      if (apart) found[name] = apart
    }
    return found
  } finally {
    stage.close()
  }
}

export const expectAlike = async (fill: (reel: Reel) => void, captured = false) =>
  expect(await differences(fill, captured)).toEqual({})
