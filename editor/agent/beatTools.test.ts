/*
 * Runs the two music tools in a test editor and compares the clip times they leave. Decoding gives
 * a drum track at 120 BPM for the sound of A1 and nothing for other sounds, while the beat
 * analysis is the real one. With A1 at the start of the timeline the bars fall at 500, 2500, 4500
 * ms and so on, and the expected shots rest on these. The `meanwhile` hook lets a test change the
 * project between decoding and analysis.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { layout, type ClipSketch } from '../model/testing/sampleComp'
import { analyseSamples } from './sound/beats'
import { drumTrack, SAMPLE_RATE } from './sound/testing/drumTrack'
import { agentEditor } from './testing/agentEditor'

vi.mock(import('../timeline/media/decodeAudio'), () => ({
  decodeToMono: async (url: string) =>
    url.includes('A1') ? { samples: drumTrack(120, 12, 510), sampleRate: SAMPLE_RATE } : null,
}))

/** Has happened when the analysis is there. */
let meanwhile = () => {}
// Analyses on the same thread once the hook has run. The hook is looked up at the time of the
// call, so a test may set it late.
vi.mock(import('./sound/analyseInBackground'), () => ({
  analyseInBackground: async ({ samples, sampleRate }) => {
    meanwhile()
    return analyseSamples(samples, sampleRate)
  },
}))

const MUSIC: ClipSketch = { id: 'A1', startMs: 0, durationMs: 12_000 }
const SHOTS: ClipSketch[] = [0, 1, 2].map(i => ({ id: `M${i}`, startMs: i * 3000, durationMs: 3000 }))

test('the beat is told in the time of the timeline, for the part that plays', async () => {
  // The clip enters its source at 2500 ms and sits at 1000, so the source beat at 2500 is told as
  // 1000. Beats on both edges count, which makes seven in 3000 ms.
  const { facts, says } = agentEditor([{ ...MUSIC, startMs: 1000, durationMs: 3000, inMs: 2500 }])
  expect(await says('analyze_audio')).toContain('"A1" runs at 120 BPM')
  expect(await facts('analyze_audio')).toMatchObject({
    beatMs: [1000, 1500, 2000, 2500, 3000, 3500, 4000],
    beatIntervalMs: 500,
  })
})

test.each([
  {
    what: 'free shots wait for their beat',
    args: {},
    fields: {},
    shots: ['M0 500–2500', 'M1 2500–4500', 'M2 4500–6500'],
  },
  {
    what: 'with the magnet the first shot begins at once',
    args: {},
    fields: { snapMode: true },
    shots: ['M0 0–2500', 'M1 2500–4500', 'M2 4500–6500'],
  },
  {
    what: 'with the magnet nothing changes before the start',
    args: { start_ms: 4600 },
    fields: { snapMode: true },
    shots: ['M0 0–3000', 'M1 3000–6500', 'M2 6500–8500'],
  },
  {
    what: 'with the magnet chosen shots stand where the start is',
    args: { clip_ids: ['M2', 'M0'], start_ms: 3000 },
    fields: { snapMode: true },
    shots: ['M2 0–4500', 'M0 4500–6500', 'M1 6500–9500'],
  },
  {
    what: 'shots change on every second beat, in the order asked for',
    args: { every: 2, clip_ids: ['M2', 'M0'], start_ms: 4000 },
    fields: {},
    shots: ['M2 4000–5000', 'M0 5000–6000'],
  },
])('$what', async ({ args, fields, shots }) => {
  const { comp, facts } = agentEditor([MUSIC, ...SHOTS], fields)
  const before = comp.snapshotForSave()
  await facts('cut_to_beat', args)
  expect(layout(comp, 'M')).toEqual(expect.arrayContaining(shots))
  // One undo must bring everything back, so the whole retiming has to be a single step.
  comp.undo()
  expect(comp.snapshotForSave()).toEqual(before)
})

test('a shot without enough footage and shots without a beat are named', async () => {
  const clips = [MUSIC, ...SHOTS].map(clip =>
    clip.id === 'M0' ? { ...clip, srcDurationMs: 1200, durationMs: 1200 } : clip,
  )
  const { comp, call } = agentEditor(clips)
  // M2 alone ends after 6000 ms, so it is the one shot that moves.
  const answer = await call('cut_to_beat', { start_ms: 6000 })
  expect(answer.summary).toContain('1 shot(s) now change on the bar')
  // From 7000 ms on the bars are 8500 and 10500, which make one slot. M0 fills 1200 of its 2000
  // ms, and the other two line up behind it.
  const { ok, summary } = await call('cut_to_beat', { clip_ids: ['M0', 'M1', 'M2'], start_ms: 7000 })
  expect([ok, summary]).toEqual([
    true,
    '1 shot(s) now change on the bar of "A1" (120 BPM). 1 shot(s) are shorter than their slot and will hold a frozen last frame: "M0" (0:01.2 left, needs 0:02.0). 2 clip(s) had no beat left to sit on and were parked at the end — remove them, or use a longer bed.',
  ])
  expect(comp.durationMs).toBeLessThan(20_000)
})

test.each([
  [{ clip_id: 'M0' }, '"M0" could not be decoded — it may be silent, still loading, or not really audio.'],
  [{ clip_id: 'X' }, 'No clip with id X.'],
])('analyze_audio %j', async (args, text) => {
  const { says } = agentEditor([MUSIC, ...SHOTS])
  expect(await says('analyze_audio', args)).toContain(text)
})

test('music that was moved or changed while it was analysed', async () => {
  const { comp, facts, says } = agentEditor([{ ...MUSIC, durationMs: 3000 }])
  // The hook is shared by all tests here, so it is emptied even when this one fails.
  onTestFinished(() => void (meanwhile = () => {}))
  meanwhile = () => {
    comp.asOneStep(() => comp.moveClip('A1', 4000))
    comp.undo()
    comp.redo()
  }
  expect(await facts('analyze_audio')).toMatchObject({ beatMs: [4000, 4500, 5000, 5500, 6000, 6500, 7000] })
  meanwhile = () => comp.resolveClipSource('A1', { orgFileId: 'x', srcUrl: 'https://x' })
  expect(await says('cut_to_beat')).toContain('was given other sound')
})

test('without music there is nothing to cut to', async () => {
  const { says } = agentEditor(SHOTS)
  expect(await says('cut_to_beat')).toContain('There is no audible audio on the timeline')
})
