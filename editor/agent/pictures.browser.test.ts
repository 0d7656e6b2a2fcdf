/*
 * Runs the agent's tools against a test editor in the browser and checks two promises about
 * pictures. Colours are stored in a form that can be read everywhere, with a named replacement for
 * what is no colour, and filmstrip frames that come back empty get a second try. The second test
 * relies on the mocked repaint, whose answers depend on how many draws came before.
 */
import { expect, test, vi } from 'vitest'
import { repaintStage } from '../render/capture/repaintStage'
import { registerEditorAgent } from '../workspace/activeEditor'
import { agentEditor } from './testing/agentEditor'

// Keeps the module's other exports real and replaces the drawing alone, so a test can decide which
// frames come back empty.
vi.mock(import('../render/capture/repaintStage'), async original => ({
  ...(await original()),
  repaintStage: vi.fn<typeof repaintStage>(),
}))

test('colours come in forms that everything reads, and what is none is named', async () => {
  const { comp, says, clip } = agentEditor([{ id: 'T1', startMs: 0, durationMs: 3000 }])
  const effects = { outer_glow: { color: 'rebeccapurple' }, drop_shadow: { color: 'rgba(1, 2, 3, 0.5)' } }
  expect(await says('update_text', { clip_id: 'T1', content: 'red', color: 'red', effects })).toBe(
    'Updated text clip T1.',
  )
  expect(clip('T1').text).toMatchObject({
    content: 'red',
    color: '#ff0000',
    effects: { outerGlow: { color: '#663399' }, dropShadow: { color: 'rgba(1, 2, 3, 0.5)' } },
  })
  // Five stops at 0, 0.25, 0.5, 0.75 and 1. Two are no colours: an unknown word and a hex of seven
  // digits.
  const stops = ['#ABC', 'blurple', 'rgb(1, 2, 3)', 'rgb(100% 0% 0%)', '#1234567'].map((color, index) => {
    return { offset: index / 4, color }
  })
  expect(await says('update_text', { clip_id: 'T1', gradient: { type: 'linear', stops } })).toBe(
    'Updated text clip T1. "blurple" is not a colour here: #FFFFFF was taken. "#1234567" is not a colour here: #FFFFFF was taken.',
  )
  expect(comp.clipById('T1')?.text?.gradient?.stops.map(({ color }) => color)).toEqual([
    '#ABC',
    '#FFFFFF',
    '#010203',
    '#ff0000',
    '#FFFFFF',
  ])
  // "navy" goes first so that there is a background to clear; the null below is then the work of
  // "none".
  for (const background of ['navy', 'none']) await says('update_text', { clip_id: 'T1', background })
  expect(clip('T1').text?.background).toBeNull()
})

test('frames of a filmstrip that came back empty are drawn once more', async () => {
  const { comp, playback, facts } = agentEditor([{ id: 'M1', startMs: 0, durationMs: 3000 }])
  registerEditorAgent({ comp, playback, stage: () => document.body })
  const drawn: number[] = []
  vi.mocked(repaintStage).mockImplementation(async (_stage, atMs) => {
    drawn.push(atMs)
    // The moment 1000 fails while fewer than four draws are counted, so it succeeds on the second
    // round. The moment 2000 fails both times.
    const isLate = atMs === 1000 && drawn.length < 4
    return isLate || atMs === 2000 ? null : document.createElement('canvas')
  })
  const strip = await facts('capture_filmstrip', { count: 4, audio: false })
  expect(strip.emptyAtMs).toEqual([2000])
  // After the four frames of the first round, just the two empty ones are drawn again.
  expect(drawn.slice(4)).toEqual([1000, 2000])
})
