/*
 * Checks that a rendered frame and a capture look like the stage. Each scene fills a composition
 * while the stage is being opened; then one moment is shown, the plan made from the stored
 * composition is rendered by FFmpeg, and the stage is captured. All pictures are shrunk to the
 * same small size before their colours are compared. The rendered frame is fetched once, while the
 * stage is read again and again until it agrees or time runs out.
 */
import { expect, test } from 'vitest'
import { commands } from 'vitest/browser'
import type { RenderPlan } from '../../bridge/renderPlan'
import { effectEntry, fxDefaults } from '../model/fx/catalog'
import type { CompositionStore } from '../model/store'
import { layoutCaptionWords } from '../model/text/captionLayout'
import type { ClipText, EditorClip, FxSpan, Gradient } from '../model/types'
import { addVideo, imageDataOf, makeFootage, openStage } from '../preview/testing/stage'
import { captureStage } from './capture/captureStage'
import { prepareRenderPlan } from './prepare/prepareRenderPlan'

/**
 * Gives the command a type only. It runs on the test server, since FFmpeg can't be started from
 * the page.
 */
declare module 'vitest/browser' {
  interface BrowserCommands {
    /** A frame of a plan, rendered by FFmpeg, as a base64 PNG. */
    renderFrame: (plan: RenderPlan, frame: number) => Promise<string>
  }
}

const FPS = 30
/**
 * 60 frames at 30 a second, so the moment compared, 850 ms, lies well inside a clip of this
 * length.
 */
const LENGTH_MS = 2000

type Values = Partial<EditorClip>

/**
 * Short ways to put clips into a composition. Values given by a scene are spread last, so they win
 * over the defaults here.
 */
class Scene {
  constructor(
    readonly comp: CompositionStore,
    readonly films: readonly [string, string],
  ) {}

  main(values: Values = {}, film: 0 | 1 = 0) {
    addVideo(this.comp, this.films[film], { durationMs: LENGTH_MS, ...values })
  }

  /**
   * Each call adds a track of its own, so clips put in one after the other can overlap in time.
   */
  above(values: Values) {
    const trackId = this.comp.addTrack('video')?.id ?? ''
    addVideo(this.comp, this.films[1], { trackId, startMs: 0, durationMs: LENGTH_MS, ...values })
  }

  /**
   * What belongs to the text and what belongs to the clip are set by separate updates; `text`
   * can't change the duration, `values` can.
   */
  text(content: string, text: Partial<ClipText>, values: Values = {}) {
    const clip = this.comp.addTextClip('title', 0, this.comp.addTrack('text')?.id)
    if (!clip) throw new Error('no text')
    this.comp.updateText(clip.id, { content, ...text })
    this.comp.updateClip(clip.id, { durationMs: LENGTH_MS, ...values })
  }

  shape(key: string, values: Values) {
    const clip = this.comp.addShapeClip(key, 0, this.comp.addTrack('video')?.id)
    if (clip) this.comp.updateClip(clip.id, { durationMs: LENGTH_MS, ...values })
  }
}

/**
 * Parameters not given keep the catalogue's defaults; an unknown type starts with none. The type
 * is also the id, so two effects of one type on a clip would share it.
 */
function fx(type: string, params: FxSpan['params'] = {}, durationMs = LENGTH_MS): FxSpan {
  const defaults = fxDefaults(effectEntry(type) ?? { params: [] })
  return { id: type, type, startMs: 0, durationMs, easing: 'linear', params: { ...defaults, ...params } }
}

const linear = { easing: 'linear' } as const
const grade = {
  exposure: 0.3,
  contrast: 0.2,
  saturation: -0.5,
  temperature: 0.5,
  tint: -0.2,
  highlights: 0,
  shadows: 0.3,
}
const shadow = { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 }
const rainbow: Gradient = {
  type: 'linear',
  angleDeg: 90,
  stops: [
    { offset: 0, color: '#ff0' },
    { offset: 1, color: '#f0f' },
  ],
}

