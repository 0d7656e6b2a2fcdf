/*
 * Browser tests that compare hand-picked scenes of text, captions, shapes, colour grades and
 * layered footage through `expectAlike`. The fonts are loaded by top-level awaits before the first
 * test is registered, so no text scene is built ahead of them. After that the tests depend only on
 * the shared constants below, which the scenes spread and partly override. Most callbacks first
 * put down a main clip and then the layer under test, and keyed scenes name the times at which
 * they are looked at.
 */
import { expect, test } from 'vitest'
import { CLIP_TRANSITIONS } from '../model/clipTransitions'
import { layoutCaptionWords } from '../model/text/captionLayout'
import { FONT_CATALOG, ensureFontLoaded } from '../model/text/fonts'
import type { ClipText, ColorGrade, EditorClip } from '../model/types'
import { expectAlike } from './testing/compareStage'
import { type Reel } from './testing/reel'

const faces = document.createElement('link')
faces.rel = 'stylesheet'
faces.href = '/dist/public/fonts/faces.css'
document.head.append(faces)
// The handler is set in the same synchronous run that appends the link. The load event arrives
// later as a task of its own, so it cannot be missed.
await new Promise(r => (faces.onload = r))
// Fonts load one after another, and the tests below are registered only when the last one is done.
for (const { key } of FONT_CATALOG) await ensureFontLoaded(key)

/**
 * Every field is zero, so a scene that spreads this and sets one field differs from a neutral
 * grade in that field alone.
 */
const neutral: ColorGrade = {
  exposure: 0,
  contrast: 0,
  saturation: 0,
  temperature: 0,
  tint: 0,
  highlights: 0,
  shadows: 0,
}
const shadow = { color: '#000', opacity: 0.8, xPct: 1, yPct: 1, blurPct: 2 }
const glow = { color: '#fff', opacity: 0.9, sizePct: 2, spreadPct: 0.5 }
/**
 * `as const` keeps the literal type, which a keyframe's `easing` needs once this is spread into
 * it; a plain string would not fit the union.
 */
const linear = { easing: 'linear' } as const

test(
  'text',
  () =>
    expectAlike(reel => {
      // Three fonts share a scene to keep the number of scenes down. The last group may be
      // shorter, because `slice` stops at the end of the catalogue.
      for (let i = 0; i < FONT_CATALOG.length; i += 3) {
        for (const bold of [false, true])
          reel.scene(`fonts ${i} ${bold}`, () => {
            reel.main({}, 1)
            // `k` is the place within the group, not in the catalogue, so the rows lie at 18, 50
            // and 82 percent of the height in each scene.
            for (const [k, { key, label }] of FONT_CATALOG.slice(i, i + 3).entries())
              reel.text(label.slice(0, 12), { fontFamily: key, fontSizePct: 22, bold, yPct: 18 + 32 * k })
          })
      }
      // Each entry holds overrides for the text and, optionally, overrides for the clip that
      // carries it. Transform, opacity, fades and keyframes belong in the second part, while fill,
      // alignment and effects belong in the first.
      const looks: Record<string, [Partial<ClipText>, Partial<EditorClip>?]> = {
        italic: [{ italic: true }],
        left: [{ align: 'left' }],
        right: [{ align: 'right', background: '#d02060cc' }],
        turned: [
          { background: '#000' },
          { transform: { xPct: 50, yPct: 50, scale: 1, rotateDeg: 20 }, opacity: 0.6 },
        ],
        shadow: [{ effects: { dropShadow: shadow } }],
        glow: [{ effects: { outerGlow: glow } }],
        inner: [
          { effects: { innerGlow: { ...glow, color: '#f00' }, innerShadow: { ...shadow, color: '#00f' } } },
        ],
        radial: [
          {
            gradient: {
              type: 'radial',
              angleDeg: 0,
              stops: [
                { offset: 0, color: '#fff' },
                { offset: 1, color: '#f00' },
              ],
            },
          },
        ],
        conic: [
          {
            gradient: {
              type: 'conic',
              angleDeg: 40,
              stops: [
                { offset: 0, color: '#fff' },
                { offset: 1, color: '#f00' },
              ],
            },
          },
        ],
        keyed: [
          {},
          {
            keyframes: [
              {
                atMs: 0,
                easing: 'ease-in',
                xPct: 20,
                yPct: 20,
                fontSizePct: 10,
                color: '#f00',
                rotateDeg: 0,
                opacity: 1,
              },
              {
                atMs: 1000,
                ...linear,
                xPct: 80,
                yPct: 80,
                fontSizePct: 30,
                color: '#0f0',
                rotateDeg: 90,
                opacity: 0.3,
              },
            ],
          },
        ],
        fades: [{}, { fadeInMs: 900, fadeInCurve: 'exponential' }],
      }
      // `values` is undefined for entries that change only the text.
      for (const [name, [text, values]] of Object.entries(looks))
        reel.scene(`text ${name}`, () => {
          reel.main({}, 1)
          // `text` is spread last, so an entry can replace any of the defaults before it. The two
          // lines differ in length, which is what makes left and right alignment distinguishable.
          reel.text(
            'Grüße\naus Zürich',
            { fontSizePct: 22, yPct: 50, fontFamily: 'montserrat', bold: true, ...text },
            values,
          )
        })
    }),
  900_000,
)

