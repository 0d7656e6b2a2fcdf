/*
 * Tests the plan check by changing one valid plan a little at a time. The base plan comes from
 * `planOf`, and the changes are spread over its top level, so a change to a chunk or to the sound
 * has to bring the whole `chunks` or `audio` value. Accepted cases sit at or near the limits, and
 * refused ones name the error they expect.
 */
import { describe, expect, test } from 'vitest'
import type { RenderPlan } from '../../bridge/renderPlan'
import { planOf } from './testing/plans'
import { validatePlan } from './validatePlan'

/**
 * One clip gives one source, so 0 is the valid index and 1 is already out of range.
 */
const plan = planOf([[{ clip: 'a', frames: 25 }]])
const [chunk] = plan.chunks
const inputs = (count: number) => Array.from({ length: count }, () => ({ source: 0 }))
const withInputs = (count: number) => ({ chunks: [{ ...chunk, inputs: inputs(count) }] })
const soundWith = (count: number) => ({ audio: { ...plan.audio, inputs: inputs(count) } })

describe('a plan', () => {
  test('comes back with whole numbers and its defaults', () => {
    // The text '1280' becomes a number and 719.6 rounds to 720.
    const raw = { ...plan, width: '1280', height: 719.6 }
    expect(validatePlan(raw)).toEqual({
      ...plan,
      width: 1280,
      height: 720,
      audioBitrate: 192_000,
      container: 'mp4',
      audioFormat: 'm4a',
    })
  })

  // 64 chunk inputs and 1000 sound inputs are the largest counts that pass; 65 and 1001 are
  // refused below.
  test.each([
    { width: 7680, height: 4320 },
    withInputs(64),
    soundWith(1000),
    { audioOnly: true, chunks: [] },
    { sources: [{ data: '', url: 'https://example.com/a.mp4', label: 'a' }] },
  ])('is accepted (%#)', changes => expect(() => validatePlan({ ...plan, ...changes })).not.toThrow())

  // The message need only be part of the error, so 'chunks missing' would also match the longer
  // 'chunks missing, or too many'.
  test.each<[object, string]>([
    [{ version: 1 }, 'not a v2 render plan'],
    [{ width: 7681 }, 'width out of range: 7681'],
    [{ fps: 0 }, 'fps out of range: 0'],
    [{ durationMs: null }, 'durationMs out of range: null'],
    [{ sources: [] }, 'sources missing, or too many'],
    [{ sources: [{ data: 'a b', label: '' }] }, 'image source is not base64'],
    [{ sources: [{ label: '' }] }, 'source has neither url nor data'],
    [{ container: 'avi' }, 'unknown container'],
    [{ audioOnly: true, audio: null }, 'an audio-only plan with no audio graph'],
    [{ audioOnly: true, chunks: undefined }, 'chunks missing, or too many'],
    [{ chunks: [] }, 'chunks missing'],
    [withInputs(65), 'chunk has too many inputs'],
    [soundWith(1001), 'audio has too many inputs'],
    [{ chunks: [{ ...chunk, inputs: [{ source: 1 }] }] }, 'input source out of range: 1'],
    [{ chunks: [{ ...chunk, inputs: [{ source: 0, decoder: 'h264' }] }] }, 'unknown decoder h264'],
    [{ chunks: [{ ...chunk, filterComplex: 'null\n' }] }, 'filter graph contains control characters'],
    [{ chunks: [{ ...chunk, out: '[v out]' }] }, 'chunk out is not a valid graph label'],
    [{ extraAspects: [{ key: '../x', width: 1, height: 1 }] }, 'unknown aspect: ../x'],
  ])('is refused: %o', (changes, message) =>
    expect(() => validatePlan({ ...plan, ...changes } as RenderPlan)).toThrow(message),
  )
})
