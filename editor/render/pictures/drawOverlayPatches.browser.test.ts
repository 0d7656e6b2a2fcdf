/*
 * Checks that long animations get by with few different pictures, and that text is drawn the same
 * however early it is asked for. The clips are laid over a film of 40 s and drawn for a renderer
 * that can scale pictures. Patches that share a PNG count as one picture, so the limits are on
 * distinct data and not on the number of patches.
 */
import { expect, test } from 'vitest'
import { compWith, type ClipSketch } from '../../model/testing/sampleComp'
import type { Keyframe } from '../../model/types'
import { declareFonts } from '../testing/loadFonts'
import { drawOverlayPatches } from './drawOverlayPatches'

const WIDTH = 960
const HEIGHT = 540

const drawn = (clip: ClipSketch) => {
  const film = { id: 'M1', startMs: 0, durationMs: 40_000 }
  const { composition } = compWith([film, clip], { width: WIDTH, height: HEIGHT })
  return drawOverlayPatches(composition, WIDTH, HEIGHT, undefined, {}, true)
}

/**
 * The way back mirrors the way there, so that pictures of the first 20 s can serve again in the
 * last 20 s.
 */
const sizes = (from: Partial<Keyframe>, to: Partial<Keyframe>): Keyframe[] => [
  { atMs: 0, easing: 'linear', ...from },
  { atMs: 20_000, easing: 'linear', ...to },
  { atMs: 40_000, easing: 'linear', ...from },
]
const dropShadow = { color: '#000000', opacity: 0.6, xPct: 0.3, yPct: 0.6, blurPct: 1.2 }
const frame = { shape: 'rect', borderWidth: 0, borderColor: '#fff', effects: { dropShadow } } as const
const shape = {
  kind: 'rect',
  fill: '#fff',
  strokeColor: null,
  strokeWidthPct: 0,
  radiusPct: 0,
  widthPct: 50,
  heightPct: 50,
} as const

test.each([
  {
    name: 'a shape',
    most: 3,
    clip: { shape, sourceType: 'shape', keyframes: sizes({ scale: 0.3 }, { scale: 1 }) },
  },
  {
    name: 'a title',
    most: 5,
    clip: { trackId: 'T', keyframes: sizes({ fontSizePct: 5 }, { fontSizePct: 20 }) },
  },
  { name: 'a shadow', most: 30, clip: { frame, keyframes: sizes({ scale: 0.3 }, { scale: 1 }) } },
] as const)('$name that grows and shrinks for 40 s needs few pictures', async ({ clip, most }) => {
  // The track's letter is taken out of the values and goes only into the id: T1 for the title, V1
  // for the others.
  const { trackId = 'V', ...values } = { trackId: 'V', ...clip }
  const sketch = {
    id: `${trackId}1`,
    startMs: 0,
    durationMs: 40_000,
    ...values,
    keyframes: [...clip.keyframes],
  }
  const patches = await drawn(sketch)
  expect(new Set(patches.map(({ data }) => data)).size).toBeLessThanOrEqual(most)
  // Few pictures would also come of a drawing that stops early, so the last patch has to reach the
  // clip's end.
  expect(patches.at(-1)?.endMs).toBe(40_000)
})

test('a shape that slowly changes its colour needs no picture for what nobody can see', async () => {
  const keyframes = sizes({ shape: { ...shape, fill: '#000000' } }, { shape: { ...shape, fill: '#ffffff' } })
  const clip = { id: 'V1', startMs: 0, durationMs: 40_000, sourceType: 'shape', shape, keyframes } as const
  const patches = await drawn({ ...clip, keyframes: [...keyframes] })
  // More than 100 patches show that the colour does change in small steps, while at most 64
  // pictures are drawn for them.
  expect(patches.length).toBeGreaterThan(100)
  expect(new Set(patches.map(({ data }) => data)).size).toBeLessThanOrEqual(64)
})

test('a text breaks into the same lines before its letters were ever shown', async () => {
  await declareFonts()
  const { composition } = compWith([{ id: 'T1', startMs: 0, durationMs: 1000 }])
  const [clip] = composition.clips
  const text = { content: 'MOVING WORDS NOW AND THEN', fontFamily: 'oswald', fontSizePct: 16 }
  Object.assign(clip?.text ?? {}, text)
  const draw = () => drawOverlayPatches(composition, WIDTH, HEIGHT)
  // The left call runs first, while the fonts are only declared, and the right one after it has
  // used them. Lines measured with a fallback font would make the two differ.
  expect(await draw()).toEqual(await draw())
})
