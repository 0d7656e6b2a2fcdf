/*
 * Fills reels with scenes of titles, captions, shapes and effects, and expects an export of each
 * reel to look like the stage. Each function adds named scenes to the reel it is given; a scene's
 * callback first lays a gradient as the main clip and then places its texts or shapes on it. Some
 * scenes also name the moments to look at, chosen so that an animation is under way. The table at
 * the end runs each function as a test of its own, after the fonts are loaded.
 */
import { expect, test } from 'vitest'
import { SHAPE_PRESETS } from '../../model/shapes'
import { layoutCaptionWords } from '../../model/text/captionLayout'
import { FONT_CATALOG } from '../../model/text/fonts'
import type { CaptionAnim, ClipText, Gradient } from '../../model/types'
import { differences } from '../testing/compareStage'
import { loadFonts } from '../testing/loadFonts'
import { fx, type Reel, type Values } from '../testing/reel'

const linear = { easing: 'linear' } as const
const shadow = { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 }
const glow = { color: '#fff', opacity: 0.9, sizePct: 2, spreadPct: 0.5 }
const colors = (type: Gradient['type']): Gradient => ({
  type,
  angleDeg: 40,
  stops: [
    { offset: 0, color: '#fff' },
    { offset: 1, color: '#f00' },
  ],
})

function titles(reel: Reel) {
  for (const bold of [false, true]) {
    // The catalog is cut in two so that the labels fit the frame. Eleven fonts fill two columns
    // and six rows, the last one at 10 + 16 * 5 = 90 percent.
    for (const fonts of [FONT_CATALOG.slice(0, 11), FONT_CATALOG.slice(11)]) {
      reel.scene(`fonts from ${fonts[0]?.key}${bold ? ' in bold' : ''}`, () => {
        reel.main({}, 'gradient')
        for (const [i, { key, label }] of fonts.entries()) {
          const place = { xPct: i % 2 ? 74 : 26, yPct: 10 + 16 * Math.floor(i / 2) }
          reel.text(label.slice(0, 9), { ...place, fontFamily: key, fontSizePct: 12, bold })
        }
      })
    }
  }
  const looks: [Partial<ClipText>, Values?][] = [
    [{ italic: true, align: 'left' }],
    [{ align: 'right', background: '#d02060cc' }],
    [
      { background: '#000' },
      { transform: { xPct: 50, yPct: 50, scale: 1, rotateDeg: 20 }, opacity: 0.6, fadeInMs: 900 },
    ],
    [{ effects: { dropShadow: shadow } }],
    [{ effects: { outerGlow: glow } }],
    [{ effects: { innerGlow: { ...glow, color: '#f00' }, innerShadow: { ...shadow, color: '#00f' } } }],
    [{ gradient: colors('linear') }],
    [{ gradient: colors('radial') }],
    [{ gradient: colors('conic') }],
  ]
  // Nine looks make a scene of five and one of four. A tenth still fits, but an eleventh would be
  // left out unless another start is added.
  for (const start of [0, 5]) {
    reel.scene(`looks from ${start}`, () => {
      reel.main({}, 'gradient')
      for (const [i, [text, values]] of looks.slice(start, start + 5).entries()) {
        const place = { xPct: i % 2 ? 74 : 26, yPct: 18 + 32 * Math.floor(i / 2) }
        // The look is spread last, so that it wins over the size, place and weight that all of
        // them share.
        reel.text('Grüße\naus Zürich', { ...place, fontSizePct: 12, bold: true, ...text }, values)
      }
    })
  }
  const way = [
    { atMs: 0, easing: 'ease-in', xPct: 20, yPct: 20, fontSizePct: 10, color: '#f00', rotateDeg: 0 },
    { atMs: 1000, ...linear, xPct: 80, yPct: 80, fontSizePct: 30, color: '#0f0', rotateDeg: 90 },
  ] as const
  // Returns the callback instead of running it, because a scene calls it later with no arguments.
  const split = (type: string) => () => {
    reel.main({}, 'gradient')
    reel.text('Two parts', { fontSizePct: 20 }, { fx: [fx(type)] })
    reel.splitLast()
  }
  for (const type of ['typewriter', 'float']) {
    reel.scene(`a title split during its ${type}`, split(type), [300, 600])
  }
  reel.scene('a title with keyframes', () => {
    reel.main({}, 'gradient')
    // The spread makes a mutable array of the readonly tuple that `as const` gives.
    reel.text('Moving', {}, { keyframes: [...way] })
  })
}

function captions(reel: Reel) {
  // Four words of 250 ms fill the clip's 1000 ms without a gap. The times below, 100, 400 and 900,
  // fall into the first, second and fourth word.
  const words = ['One', 'two', 'three', 'four'].map((text, i) => ({
    text,
    startMs: 250 * i,
    endMs: 250 * (i + 1),
  }))
  const shown = (fontSizePct: number, styles: readonly CaptionAnim['style'][]) => {
    reel.main({}, 'gradient')
    reel.text('A classic caption', { fontSizePct: 9, yPct: 86, background: '#000000aa' })
    for (const [i, style] of styles.entries()) {
      const captionAnim = layoutCaptionWords({
        words,
        clipStartMs: 0,
        clipDurationMs: 1000,
        style,
        highlight: '#ffd400',
        bold: true,
        emoji: { char: '🎉', triggerIndex: 1 },
      })
      // A caption missing from both the stage and the export would count as equal, so the scene
      // has to fail here.
      if (!captionAnim) throw new Error('no caption')
      // Up to three styles lie at 14, 38 and 62 percent, above the classic caption at 86.
      reel.text('', { fontSizePct, yPct: 14 + 24 * i, bold: true, captionAnim })
    }
  }
  const times = [100, 400, 900]
  reel.scene('captions', () => shown(15, ['pop', 'karaoke', 'pill']), times)
  reel.scene('captions of two lines', () => shown(28, ['karaoke']), times)
  reel.scene('marked captions of two lines', () => shown(28, ['pill']), times)
}

