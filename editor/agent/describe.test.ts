/*
 * Checks what an assistant is told about a project, on small compositions built by `compWith`:
 * first the view of the whole timeline with its gaps, warnings and cut-off, then the record of one
 * clip, then the name of a canvas shape. Clips whose id begins with M sit on the main track.
 */
import { expect, test } from 'vitest'
import { NO_LENGTH_LIMIT } from '../model/media'
import { compWith } from '../model/testing/sampleComp'
import { canvasAspectLabel, describeClip, describeComposition } from './describe'

test('an empty project says so', () => {
  const view = describeComposition(compWith([]))
  expect(view).toMatchObject({ warnings: ['The timeline is empty.'], gaps: [], clips: [], clipCount: 0 })
  expect('clipsTruncated' in view).toBe(false)
})

test('what would export as black, be missing or never appear is told', () => {
  const comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 5000, unresolved: { fileName: 'a.mp4', reason: 'missing' } },
    { id: 'M2', startMs: 5040, durationMs: 2960 }, // too near to count as a gap
    { id: 'V1', startMs: 0, durationMs: 100, sourceType: 'ai-video' },
    { id: 'A1', startMs: 0, durationMs: 12_000 },
  ])
  // M2 ends at 8000 and A1, on another track, at 12000, so the main track is bare for 4000 of
  // 12000 ms, or 33%. The 40 ms between M1 and M2 equal the largest join that is let pass.
  const { gaps, warnings, clips } = describeComposition(comp)
  expect(gaps).toEqual([{ startMs: 8000, durationMs: 4000 }])
  expect(warnings).toEqual([
    '1 clip(s) point at media that is not available — they will be skipped on export.',
    '1 AI block(s) have not been generated yet and will not appear in the export.',
    '1 gap(s) on the main track totalling 4.0s — 33% of the video; those stretches export as black.',
  ])
  expect(clips?.[0]).toMatchObject({ source: 'missing (a.mp4)', broken: 'missing', at: '0:00.0–0:05.0' })
})

test('long projects are cut short, and say how much is left out', () => {
  const clips = Array.from({ length: 250 }, (_, i) => ({ id: `M${i}`, startMs: i * 1000, durationMs: 1000 }))
  // 250 clips against the usual limit of 200 leave 50, the number that the notice opens with.
  const view = describeComposition(compWith(clips))
  expect(view.clips).toHaveLength(200)
  expect(view.clipsTruncated).toMatch(/^50 more/)
})

test('the view of a clip holds whole records', () => {
  const comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 900, mimeType: 'image/png', srcDurationMs: NO_LENGTH_LIMIT },
    { id: 'T1', startMs: 0, durationMs: 900, volume: 0 },
  ])
  expect(describeClip(comp, 'M1')).toMatchObject({ source: 'image', srcDurationMs: null, keyframes: [] })
  // Volume 0 has to come through: it is a setting, not an absent value.
  expect(describeClip(comp, 'T1')).toMatchObject({ text: 'Words', volume: 0, textStyle: { fontSizePct: 5 } })
  expect(describeClip(comp, 'M9')).toBeNull()
})

test('a clip that was cut tells the ramp that it plays, not the one that it was cut from', () => {
  const points = [0, 1].map(atPct => ({ atPct, speed: 1 + atPct }))
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 4000, speedCurve: { points, smooth: false } }])
  comp.trimClip('M1', 'end', -2000)
  // Halfway along a ramp from 1× to 2× the speed is 1.5×, so the half that is left ends there.
  expect(describeClip(comp, 'M1')?.speedCurve).toEqual({
    points: [
      { atPct: 0, speed: 1 },
      { atPct: 1, speed: 1.5 },
    ],
    smooth: false,
  })
})

// 1920 / 1082 is 1.774, within 0.02 of 16:9; 1440 / 1080 is near no preset and keeps its own
// numbers.
test.each([
  [1440, 1080, '1440:1080'],
  [1080, 1350, '4:5'],
  [1920, 1082, '16:9'],
])('a canvas of %d × %d is called %s', (width, height, label) =>
  expect(canvasAspectLabel(width, height)).toBe(label),
)
