/*
 * Compiles small made-up compositions and checks the outcome: either a plan, or no plan and the
 * reasons for refusing. The helpers build clips from sketches and pass a fixed machine, so that
 * results don't hang on the computer that runs the tests. The later cases fix the numbers of a
 * plan: its size, its rate, where it is cut into chunks and how far a range is widened.
 */
import { expect, test } from 'vitest'
import { effectEntry, fxDefaults } from '../../model/fx/catalog'
import { compWith, SAMPLE_LAYERS, type ClipSketch } from '../../model/testing/sampleComp'
import type { EditorComposition } from '../../model/types'
import { compileRenderPlan } from './compileRenderPlan'
import type { RenderPlanOptions } from './planOptions'

/**
 * The id comes from the start time, so a second clip with the same start needs an id of its own,
 * as the rows with `id: 'V'` give it.
 */
const film = (startMs: number, durationMs: number, more: Partial<ClipSketch> = {}): ClipSketch => ({
  id: `M${startMs}`,
  startMs,
  durationMs,
  srcUrl: `tovu-local://${startMs}`,
  ...more,
})

function compiled(
  clips: ClipSketch[],
  options: RenderPlanOptions = {},
  fields: Partial<EditorComposition> = {},
) {
  const machine = { memoryMiB: 8192, vcpus: 4 }
  return compileRenderPlan(compWith(clips, fields).composition, { machine, ...options })
}

const vignette = { type: 'vignette', amount: 0.5 }
const square = {
  widthPct: 10,
  heightPct: 10,
  fill: '#fff',
  strokeColor: null,
  strokeWidthPct: 0,
  radiusPct: 0,
}
const shadow = { color: '#000', opacity: 0.5, xPct: 0, yPct: 1, blurPct: 1 }
/**
 * The border has no width, which leaves the shadow as the only thing about this frame that needs a
 * picture.
 */
const framed = {
  shape: 'rect',
  borderWidth: 0,
  borderColor: '#fff',
  effects: { dropShadow: shadow },
} as const

// Each row must yield exactly one reason, so its clips may break no other rule. The row with two
// reversed clips also shows that a reason is not repeated for each clip.
test.each<[reason: string, clips: ClipSketch[], options?: RenderPlanOptions]>([
  ['This project is empty', []],
  ['This project has no video on the main layer', [{ id: 'A', startMs: 0, durationMs: 1000 }]],
  [
    'A reversed clip too long to hold in memory',
    [film(0, 22_000, { reversed: true }), film(22_000, 30_000, { reversed: true })],
  ],
  [
    'AI clips that have not been generated yet',
    [film(0, 100), film(100, 100, { sourceType: 'ai-video', srcUrl: '', orgFileId: undefined })],
  ],
  ['Clips whose media has not loaded', [film(0, 100, { srcUrl: undefined })]],
  ["Media that isn't reachable for rendering (Beach)", [film(0, 100, { srcUrl: 'BLOB:x', label: 'Beach' })]],
  [
    "Media that isn't reachable for rendering (Beach)",
    [film(0, 100, { srcUrl: 'http://10.0.0.1/admin', orgFileId: 'x', label: 'Beach' })],
  ],
  ['Text and titles', [film(0, 100), { id: 'T', startMs: 0, durationMs: 100 }]],
  [
    'Shapes',
    [
      film(0, 100),
      { id: 'V', startMs: 0, durationMs: 100, sourceType: 'shape', shape: { kind: 'rect', ...square } },
    ],
  ],
  ['Shadows and glows on framed layers', [film(0, 100), { ...film(0, 100), id: 'V', frame: framed }]],
  ['Effects that need their pattern drawn', [film(0, 100, { effects: [vignette] })]],
  ['An empty part of the video', [film(0, 1000)], { range: { fromMs: 500, toMs: 500 } }],
  ['An empty part of the video', [film(0, 1000)], { range: { fromMs: 1000, toMs: 4000 } }],
  ['A silent, audio-only export is nothing at all', [film(0, 100)], { audioOnly: true, excludeAudio: true }],
])('refuses with "%s"', (reason, clips, options) => {
  expect(compiled(clips, options)).toEqual({ plan: null, reasons: [reason] })
})

// The first expectation proves that the clip does block an export while its layer is shown;
// without it, the second could pass for the wrong reason.
test('clips on hidden layers block no export', () => {
  const lost = {
    id: 'V',
    startMs: 0,
    durationMs: 100,
    unresolved: { fileName: 'x', reason: 'missing' },
  } as const
  const tracks = SAMPLE_LAYERS.map(track => ({ ...track, disabled: track.id === 'V' }))
  expect(compiled([film(0, 100), lost]).reasons).toContain('Clips whose source is missing')
  expect(compiled([film(0, 100), lost], {}, { tracks }).reasons).toEqual([])
})

