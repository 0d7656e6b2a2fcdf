import type { AnimateAsset } from '../../bridge/animate'
import type { Offscreen } from '../../platform/offscreen'
import type { AnimationPages } from './animationPages'
import { holdClock } from './heldClock'

export interface DrawingLimits {
  /** Each for the page, and for its typefaces and media. */
  loadMs: number
  /** For one frame, and for its picture. */
  stepMs: number
}

/** The same each time, so that an animation keeps its look when it is rendered again. */
const SEED = 1

export interface Drawing {
  document: string
  assets: readonly AnimateAsset[]
  width: number
  height: number
  /** What the page takes for the date at its beginning. */
  epochMs: number
}

/** A document that stands still until it is told what time it is. */
interface DrawnPage {
  /** Brings it to a frame; one that is not seen may stay unpainted. */
  tick(atMs: number, frame: number, isSeen: boolean): Promise<void>
  showTransparency(): Promise<void>
  /** A PNG of the frame that it was brought to last. */
  capture(frame: number): Promise<Buffer>
  close(): Promise<void>
}

export async function openDrawnPage(
  browser: Offscreen,
  pages: AnimationPages,
  { document, assets, width, height, epochMs }: Drawing,
  { loadMs, stepMs }: DrawingLimits,
): Promise<DrawnPage> {
  const { url, takeDown } = pages.putUp(document, assets)
  const script = `(${holdClock})(${epochMs}, ${SEED})`
  const opening = browser.open({ url, width, height, script, limitMs: loadMs })
  const page = await within('loading the page', loadMs, opening).catch(error => {
    takeDown()
    opening.then(late => late.close()).catch(() => {})
    throw error
  })
  async function close() {
    takeDown()
    await page.close()
  }
  try {
    await within('loading fonts and media', loadMs, page.evaluate('__tovu.ready()'))
    await within('loading the page', stepMs, page.evaluate('__tovu.freeze(0)'))
  } catch (error) {
    await close()
    throw error
  }
  /** Of how it looks, until that changes. */
  let picture: Buffer | null = null
  return {
    async tick(atMs, frame, isSeen) {
      const ticked = page.evaluate<boolean>(`__tovu.tick(${atMs.toFixed(4)}, ${frame}, ${isSeen})`)
      if (await within(`frame ${frame}`, stepMs, ticked)) picture = null
    },
    async showTransparency() {
      await within('loading the page', stepMs, page.evaluate('__tovu.checker(true)'))
      picture = null
    },
    async capture(frame) {
      picture ??= await within(`capturing frame ${frame}`, stepMs, page.capture())
      return picture
    },
    close,
  }
}

/** Fails when a page takes longer; what it does then is no longer waited for. */
async function within<Answer>(step: string, limitMs: number, work: Promise<Answer>): Promise<Answer> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${step} took longer than ${limitMs / 1000} s`)), limitMs)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}
