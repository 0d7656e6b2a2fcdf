/*
 * Draws a set of named scenes twice, once as the preview stage shows them and once through a
 * render plan, and measures how far the two pictures differ. Each scene fills a composition store
 * and returns the moment to compare, in milliseconds. The test turns that moment into a frame
 * number, takes the preview picture, renders the same frame with the `renderFrame` command and
 * writes both side by side into a PNG. The differences are logged, not asserted, so a scene fails
 * when a step throws.
 */
import { test } from 'vitest'
import { commands } from 'vitest/browser'
import { addVideo, makeFootage, openStage } from '../preview/testing/stage'
import { prepareRenderPlan } from './prepare/prepareRenderPlan'
import type { CompositionStore } from '../model/store'
import { fxDefaults, effectEntry } from '../model/fx/catalog'
import type { EditorClip } from '../model/types'

/**
 * The type doubles as the id, so two effects of one type on the same clip would share an id.
 * `params` is spread last and wins over the catalog's defaults.
 */
const fx = (type: string, startMs = 0, durationMs = 2000, params = {}) => ({
  id: type,
  type,
  startMs,
  durationMs,
  easing: 'linear' as const,
  params: { ...fxDefaults(effectEntry(type)!), ...params },
})
type Scene = (c: CompositionStore, a: string, b: string) => number
/**
 * Every call adds a text track, so the texts of a scene can overlap in time. The 2000 ms length
 * covers the sampled moment at 1000 ms; `clip` is spread after it and may replace it.
 */