// With `assumeAssets`, a clip without an address gets a placeholder made from its file's id, and
// the missing pictures for the vignette and the text are no reason to refuse. A file that exists
// only on a device is still refused.
test('a check asks neither for pictures nor for the addresses of cloud files', () => {
  const clips = [
    film(0, 1000, { srcUrl: undefined, effects: [vignette] }),
    { id: 'T', startMs: 0, durationMs: 100 },
  ]
  expect(compiled(clips, { assumeAssets: true }).plan?.sources[0]?.url).toBe('tovu-pending://file-M0')
  const onDevice = [film(0, 1000, { srcUrl: undefined, orgFileId: 'local:beach.mp4:12' })]
  expect(compiled(onDevice, { assumeAssets: true }).plan).toBeNull()
})

test('size, rate and further versions', () => {
  // The odd width goes up to the next even number, and the rate is held to 60. Both further
  // versions keep 720 as their shorter side; 21:9 comes out 1706 wide, a ratio of about 2.37,
  // where an exact 21:9 would give 1680.
  const fields = { width: 1081, height: 720, fps: 100, extraAspects: ['9:16', '21:9'] } as const
  const { plan } = compiled([film(0, 1000)], {}, { ...fields, extraAspects: [...fields.extraAspects] })
  expect(plan).toMatchObject({
    width: 1082,
    height: 720,
    fps: 60,
    durationMs: 1000,
    outputName: 'export.mp4',
  })
  expect(plan?.extraAspects).toEqual([
    { key: '9:16', width: 720, height: 1280 },
    { key: '21:9', width: 1706, height: 720 },
  ])
})

test('timelines are cut into steps where nothing is in motion', () => {
  const fade = { type: 'fade', durationMs: 1000 }
  // 32 seconds at 30 frames each are 960 frames, enough for three chunks of at least 300, with
  // cuts wanted at frames 320 and 640. Frame 320 falls into the fade, so the cut moves back to
  // frame 314, at 10,467 ms; frame 640 can stay, at 21,333 ms.
  const clips = [film(0, 11_000, { transitionAfter: fade }), film(11_000, 10_000), film(21_000, 11_000)]
  const chunks = compiled(clips).plan?.chunks ?? []
  // The cross-fade begins 500 ms before the cut, and one frame more is kept whole.
  expect(chunks.map(({ offsetMs }) => offsetMs)).toEqual([0, 10_467, 21_333])
  expect(chunks.reduce((sum, { frames }) => sum + frames, 0)).toBe(32 * 30)
})

// A chunk lasts a sixtieth of the video, but no less than 10 and no more than 120 seconds. So 345
// s make 34 chunks of a little over 10 s, 1200 s make 60 of 20 s, and four hours make 120 of 120
// s.
test.each([
  { seconds: 15, chunks: 1 },
  { seconds: 60, chunks: 6 },
  { seconds: 345, chunks: 34 },
  { seconds: 1200, chunks: 60 },
  { seconds: 4 * 3600, chunks: 120 },
])('$seconds s are made in $chunks steps, so that a crash costs little', ({ seconds, chunks }) => {
  expect(compiled([film(0, seconds * 1000)]).plan?.chunks).toHaveLength(chunks)
})

// The fade runs from 4500 to 5000 ms and is kept whole with one frame more on both sides. A range
// from 4900 therefore starts at 4467, while its end at 5600 is clear of the fade and stays.
test.each([
  { range: { fromMs: 1000, toMs: 2000 }, durationMs: 1000 },
  { range: { fromMs: 4900, toMs: 5600 }, durationMs: 5600 - 4467 }, // widened over the fade out
])('the range $range renders $durationMs ms', ({ range, durationMs }) => {
  const clips = [film(0, 5000, { fadeOutMs: 500 }), film(5000, 5000)]
  expect(compiled(clips, { range }).plan?.durationMs).toBe(durationMs)
})

test('texts of a foreign project never become filters', () => {
  // The value holds a quote, a bracket and a comma, which have a meaning of their own in filter
  // text; no part of it may show up in the filters.
  const params = { ...fxDefaults(effectEntry('slide') ?? { params: [] }), from: "'],movie=x" }
  const fx = [{ id: 'x', type: 'slide', startMs: 0, durationMs: 500, easing: 'linear' as const, params }]
  const { composition } = compWith([film(0, 1000), { ...film(0, 1000), id: 'V', fx }])
  expect(compileRenderPlan(composition).plan?.chunks[0]?.filterComplex).not.toContain('movie')

  // `Object.assign` gets a text past the type of `speed`, as a project read from outside could
  // hold one. This changes the composition compiled above, so it has to come last.
  Object.assign(composition.clips[0] ?? {}, { speed: '1,movie=x' })
  expect(compileRenderPlan(composition).reasons).toEqual(['Something in this project could not be read'])
})