/** So many words that their pictures share a sheet. */
function captions(scene: Scene) {
  // Three blocks below each other, at 20, 45 and 70 percent of the height, one for each style.
  for (const [i, style] of (['pop', 'karaoke', 'pill'] as const).entries()) {
    // Sixteen words, AA to PP, of 125 ms each fill the 2000 ms exactly. At 850 ms the seventh is
    // being spoken: GG, from 750 to 875.
    const words = Array.from({ length: 16 }, (_, k) => ({
      text: String.fromCharCode(65 + k).repeat(2),
      startMs: 125 * k,
      endMs: 125 * (k + 1),
    }))
    const timing = { clipStartMs: 0, clipDurationMs: LENGTH_MS }
    const captionAnim = layoutCaptionWords({
      words,
      ...timing,
      style,
      highlight: '#ffd400',
      bold: true,
      emoji: null,
    })
    // The content stays empty because the words come with `captionAnim`; without a layout the
    // spread adds nothing.
    scene.text('', { yPct: 20 + 25 * i, fontSizePct: 7, bold: true, ...(captionAnim && { captionAnim }) })
  }
}

/**
 * The films change at 1000 ms, so the moment compared lies 150 ms before the cut, where the
 * transition has to be under way already.
 */
const transition = (type: string) => (scene: Scene) => {
  scene.main({ durationMs: 1000, transitionAfter: { type, durationMs: 1000 } })
  scene.main({ startMs: 1000, durationMs: 1000 }, 1)
}

const scenes: Record<string, (scene: Scene) => void> = {
  titles(scene) {
    scene.main({ color: grade })
    scene.text('Grüße aus\nZürich', { fontSizePct: 14, yPct: 30 })
    scene.text('Box', { xPct: 15, yPct: 50, background: '#d02060cc' }, { opacity: 0.7 })
    const effects = { outerGlow: { color: '#fff', opacity: 0.9, sizePct: 2, spreadPct: 0.5 } }
    scene.text('Gradient', {
      yPct: 75,
      fontSizePct: 16,
      gradient: rainbow,
      effects,
    })
  },
  captions(scene) {
    scene.main()
    captions(scene)
  },
  'letters in motion'(scene) {
    scene.main({ transform: { xPct: 30, yPct: 60, scale: 1.5 } })
    // These two last 1400 and 1500 ms, so at 850 ms both are still halfway and not yet finished.
    scene.text('DISSOLVE', { yPct: 15, fontSizePct: 14 }, { fx: [fx('dissolve', {}, 1400)] })
    scene.text('SMOKE', { yPct: 35, fontSizePct: 14 }, { fx: [fx('smoke', {}, 1500)] })
    scene.text('GLITCH', { yPct: 55, fontSizePct: 14 }, { fx: [fx('glitch')] })
    scene.text('Typewriter', { yPct: 75, fontSizePct: 12 }, { fx: [fx('typewriter')] })
    scene.text('Slide', { yPct: 90, fontSizePct: 10 }, { fx: [fx('slide')] })
  },
  'framed layers'(scene) {
    // At 850 of 2000 ms, 0.425 of the way, the picture stands at about 62.75 and 37.25 percent
    // with a scale of 1.425.
    const keyframes = [
      { ...linear, atMs: 0, xPct: 50, yPct: 50, scale: 1 },
      { ...linear, atMs: LENGTH_MS, xPct: 80, yPct: 20, scale: 2 },
    ]
    scene.main({ keyframes })
    const frame = {
      shape: 'circle',
      borderWidth: 12,
      borderColor: '#ffcc00',
      effects: { dropShadow: shadow },
    } as const
    scene.above({ transform: { xPct: 25, yPct: 30, scale: 0.4 }, frame })
    scene.above({
      transform: { xPct: 75, yPct: 35, scale: 0.4, rotateDeg: 12 },
      frame: { shape: 'rounded', borderWidth: 0, borderColor: '#fff' },
      effects: [{ type: 'vignette', amount: 1 }],
    })
    const way = [
      { ...linear, atMs: 0, xPct: 20, yPct: 80, scale: 0.2, rotateDeg: 0 },
      { ...linear, atMs: LENGTH_MS, xPct: 90, yPct: 80, scale: 0.5, rotateDeg: 90 },
    ]
    scene.above({ opacity: 0.5, keyframes: way })
  },
  shapes(scene) {
    scene.main({ effects: [{ type: 'light-leak', amount: 0.8 }] })
    // The shapes run down a diagonal, from 12 and 20 percent to 88 and 80, and each is turned 10
    // degrees further than the one before.
    for (const [i, key] of ['rect', 'circle', 'triangle', 'line', 'glass'].entries()) {
      scene.shape(key, { transform: { xPct: 12 + 19 * i, yPct: 20 + 15 * i, scale: 0.8, rotateDeg: 10 * i } })
    }
  },
  weather(scene) {
    scene.main({ fx: [fx('snow'), fx('spotlight')] })
    scene.above({ fx: [fx('bokeh'), fx('duotone')] })
  },
  'a glitch and a zoom': scene => scene.main({ fx: [fx('glitch'), fx('zoom')] }),
  'fade to black': transition('fade-black'),
  'slide left': transition('slide-left'),
  'circle open': transition('circle-open'),
  'clock wipe': transition('radial'),
}

