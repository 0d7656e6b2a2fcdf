/*
 * Checks the look helpers against numbers worked out by hand, on a stage of 640 by 360 pixels with
 * a new store and the playhead at 0. Boxes and masks are tested as geometry, fades and captions at
 * chosen times of a clip, and filter ids as plain strings.
 */
import { expect, test } from 'vitest'
import { createCompositionStore } from '../../model/store'
import type { CaptionAnim, ClipFrame, ClipShape, EditorClip } from '../../model/types'
import { captionLines } from '../../model/text/captionLines'
import { captionView, captionWordIndex } from './captionView'
import { fadeGain } from './fadeGain'
import { filterIds, type FrameContext } from './frameContext'
import { frameMask, layerBox } from './layerBox'

const stage = { width: 640, height: 360 }

/**
 * Media are answered for by fixed values, so the aspect passed in alone decides the height of an
 * overlay.
 */
function contextWith(aspect = 16 / 9): FrameContext {
  const filterId = filterIds(1)
  return {
    comp: createCompositionStore(),
    timeMs: 0,
    stage,
    filterId,
    mediaAspect: () => aspect,
    isUnreadable: () => false,
    inkSize: () => undefined,
  }
}

/**
 * The cast lets a test name just the fields that matter to it; others are undefined when read.
 */
const clipWith = (values: Partial<EditorClip>) => ({ startMs: 0, durationMs: 1000, ...values }) as EditorClip

test.each([
  { aspect: 9 / 16, scale: 0.4, w: 256, h: 455.1 },
  { aspect: 16 / 9, scale: 0.4, w: 256, h: 144 },
])('an overlay is as wide as its scale and as high as its medium', ({ aspect, scale, w, h }) => {
  // 0.4 of 640 is 256 wide; divided by 9/16 that gives a height of 455.1.
  const box = layerBox(contextWith(aspect), clipWith({ transform: { xPct: 50, yPct: 50, scale } }), false)
  expect(box).toMatchObject({ w, h: expect.closeTo(h, 1), cx: 320, cy: 180 })
})

test('a shape grows away from its anchored edge', () => {
  const shape: ClipShape = {
    kind: 'rect',
    anchor: 'left',
    widthPct: 20,
    heightPct: 10,
    fill: '#fff',
    strokeColor: null,
    strokeWidthPct: 0,
    radiusPct: 0,
  }
  const clip = clipWith({ sourceType: 'shape', shape, transform: { xPct: 30, yPct: 50, scale: 1 } })
  const { cx, w } = layerBox(contextWith(), clip, false)
  // The left edge stays at 30 % of 640, which is 192, and 20 % of the width adds 128 to the right.
  expect([cx - w / 2, cx + w / 2]).toEqual([192, 320])
})

test('frames are cut out of the layer', () => {
  const box = { w: 200, h: 100, cx: 0, cy: 0, rotateDeg: 0 }
  const frame = (shape: ClipFrame['shape']): ClipFrame => ({ shape, borderWidth: 0, borderColor: '#fff' })
  // Without a radius of its own the frame gets the default, 18 % of the shorter side of 100. The
  // border's width comes from the argument, not from the frame.
  expect(frameMask(frame('rounded'), box, 5)).toMatchObject({
    borderRadius: '18px',
    border: '5px solid #fff',
  })
  expect(frameMask(frame('circle'), box, 0)).toMatchObject({ left: '50px', top: '0px', width: '100px' })
})

test('fades in and out meet at the lower of the two', () => {
  const clip = clipWith({ fadeInMs: 800, fadeOutMs: 400 })
  // At 700 ms the fade in has reached 0.875, but 300 of the last 400 ms remain, so 0.75 wins.
  expect([0, 400, 700, 900, 1000].map(clipMs => fadeGain(clip, clipMs))).toEqual([
    0,
    0.5,
    0.75,
    expect.closeTo(0.25),
    0,
  ])
})

test('captions mark the word being spoken; an emoji waits for its time', () => {
  const word = (text: string, startMs: number, emoji?: true) => ({
    text,
    startMs,
    endMs: startMs + 200,
    xEm: 0,
    wEm: 1,
    ...(emoji && { emoji }),
  })
  const words = [word('one', 200), word('two', 400), word('🔥', 700, true), word('three', 800)]
  const caption = (style: CaptionAnim['style']) =>
    captionLines({}, { style, highlight: '#f00', words, lineWEm: 9 }, { width: 1920, height: 1080 })

  expect(captionWordIndex(caption('karaoke'), 500)).toBe(1)
  // The emoji began at 700, yet karaoke stays on the word before it; the pop style moves on to the
  // emoji.
  expect(captionWordIndex(caption('karaoke'), 750)).toBe(1)
  expect(captionWordIndex(caption('pop'), 750)).toBe(2)
  // No word has begun at 100 ms, hence -1, though the pop view below already shows the first one.
  expect(captionWordIndex(caption('karaoke'), 100)).toBe(-1)
  expect(captionView(caption('pop'), 100)?.spans).toMatchObject([{ text: 'one' }])
  const line = captionView(caption('karaoke'), 500)?.spans.map(({ className }) => className)
  expect(line?.[1]).toContain('epv-capword--hl')
  expect(line?.[2]).toContain('epv-capword--wait')
})

test('filter ids stay apart between previews and carry nothing that markup could read', () => {
  const hostile = '"><script>'
  // Each unsafe character becomes its code between underscores, so the quote turns into `_34_`.
  expect(filterIds(1)('epvfx', hostile)).toMatch(/^epvfx-[\w-]+-1$/)
  expect(filterIds(1)('epvfx', 'a')).not.toBe(filterIds(2)('epvfx', 'a'))
})
