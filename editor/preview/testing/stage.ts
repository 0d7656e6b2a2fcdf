/*
 * Opens a real preview in the test page and reads back what it paints. openStage fills a fresh
 * store and mounts the preview on it with a clock of its own; show moves that clock and waits, and
 * picture takes the pixels from a screenshot. makeFootage and frameNumber belong together: the one
 * has the frame's number drawn into the clip, the other reads it from the pixels, so a test can
 * tell which frame was on the stage.
 */
import { expect, vi } from 'vitest'
import { createApp, effectScope, h, nextTick, toRef, type App } from 'vue'
import { commands, page } from 'vitest/browser'
import { createPlaybackClock, type PlaybackClock } from '../../model/playbackClock'
import { createCompositionStore, type CompositionStore } from '../../model/store'
import type { EditorClip } from '../../model/types'
import { stageReady } from '../../render/capture/stageReady'
import EditorPreview from '../EditorPreview.vue'
import type { EditorPreviewProps } from '../stageContract'
import type { Footage } from './footage'

/**
 * Ten columns count up to 1023, enough for the 240 frames of the default clip, 8 seconds at 30 a
 * second. frameNumber assumes this width, so footage with other frameBits is misread.
 */
const FRAME_BITS = 10

declare module 'vitest/browser' {
  interface BrowserCommands {
    makeFootage: (footage: Footage) => Promise<string>
    servePage: (url: string, html: string, policy: string) => Promise<void>
  }
}

export const makeFootage = (footage: Partial<Footage> = {}) =>
  commands.makeFootage({ seconds: 8, width: 640, height: 360, frameBits: FRAME_BITS, ...footage })

export interface TestStage {
  comp: CompositionStore
  playback: PlaybackClock
  root: HTMLElement
  stage: HTMLElement
  /** Goes to a time and waits until the stage shows it. */
  show(atMs: number): Promise<void>
  /** What the window really paints. */
  picture(): Promise<ImageData>
  close(): void
}

/** A preview in the page with a stage of 640 × 360 pixels. */
export async function openStage(
  fill: (comp: CompositionStore) => void,
  props: Partial<EditorPreviewProps> = {},
): Promise<TestStage> {
  await page.viewport(1280, 800)
  const comp = createCompositionStore()
  comp.init([])
  fill(comp)
  const scope = effectScope()
  // The clock is made outside a component, so this scope collects its effects for close to stop.
  const playback = scope.run(() => createPlaybackClock(toRef(() => comp.durationMs)))
  if (!playback) throw new Error('no clock')
  const root = document.createElement('div')
  root.style.cssText = 'position:relative;width:656px;height:416px'
  document.body.style.margin = '0'
  document.body.append(root)
  const app: App = createApp({ render: () => h(EditorPreview, { comp, playback, ...props }) })
  app.mount(root)
  await nextTick()
  const stage = root.querySelector<HTMLElement>('.epv-stage')
  if (!stage) throw new Error('no stage')

  return {
    comp,
    playback,
    root,
    stage,
    async show(atMs) {
      playback.seek(atMs)
      // Taken from the clock after the seek and rounded, since the stage notes whole milliseconds:
      // 33.33 is awaited as "33".
      const shownMs = Math.round(playback.displayMs.value)
      const isShown = () => {
        expect(stage.dataset.frameMs).toBe(String(shownMs))
        expect(stageReady(stage), 'films and photos are there').toBe(true)
      }
      await vi.waitFor(isShown, { interval: 10 })
      // The first callback still runs before its frame is painted; the second shows that a paint
      // has come between.
      await nextFrame()
      await nextFrame()
    },
    async picture() {
      const png = await page.elementLocator(stage).screenshot({ base64: true, save: false })
      return pixelsOf(typeof png === 'string' ? png : png.base64)
    },
    close() {
      // Unmounted first, so the preview lets go of the clock before the clock's effects stop.
      app.unmount()
      scope.stop()
      root.remove()
    },
  }
}

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))

async function pixelsOf(base64: string): Promise<ImageData> {
  const bitmap = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob())
  return imageDataOf(bitmap, bitmap.width, bitmap.height)
}

export function imageDataOf(source: CanvasImageSource, width: number, height: number): ImageData {
  const context = new OffscreenCanvas(width, height).getContext('2d')
  if (!context) throw new Error('no canvas')
  context.drawImage(source, 0, 0, width, height)
  return context.getImageData(0, 0, width, height)
}

export function colorAt(
  { data, width, height }: ImageData,
  xPart: number,
  yPart: number,
): [number, number, number] {
  // Four bytes a pixel, row after row: at 640 × 360 the parts 0.05 and 0.3 give 4 * (108 * 640 +
  // 32) = 276608. Both parts have to stay below 1, or the index leaves its row.
  const at = 4 * (Math.floor(yPart * height) * width + Math.floor(xPart * width))
  return [data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0]
}

/** The number that a frame of test footage carries, read where the footage fills the picture. */
export function frameNumber(image: ImageData, yPart = 0.3): number {
  let number = 0
  for (let bit = 0; bit < FRAME_BITS; bit++) {
    // Read in the middle of a column, away from its edges. Column 0 is the lowest bit, so frame 5
    // has columns 0 and 2 bright: 1 + 4.
    const [r, g, b] = colorAt(image, (bit + 0.5) / FRAME_BITS, yPart)
    if (r + g + b > 3 * 127) number += 2 ** bit
  }
  return number
}

export function addVideo(
  comp: CompositionStore,
  srcUrl: string,
  clip: Partial<EditorClip> & { trackId?: string } = {},
): string {
  const { trackId = comp.mainTrack?.id ?? '', startMs, ...values } = clip
  // The 8000 ms match makeFootage's default of 8 seconds. The file id follows from the address, so
  // clips of one address share it.
  const media = { orgFileId: `file-${srcUrl}`, srcUrl, mimeType: 'video/mp4', durationMs: 8000 }
  const added = comp.addFileClip(trackId, media, startMs)
  comp.updateClip(added.id, values)
  return added.id
}