/** Small pictures to compare: what stands half a pixel aside is no difference. */
const SMALL = { w: 64, h: 36 }

/**
 * Smoothing of high quality blends the pixels that fall together, so fine edges count by their
 * average instead of by which pixel was picked.
 */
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
  // A value counts when it is more than 24 of 255 apart. The divisor has three colours for each
  // pixel, 6912 in all; alpha is compared too, but adds nothing while both pictures are opaque.
  const apart = a.data.filter((value, i) => Math.abs(value - (b.data[i] ?? 0)) > 24)
  return apart.length / (3 * SMALL.w * SMALL.h)
}

/** Captures leave out the masks of transitions. */
const MASKED = ['circle open', 'clock wipe']

test.each(Object.entries(scenes))('exports and captures what the stage shows: %s', async (name, fill) => {
  // The films have their two hues in opposite order, so a picture taken from the wrong film shows.
  // They are made first because filling a scene can't wait for them.
  const films = [await makeFootage({ hue: [100, 170] }), await makeFootage({ hue: [170, 100] })] as const
  const { comp, stage, show, picture, close } = await openStage(store => fill(new Scene(store, films)), {
    playerMode: true,
  })
  try {
    Object.assign(comp.composition, { width: 640, height: 360, fps: FPS })
    const frame = 25
    // The middle of the frame: 25.5 * 1000 / 30 = 850 ms. A little rounding either way still stays
    // within frame 25.
    await show(((frame + 0.5) * 1000) / FPS)

    // Files of the test server, as if they were on this device.
    const stored = JSON.stringify(comp.composition).replaceAll('"orgFileId":"', '"orgFileId":"local:')
    // The plan is made from a parsed copy, so the changed file ids never reach the composition on
    // the stage. Sound isn't compared and is left out.
    const { plan, reasons } = await prepareRenderPlan(JSON.parse(stored), 'org', { excludeAudio: true })
    if (!plan) throw new Error(reasons.join('; '))
    const image = new Image()
    image.src = `data:image/png;base64,${await commands.renderFrame(plan, frame)}`
    // An image that isn't decoded yet would be drawn as nothing.
    await image.decode()
    const exported = small(image)

    // Pictures inside filters come a little later than the frame itself.
    const differences = async () => {
      const shown = small(await createImageBitmap(await picture()))
      const captured = MASKED.includes(name) ? null : captureStage(stage, { width: 640, height: 360 })
      // The worse of the two comparisons counts, so export and capture both have to match the
      // stage.
      return Math.max(difference(shown, exported), captured ? difference(shown, small(captured)) : 0)
    }
    // Less than 5 percent means at most 345 of the 6912 values. The comparison is repeated every
    // 200 ms for up to 8 seconds.
    await expect.poll(differences, { timeout: 8000, interval: 200 }).toBeLessThan(0.05)
  } finally {
    // Closes the stage after a failure too, so that it doesn't stay open during the next scene.
    close()
  }
})