const text = (c: CompositionStore, content: string, more: object, clip: Partial<EditorClip> = {}) => {
  const t = c.addTextClip('title', 0, c.addTrack('text')?.id)!
  c.updateText(t.id, { content, ...more })
  c.updateClip(t.id, { durationMs: 2000, ...clip })
  return t
}
const scenes: Record<string, Scene> = {
  plain(c, a) {
    addVideo(c, a)
    return 1000
  },
  titles(c, a) {
    addVideo(c, a)
    text(c, 'Grüße aus\nZürich', { fontSizePct: 14, yPct: 30 })
    text(c, 'Gradient', {
      yPct: 75,
      fontSizePct: 16,
      gradient: {
        type: 'linear',
        angleDeg: 90,
        stops: [
          { offset: 0, color: '#ff0' },
          { offset: 1, color: '#f0f' },
        ],
      },
      effects: { outerGlow: { color: '#fff', opacity: 0.9, sizePct: 2, spreadPct: 0.5 } },
    })
    text(c, 'Box', { yPct: 50, xPct: 15, background: '#d02060cc' }, { opacity: 0.7 })
    return 1000
  },
  textfx(c, a) {
    addVideo(c, a)
    text(c, 'DISSOLVE', { yPct: 15, fontSizePct: 14 }, { fx: [fx('dissolve')] })
    text(c, 'SMOKE', { yPct: 35, fontSizePct: 14 }, { fx: [fx('smoke')] })
    text(c, 'SHINE', { yPct: 55, fontSizePct: 14, color: '#3060ff' }, { fx: [fx('shine')] })
    text(c, 'GLITCH', { yPct: 75, fontSizePct: 14 }, { fx: [fx('glitch')] })
    text(c, 'ZOOM', { yPct: 90, fontSizePct: 10 }, { fx: [fx('zoom')] })
    return 1000
  },
  overlays(c, a, b) {
    addVideo(c, a)
    addVideo(c, b, {
      trackId: c.addTrack('video')!.id,
      startMs: 0,
      transform: { xPct: 25, yPct: 30, scale: 0.4 },
      frame: {
        shape: 'circle',
        borderWidth: 12,
        borderColor: '#ffcc00',
        effects: { dropShadow: { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 } },
      },
    })
    addVideo(c, b, {
      trackId: c.addTrack('video')!.id,
      startMs: 0,
      transform: { xPct: 75, yPct: 35, scale: 0.4, rotateDeg: 12 },
      frame: { shape: 'rounded', borderWidth: 0, borderColor: '#fff' },
      effects: [{ type: 'vignette', amount: 1 }],
      color: {
        exposure: 0.3,
        contrast: 0,
        saturation: -1,
        temperature: 0.5,
        tint: 0,
        highlights: 0,
        shadows: 0,
      },
    })
    addVideo(c, b, {
      trackId: c.addTrack('video')!.id,
      startMs: 0,
      opacity: 0.5,
      keyframes: [
        { atMs: 0, easing: 'ease-in-out', xPct: 20, yPct: 80, scale: 0.2, rotateDeg: 0 },
        { atMs: 2000, easing: 'linear', xPct: 90, yPct: 80, scale: 0.5, rotateDeg: 90 },
      ],
    })
    // 800 of 2000 ms is 0.4 of the way between the keyframes. Halfway, a symmetric ease-in-out
    // gives the same value as linear motion, so a wrong easing would not show there.
    return 800
  },
  shapes(c, a) {
    addVideo(c, a)
    // The shapes run down a diagonal: index 0 sits at x 12, y 20 without rotation, index 4 at x
    // 88, y 80, turned by 40 degrees.
    for (const [i, k] of ['rect', 'circle', 'triangle', 'line', 'glass'].entries()) {
      const s = c.addShapeClip(k as never, 0, c.addTrack('video')!.id)
      if (s)
        c.updateClip(s.id, {
          transform: { xPct: 12 + i * 19, yPct: 20 + i * 15, scale: 0.8, rotateDeg: i * 10 },
          durationMs: 2000,
        })
    }
    return 1000
  },
  zoom(c, a) {
    addVideo(c, a, {
      keyframes: [
        { atMs: 0, easing: 'linear', xPct: 50, yPct: 50, scale: 1 },
        { atMs: 2000, easing: 'linear', xPct: 80, yPct: 20, scale: 2 },
      ],
    })
    // Halfway between the two linear keyframes, which makes x 65, y 35 and scale 1.5.
    return 1000
  },
  still(c, a) {
    addVideo(c, a, {
      transform: { xPct: 30, yPct: 60, scale: 1.5 },
      opacity: 0.8,
      color: {
        exposure: 0.2,
        contrast: 0.3,
        saturation: 0.4,
        temperature: 0.2,
        tint: -0.2,
        highlights: 0,
        shadows: 0.2,
      },
    })
    return 1000
  },
  ...Object.fromEntries(
    [
      'grain',
      'blur',
      'sharpen',
      'posterize',
      'aberration',
      'glow',
      'duotone',
      'vignette',
      'scanlines',
      'light-leak',
      'cinema-bars',
    ].map(type => [
      `look-${type}`,
      ((c, a) => {
        addVideo(c, a, { effects: [{ type, amount: 0.6 }] })
        return 1000
      }) as Scene,
    ]),
  ),
  ...Object.fromEntries(
    ['snow', 'rain', 'spotlight', 'fog', 'bokeh', 'glitch', 'vignette', 'flash', 'zoom', 'fade'].map(type => [
      `fx-${type}`,
      ((c, a) => {
        addVideo(c, a, { fx: [fx(type)] })
        return 1000
      }) as Scene,
    ]),
  ),
  ...Object.fromEntries(
    [
      'fade',
      'dissolve',
      'fade-black',
      'fade-white',
      'flash',
      'slide-left',
      'slide-up',
      'wipe-left',
      'wipe-down',
      'circle-open',
      'circle-close',
      'zoom-in',
      'pixelize',
      'radial',
    ].map(type => [
      `tr-${type}`,
      ((c, a, b) => {
        addVideo(c, a, { durationMs: 2000, transitionAfter: { type, durationMs: 1000 } })
        addVideo(c, b, { startMs: 2000, durationMs: 2000 })
        // 160 ms before the second clip starts at 2000 ms.
        return 1840
      }) as Scene,
    ]),
  ),
}
const only = (import.meta.env.VITE_SCENES ?? '') as string
// The variable holds name prefixes separated by commas; left empty, every scene runs. For example
// `tr-fade` picks `tr-fade`, `tr-fade-black` and `tr-fade-white`, while `zoom` does not pick
// `fx-zoom`.
test.each(Object.entries(scenes).filter(([n]) => !only || only.split(',').some(o => n.startsWith(o))))(
  '%s',
  async (name, scene) => {
    const a = await makeFootage({ hue: [100, 170] })
    const b = await makeFootage({ hue: [170, 100] })
    let atMs = 0
    const stage = await openStage(c => {
      c.setCanvas?.(640, 360)
      atMs = scene(c, a, b)
    })
    const comp = stage.comp.composition
    comp.width = 640
    comp.height = 360
    const frame = Math.floor((atMs * 30) / 1000)
    // The preview is shown at the middle of the frame, so rounding can't tip it into a neighbour.
    // At 30 frames a second, 1840 ms is frame 55, shown at 1850 ms.
    await stage.show(((frame + 0.5) * 1000) / 30)
    const shown = await stage.picture()
    const { plan, reasons } = await prepareRenderPlan(
      JSON.parse(JSON.stringify(comp).replaceAll('"orgFileId":"', '"orgFileId":"local:')),
      'org',
      { excludeAudio: true },
    )
    if (!plan) throw new Error(reasons.join())
    const png = await commands.renderFrame(plan, frame)
    const img = new Image()
    img.src = `data:image/png;base64,${png}`
    await img.decode()
    const cv = document.createElement('canvas')
    cv.width = 1300
    cv.height = 360
    const cx = cv.getContext('2d')!
    // `putImageData` ignores scaling, so the preview's pixels go onto a canvas of their own size
    // first and are then drawn at 640 by 360.
    const s = document.createElement('canvas')
    s.width = shown.width
    s.height = shown.height
    s.getContext('2d')!.putImageData(shown, 0, 0)
    cx.drawImage(s, 0, 0, 640, 360)
    cx.drawImage(img, 650, 0)
    const A = cx.getImageData(0, 0, 640, 360).data,
      B = cx.getImageData(650, 0, 640, 360).data
    let sum = 0,
      most = 0
    for (let i = 0; i < A.length; i++) {
      const d = Math.abs(A[i]! - B[i]!)
      sum += d
      most = Math.max(most, d)
    }
    // The sum runs over four channels. Where both pictures are opaque, alpha adds nothing, so 4/3
    // turns the result into a mean over the colours: three colours off by 3 each give 2.25, then
    // 3.
    console.log(name.padEnd(18), 'mean', (((sum / A.length) * 4) / 3).toFixed(2), 'most', most, shown.width)
    await commands.writeFile(
      `/work/main/dist/test-media/cmp-${name}.png`,
      cv.toDataURL().split(',')[1]!,
      'base64',
    )
    stage.close()
  },
)
/**
 * This gives the command a type and produces no code; the test runner has to know a command of the
 * same name.
 */
declare module 'vitest/browser' {
  interface BrowserCommands {
    renderFrame: (plan: unknown, frame: number) => Promise<string>
  }
}
