import { test } from 'vitest'
import { page } from 'vitest/browser'
import { addVideo, makeFootage, openStage } from './testing/stage'
import type { CompositionStore } from '../model/store'

const shot = (el: HTMLElement, name: string) =>
  page.elementLocator(el).screenshot({ path: `/work/main/dist/test-media/${name}.png` })

const scenes: Record<string, (c: CompositionStore, a: string, b: string) => number> = {
  titles(c, a) {
    addVideo(c, a)
    const t = c.addTextClip('title', 0)
    if (t) c.updateText(t.id, { content: 'Grüße aus\nZürich', fontSizePct: 14, yPct: 30 })
    const g = c.addTextClip('title', 0, c.addTrack('text')?.id)
    if (g)
      c.updateText(g.id, {
        content: 'Gradient',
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
    return 1000
  },
  overlays(c, a, b) {
    addVideo(c, a)
    const up = c.addTrack('video')
    const id = addVideo(c, b, {
      trackId: up?.id ?? '',
      startMs: 0,
      transform: { xPct: 25, yPct: 30, scale: 0.4 },
      frame: {
        shape: 'circle',
        borderWidth: 12,
        borderColor: '#ffcc00',
        effects: { dropShadow: { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 } },
      },
    })
    void id
    const up2 = c.addTrack('video')
    addVideo(c, b, {
      trackId: up2?.id ?? '',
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
    for (const [i, k] of ['rect', 'circle', 'triangle', 'line', 'glass'].entries()) {
      const s = c.addShapeClip(k, 0)
      if (s) c.setClipTransform(s.id, { xPct: 12 + i * 19, yPct: 80, scale: 0.6 })
    }
    return 1000
  },
}
for (const type of [
  'grain',
  'vignette',
  'aberration',
  'scanlines',
  'glow',
  'duotone',
  'posterize',
  'blur',
  'sharpen',
  'cinema-bars',
  'light-leak',
]) {
  scenes[`look-${type}`] = (c, a) => {
    addVideo(c, a, { effects: [{ type, amount: 0.8 }] })
    return 1000
  }
}
for (const type of ['snow', 'rain', 'fog', 'bokeh', 'spotlight', 'glitch']) {
  scenes[`fx-${type}`] = (c, a) => {
    const id = addVideo(c, a)
    c.addFx(id, type, { atMs: 0, durationMs: 4000 })
    return 2000
  }
}
for (const type of ['dissolve', 'smoke', 'shine', 'glitch', 'neon', 'typewriter']) {
  scenes[`text-${type}`] = (c, a) => {
    addVideo(c, a)
    const t = c.addTextClip('title', 0)
    if (t) {
      c.updateText(t.id, { content: 'Dissolving title', fontSizePct: 16, yPct: 50 })
      c.addFx(t.id, type, { atMs: 0, durationMs: 2000 })
    }
    return 800
  }
}

test('gallery', async () => {
  const a = await makeFootage({ hue: [110, 150] })
  const b = await makeFootage({ hue: [180, 100] })
  const only = (globalThis as unknown as { only?: string }).only
  for (const [name, fill] of Object.entries(scenes)) {
    if (only && !name.includes(only)) continue
    let at = 0
    const s = await openStage(c => {
      at = fill(c, a, b)
      c.clearSelection()
    })
    await s.show(at)
    await new Promise(r => setTimeout(r, 300))
    await shot(s.stage, name)
    s.close()
  }
}, 120000)
