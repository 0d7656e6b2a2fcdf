/*
 * Takes screenshots of the inspector to be looked at by eye; nothing is compared, so a test fails
 * only when a step throws. For both themes and two panel widths, each case builds its own
 * composition and panel, selects a clip and a tab, and saves up to three pictures while scrolling
 * down the pane.
 */
import { test } from 'vitest'
import { page } from 'vitest/browser'
import { compWith } from '../../model/testing/sampleComp'
import { openPanel } from '../../panels/testing/openPanel'
import EditorInspector from './EditorInspector.vue'
import regular from '@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf?url'
import bold from '@expo-google-fonts/inter/600SemiBold/Inter_600SemiBold.ttf?url'

function sample() {
  const comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 8000, label: 'Lake at first light.mp4' },
    { id: 'M2', startMs: 8000, durationMs: 8000 },
    { id: 'V1', startMs: 0, durationMs: 4000, label: 'Sand slope.jpg', mimeType: 'image/jpeg' },
    { id: 'T1', startMs: 0, durationMs: 4000 },
    { id: 'A1', startMs: 0, durationMs: 4000, label: 'Voice.mp3' },
  ])
  // Values away from neutral, so that the pictures show sliders and a curve in use.
  comp.setClipColor('M1', {
    exposure: 0.2,
    contrast: -0.1,
    saturation: 0,
    temperature: 0.3,
    tint: 0,
    highlights: 0,
    shadows: 0,
    curves: {
      master: [
        { x: 0, y: 0.1 },
        { x: 0.4, y: 0.3 },
        { x: 1, y: 1 },
      ],
      r: [
        { x: 0, y: 0 },
        { x: 1, y: 1 },
      ],
      g: [
        { x: 0, y: 0 },
        { x: 1, y: 1 },
      ],
      b: [
        { x: 0, y: 0 },
        { x: 1, y: 1 },
      ],
    },
  })
  comp.setEffects('M1', [
    { type: 'grain', amount: 0.4 },
    { type: 'duotone', amount: 0.8 },
  ])
  comp.setClipFrame('V1', {
    shape: 'rounded',
    borderWidth: 4,
    borderColor: '#FFFFFF',
    effects: { dropShadow: { color: '#000000', opacity: 0.6, xPct: 0.3, yPct: 0.6, blurPct: 1.2 } },
  })
  comp.addFx('V1', 'fade')
  comp.addKeyframe('V1', 500)
  comp.updateKeyframeAt('V1', 500, { xPct: 20, opacity: 0.5 })
  comp.addKeyframe('V1', 2500)
  comp.updateKeyframeAt('V1', 2500, { xPct: 70, opacity: 1, scale: 0.8 })
  comp.setPropertyEasing('V1', 500, 'position', 'ease-in-out')
  comp.updateText('T1', {
    gradient: {
      type: 'linear',
      angleDeg: 90,
      stops: [
        { offset: 0, color: '#F76B15' },
        { offset: 1, color: '#E93D8280' },
      ],
    },
    effects: { outerGlow: { color: '#FFFFFF', opacity: 0.85, sizePct: 1.6, spreadPct: 0.3 } },
  })
  const shape = comp.addShapeClip('rect', 9000)
  // The 'stage' case selects nothing and needs an empty selection to start from.
  comp.clearSelection()
  return { comp, shapeId: shape?.id ?? '' }
}
/**
 * Name of the picture, the clip to select and the tab. The function receives the id of the shape,
 * which is known only once the sample is built; an empty result selects no clip.
 */
const cases: [string, (s: string) => string, string][] = [
  ['stage', () => '', 'edit'],
  ['footage', () => 'M1', 'edit'],
  ['colour', () => 'M1', 'color'],
  ['eq', () => 'A1', 'eq'],
  ['overlay', () => 'V1', 'edit'],
  ['motion', () => 'V1', 'motion'],
  ['motion-empty', () => 'M2', 'motion'],
  ['text', () => 'T1', 'edit'],
  ['shape', s => s, 'edit'],
]
test.each(['dark', 'light'] as const)('%s', async theme => {
  for (const [url, weight] of [
    [regular, '400'],
    [bold, '700'],
  ] as const) {
    // Awaited before any panel opens, so that no picture is taken with a fallback font.
    document.fonts.add(await new FontFace('EdInter', `url(${url})`, { weight }).load())
  }
  for (const width of [300, 360])
    for (const [name, id, tab] of cases) {
      const { comp, shapeId } = sample()
      const panel = await openPanel(EditorInspector, comp, { width, height: 620, theme })
      const clip = id(shapeId)
      if (clip) comp.selectClip(clip)
      if (name === 'motion') {
        comp.selectFx('V1', comp.clipById('V1')?.fx?.[0]?.id ?? null)
        // The time of V1's first keyframe.
        panel.playback.seek(500)
      }
      await new Promise(r => setTimeout(r, 60))
      if (clip && tab !== 'edit') panel.find(`eip-tab-${tab}`).click()
      await new Promise(r => setTimeout(r, 80))
      const pane = panel.root.querySelector('.eip-pane') as HTMLElement
      for (let part = 0; part < 3; part++) {
        pane.scrollTop = part * 480
        // The browser limits scrollTop to what the pane has. With 300 px to scroll, part 1 stops
        // at 300 and is taken; part 2 stays at 300, not beyond 480, and would repeat it.
        if (part && pane.scrollTop <= (part - 1) * 480) break
        await page
          .elementLocator(panel.root)
          .screenshot({ path: `./shots-tmp/${name}-${theme}-${width}-${part}.png` })
      }
      panel.close()
    }
})
