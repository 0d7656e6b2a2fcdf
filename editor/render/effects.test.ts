/*
 * Renders each listed effect with its default parameters on two clips that run at the same time,
 * and checks how many frames come out. Colours at three moments are logged for reading by eye, not
 * compared.
 */
import { expect, test } from 'vitest'
import { fxDefaults, effectEntry } from '../model/fx/catalog'
import { planOf, sampleComposition, colouredFilm } from './testing/sampleRender'
import { renderedFrames, madeFootage } from './testing/runPlan'
import { readFileSync } from 'node:fs'

const grey = () =>
  readFileSync(
    madeFootage('grey.png', [
      '-f',
      'lavfi',
      '-i',
      'gradients=s=1920x1080:c0=black:c1=white:n=2:x0=0:y0=0:x1=1919:y1=0',
      '-frames:v',
      '1',
    ]),
  ).toString('base64')
/**
 * Answers any pattern name with the same black-to-white ramp, so that no list of names has to be
 * kept here.
 */
const patterns = new Proxy({}, { get: () => grey() }) as Record<string, string>

/**
 * A frame that is missing leaves its places empty instead of throwing, so the count below still
 * gets checked.
 */
const show = (frames: any[], at: number[]) =>
  at.map(i => [0.1, 0.5, 0.9].map(x => frames[i]?.rgbAt(x, 0.5).join(',')).join(' ')).join(' | ')

test.each([
  'fade',
  'zoom',
  'flash',
  'glitch',
  'snow',
  'rain',
  'spotlight',
  'fog',
  'bokeh',
  'grain',
  'vignette',
  'aberration',
  'scanlines',
  'glow',
  'duotone',
  'posterize',
  'blur',
  'sharpen',
  'cinema-bars',
  'light-leak',
])('%s', async type => {
  const film = colouredFilm('#c08040')
  const entry = effectEntry(type)!
  const plan = planOf(
    sampleComposition([
      {
        id: 'M1',
        startMs: 0,
        durationMs: 1500,
        srcUrl: film,
        fx: [{ id: 'f', type, startMs: 0, durationMs: 1000, easing: 'linear', params: fxDefaults(entry) }],
      },
      {
        id: 'V1',
        startMs: 0,
        durationMs: 1500,
        srcUrl: film,
        fx: [{ id: 'f', type, startMs: 500, durationMs: 1000, easing: 'linear', params: fxDefaults(entry) }],
      },
    ]),
    { patterns, excludeAudio: true },
  )
  const frames = await renderedFrames(plan).catch(e => {
    console.log(plan.chunks[0]!.filterComplex.replaceAll(';', ';\n'))
    throw e
  })
  // The 1500 ms make 45 frames, 30 a second: frame 15 is at 500 ms, where the second clip's effect
  // begins, and 44 is the last.
  console.log(type, show(frames, [0, 15, 44]))
  expect(frames.length).toBe(45)
})