function shapes(reel: Reel) {
  reel.scene('shapes', () => {
    reel.main({}, 'gradient')
    for (const [i, { key }] of SHAPE_PRESETS.entries()) {
      // Three columns and two rows, each shape turned 10 degrees further than the one before. The
      // fifth, with i = 4, lies at 50 and 72 percent and is turned by 40 degrees.
      const place = { xPct: 20 + 30 * (i % 3), yPct: i < 3 ? 28 : 72, scale: 0.9, rotateDeg: 10 * i }
      reel.shape(key, { transform: place })
    }
  })
  reel.scene(
    'faint shapes',
    () => {
      reel.main({}, 'gradient')
      const at = (xPct: number) => ({ transform: { xPct, yPct: 50, scale: 1 } })
      // Opacity falls evenly from 1 to 0, so that it is 0.6 at 400 ms and about a third at 667 ms.
      // Together with the two shapes below, this covers three ways to be faint: a fixed value, a
      // fade and keyframes.
      const keyframes = [
        { atMs: 0, ...linear, xPct: 80, yPct: 50, opacity: 1 },
        { atMs: 1000, ...linear, xPct: 80, yPct: 50, opacity: 0 },
      ] as const
      reel.shape('rect', { ...at(20), opacity: 0.4 })
      reel.shape('rect', { ...at(50), fadeInMs: 900, fadeInCurve: 'exponential' })
      reel.shape('rect', { keyframes: [...keyframes] })
    },
    [400, 667],
  )
  const way = [
    { atMs: 0, easing: 'ease-out', xPct: 10, yPct: 20, scale: 0.5, rotateDeg: 0 },
    { atMs: 1000, ...linear, xPct: 90, yPct: 80, scale: 2, rotateDeg: 180 },
  ] as const
  reel.scene(
    'a shape with keyframes',
    () => {
      reel.main({}, 'gradient')
      reel.shape('triangle', { keyframes: [...way] })
    },
    [200, 800],
  )
}

/**
 * The order matters: the first name goes into a scene's title, and the shapes take only the first
 * five, which leaves out the typewriter.
 */
const ON_LETTERS = ['fade', 'slide', 'zoom', 'pop', 'float', 'typewriter']
const ON_PIXELS = ['dissolve', 'smoke', 'shine', 'glitch', 'neon']

function effects(reel: Reel) {
  for (const direction of ['in', 'out']) {
    for (const types of [ON_LETTERS, ON_PIXELS]) {
      reel.scene(
        `effects from ${types[0]} ${direction}`,
        () => {
          reel.main({}, 'gradient')
          for (const [i, type] of types.entries()) {
            // Two columns, with rows at 18, 50 and 82 percent: room for the six types of the
            // longer list.
            const place = { xPct: i % 2 ? 74 : 26, yPct: 18 + 32 * Math.floor(i / 2) }
            reel.text(type, { ...place, fontSizePct: 20, bold: true }, { fx: [fx(type, { direction })] })
          }
        },
        [400, 667],
      )
    }
  }
}

function effectsOnShapes(reel: Reel) {
  reel.scene(
    'effects on shapes',
    () => {
      reel.main({}, 'gradient')
      for (const [i, type] of [...ON_LETTERS.slice(0, 5), ...ON_PIXELS].entries()) {
        // Ten shapes in rows of four. The last one, with i = 9, lies at 14 + 24 = 38 and 18 + 64 =
        // 82 percent.
        const transform = { xPct: 14 + 24 * (i % 4), yPct: 18 + 32 * Math.floor(i / 4), scale: 0.7 }
        reel.shape('rect', { transform, fx: [fx(type)] })
      }
    },
    [400, 700],
  )
  reel.scene('a glitch of what can be seen through', () => {
    reel.main({}, 'gradient')
    // The last two hex digits are the alpha: 0x60 is 96 of 255, so that the gradient shows through
    // the letters.
    const colour = { color: '#FFFFFF60', fontSizePct: 50, bold: true }
    reel.shape('glass', { transform: { xPct: 50, yPct: 25, scale: 2 }, fx: [fx('glitch')] })
    reel.text('HHH', { ...colour, xPct: 50, yPct: 75 }, { fx: [fx('glitch')] })
  })
}

test.each([
  { name: 'titles', fill: titles },
  { name: 'captions', fill: captions },
  { name: 'shapes', fill: shapes },
  { name: 'effects on letters', fill: effects },
  { name: 'effects on shapes', fill: effectsOnShapes },
])('exports look like the stage: $name', async ({ fill }) => {
  await loadFonts()
  expect(await differences(fill, { captured: true })).toEqual({})
})