test(
  'captions and shapes',
  () =>
    expectAlike(reel => {
      for (const style of ['pop', 'karaoke', 'pill'] as const) {
        // The times 100, 600 and 900 fall into the first, third and fourth word, so the highlight
        // is seen at different places.
        reel.scene(
          `caption ${style}`,
          () => {
            reel.main({}, 1)
            // The words follow each other without gaps, 250 ms each: `two` runs from 250 to 500,
            // and `four` ends at 1000 together with the clip duration given to the layout.
            const words = ['One', 'two', 'three', 'four'].map((text, k) => ({
              text,
              startMs: 250 * k,
              endMs: 250 * (k + 1),
            }))
            const captionAnim = layoutCaptionWords({
              words,
              clipStartMs: 0,
              clipDurationMs: 1000,
              style,
              highlight: '#ffd400',
              bold: true,
              emoji: '🎉',
            })
            // The words reach the clip through `captionAnim`, not through the string argument. If
            // the layout returns nothing, the property is left out rather than set to undefined.
            reel.text('', { fontSizePct: 18, yPct: 50, bold: true, ...(captionAnim && { captionAnim }) })
          },
          [100, 600, 900],
        )
      }
      reel.scene('caption classic', () => {
        reel.main({}, 1)
        reel.text('A classic caption', { fontSizePct: 8, yPct: 86, background: '#000000aa' })
      })
      // Position, scale and rotation all differ from a centred, upright shape, so a mistake in any
      // of them, or in the order they are applied, can show.
      for (const key of ['rect', 'circle', 'triangle', 'line', 'glass'])
        reel.scene(`shape ${key}`, () => {
          reel.main({}, 1)
          reel.shape(key, { transform: { xPct: 45, yPct: 55, scale: 1.7, rotateDeg: 25 } })
        })
      // Both times lie between the two keyframes, so position, scale and rotation have to be
      // interpolated and cannot simply be read from a keyframe.
      reel.scene(
        'shape keyed',
        () => {
          reel.main({}, 1)
          reel.shape('circle', {
            keyframes: [
              { atMs: 0, easing: 'ease-out', xPct: 10, yPct: 20, scale: 0.5, rotateDeg: 0 },
              { atMs: 1000, ...linear, xPct: 90, yPct: 80, scale: 2, rotateDeg: 180 },
            ],
          })
        },
        [200, 800],
      )
    }),
  900_000,
)

test(
  'grades',
  () =>
    expectAlike(reel => {
      // Seven fields with two values each make fourteen scenes. The negative value uses film 0 and
      // the positive one film 1.
      for (const key of [
        'exposure',
        'contrast',
        'saturation',
        'temperature',
        'tint',
        'highlights',
        'shadows',
      ] as const)
        for (const value of [-0.8, 0.8])
          reel.scene(`${key} ${value}`, () =>
            reel.main({ color: { ...neutral, [key]: value } }, value < 0 ? 0 : 1),
          )
      // The identity curve: output equals input, so a channel that uses it is left as it was.
      const line = [
        { x: 0, y: 0 },
        { x: 1, y: 1 },
      ]
      // The master curve lifts the dark end to 0.2 and the middle to 0.7, and the red curve is
      // turned upside down. Green and blue keep the identity, so red is the only channel with a
      // change of its own.
      reel.scene('curves', () =>
        reel.main(
          {
            color: {
              ...neutral,
              curves: {
                master: [
                  { x: 0, y: 0.2 },
                  { x: 0.5, y: 0.7 },
                  { x: 1, y: 1 },
                ],
                r: [
                  { x: 0, y: 1 },
                  { x: 1, y: 0 },
                ],
                g: line,
                b: line,
              },
            },
          },
          1,
        ),
      )
      // Saturation runs linearly from -1 to 1 over 1000 ms. At 100 ms that is -1 + 2 * 0.1 = -0.8,
      // and at 900 ms it is 0.8, the same strengths as in the still grades above.
      reel.scene(
        'keyed grade',
        () =>
          reel.main({
            keyframes: [
              { atMs: 0, ...linear, grade: { ...neutral, saturation: -1 } },
              { atMs: 1000, ...linear, grade: { ...neutral, saturation: 1 } },
            ],
          }),
        [100, 900],
      )
    }),
  900_000,
)

test(
  'layers',
  () =>
    expectAlike(reel => {
      const place = { xPct: 40, yPct: 45, scale: 0.6 }
      // Builds a scene with one clip above a main clip. `values` is spread after the default
      // transform, so a `transform` in it replaces `place` as a whole; scenes that only want to
      // add a rotation must spread `place` again. Without `at` the choice of times is left to
      // `reel.scene`.
      const over = (name: string, values: Partial<EditorClip>, film: 0 | 1 | 2 = 0, at?: number[]) =>
        reel.scene(
          name,
          () => {
            reel.main({}, 1)
            reel.above({ transform: place, ...values }, film)
          },
          at,
        )
      over('plain', {})
      over('tall', {}, 2)
      over('faint', { opacity: 0.4 })
      over('fading', { fadeInMs: 800, fadeInCurve: 'logistic' })
      // Each frame shape is tried twice: turned by 12 degrees on film 0, then upright on film 2
      // with a corner radius, a shadow outside and a glow inside.
      for (const shape of ['circle', 'rounded', 'rect'] as const) {
        over(`frame ${shape}`, {
          frame: { shape, borderWidth: 14, borderColor: '#fc0' },
          transform: { ...place, rotateDeg: 12 },
        })
        // The larger shadow offset of 4 percent replaces the shared value of 1, while colour,
        // opacity and blur stay as in `shadow`.
        over(
          `frame ${shape} tall`,
          {
            frame: {
              shape,
              borderWidth: 14,
              borderColor: '#fc0',
              radiusPct: 40,
              effects: { dropShadow: { ...shadow, xPct: 4, yPct: 4 }, innerGlow: glow },
            },
          },
          2,
        )
      }
      // The keyframes are the same for each easing, so the scenes differ only in the timing
      // between them. `curve` is added for `custom` alone; spreading `false` adds no property.
      for (const easing of ['linear', 'ease-in', 'ease-out', 'ease-in-out', 'hold', 'custom'] as const)
        over(
          `easing ${easing}`,
          {
            keyframes: [
              {
                atMs: 0,
                easing,
                ...(easing === 'custom' && { curve: { x1: 0.9, y1: 0, x2: 0.9, y2: 0.2 } }),
                xPct: 15,
                yPct: 20,
                scale: 0.2,
                rotateDeg: 0,
                opacity: 1,
              },
              { atMs: 1000, ...linear, xPct: 85, yPct: 70, scale: 0.8, rotateDeg: 80, opacity: 0.4 },
            ],
          },
          0,
          [300, 700],
        )
      // The main clip is moved and enlarged at once, which tests that the zoom keeps its centre
      // where the keyframes put it.
      reel.scene(
        'main zoom',
        () =>
          reel.main({
            keyframes: [
              { atMs: 0, easing: 'ease-in-out', xPct: 50, yPct: 50, scale: 1 },
              { atMs: 1000, ...linear, xPct: 30, yPct: 70, scale: 3 },
            ],
          }),
        [300, 700],
      )
      reel.scene('main still zoom', () => reel.main({ transform: { xPct: 30, yPct: 60, scale: 1.8 } }))
      reel.scene('main tall', () => reel.main({}, 2))
      reel.scene('main tall zoom', () => reel.main({ transform: { xPct: 50, yPct: 50, scale: 2 } }, 2))
      reel.scene('main faint fade', () => reel.main({ opacity: 0.5, fadeInMs: 900 }))
      reel.scene('reversed', () => reel.main({ reversed: true }), [100, 900])
      reel.scene('fast', () => reel.main({ speed: 3 }), [117, 917])
      // A speed curve changes which source frame belongs to a given time. The times are therefore
      // spread over the slow start, the fast middle and the slower end.
      reel.scene(
        'curve',
        () =>
          reel.main({
            speedCurve: {
              smooth: true,
              points: [
                { atPct: 0, speed: 0.3 },
                { atPct: 50, speed: 4 },
                { atPct: 100, speed: 1 },
              ],
            },
          }),
        [200, 500, 900],
      )
      over('above reversed', { reversed: true }, 0, [100, 900])
      // The same three speed points as for the main clip, but with `smooth` off and on an upper
      // layer.
      over(
        'above curve',
        {
          speedCurve: {
            smooth: false,
            points: [
              { atPct: 0, speed: 0.3 },
              { atPct: 50, speed: 4 },
              { atPct: 100, speed: 1 },
            ],
          },
        },
        0,
        [200, 500, 900],
      )
      // The shape stays `rounded` while its numbers move. Linear interpolation gives a radius of
      // 13 and a border of 7.6 at 200 ms, and 37 and 24.4 at 800 ms.
      over(
        'keyed frame',
        {
          keyframes: [
            {
              atMs: 0,
              ...linear,
              frame: { shape: 'rounded', radiusPct: 5, borderWidth: 2, borderColor: '#f00' },
            },
            {
              atMs: 1000,
              ...linear,
              frame: { shape: 'rounded', radiusPct: 45, borderWidth: 30, borderColor: '#0f0' },
            },
          ],
        },
        0,
        [200, 800],
      )
      // Built without `over`, because that helper would add a main clip, and here nothing may lie
      // beneath the upper clip.
      reel.scene('gap', () => reel.above({ transform: place }, 0))
      for (const { key } of CLIP_TRANSITIONS)
        reel.scene(
          `above ${key}`,
          () => {
            reel.main({}, 1)
            // The layer is made once and its id is given to both clips, so that the transition
            // joins two clips of the same layer.
            const id = reel.layer('video')
            reel.above(
              { durationMs: 500, transform: place, transitionAfter: { type: key, durationMs: 400 } },
              0,
              id,
            )
            reel.above({ startMs: 1000, transform: place }, key === 'zoom-in' ? 0 : 2, id)
          },
          [400, 600],
        )
    }),
  900_000,
)
