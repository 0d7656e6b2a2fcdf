/*
 * Renders the sound of small compositions and measures the samples, at 48 per millisecond. A
 * steady tone shows level and pitch; a file of short ticks shows timing, because a tick heard in
 * the film can be compared with the moment when the picture reaches the same place of the source.
 * For that, heardTicks finds the bursts in the samples, ticksOf works out the wanted times from
 * sourceMsAt, and distances compares the two. The tests go from single clips through speeds, ramps
 * and random films to levels, fades and transitions; the last looks at the plan alone.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '../../model/fx/random'
import { clipEndMs } from '../../model/media'
import type { ClipSketch } from '../../model/testing/sampleComp'
import { flatEq } from '../../model/sound/eq'
import { fadeCurveGain, FADE_CURVES } from '../../model/sound/fades'
import { SPEED_RAMPS } from '../../model/timing/speedRamps'
import type { EditorClip, Keyframe } from '../../model/types'
import { sourceMsAt } from '../sourceTime'
import { loudness, madeFootage, pitchHz, renderedSound } from '../testing/runPlan'
import { planOf, sampleComposition } from '../testing/sampleRender'

/**
 * Audio alone is planned, so no pictures are needed. With a range, the samples start at its
 * beginning, and times measured in them count from there.
 */
const soundOf = (clips: Parameters<typeof sampleComposition>[0], range?: { fromMs: number; toMs: number }) =>
  renderedSound(planOf(sampleComposition(clips), { audioOnly: true, range }))

/** A second of the tone at its own level. */
const FULL = 0.35

test('clips sound when they are seen, at their speed and in their pitch', async () => {
  const speedCurve = { points: [{ atPct: 0, speed: 2 }], smooth: false }
  const sound = await soundOf([
    { id: 'M1', startMs: 0, durationMs: 517 },
    { id: 'M2', startMs: 1034, durationMs: 1000, speed: 2 },
    { id: 'M3', startMs: 2034, durationMs: 1000, reversed: true },
    { id: 'M4', startMs: 3034, durationMs: 1000, speedCurve },
    { id: 'M5', startMs: 4034, durationMs: 500, muted: true },
    { id: 'M6', startMs: 4534, durationMs: 466 },
  ])
  expect(sound).toHaveLength(5 * 48_000)
  // The stretches checked stay a few milliseconds clear of the cuts. The second lies in the gap
  // between M1 and M2, the third in the muted M5.
  const isHeard = (fromMs: number, toMs: number) => loudness(sound, fromMs, toMs) > FULL / 2
  expect([isHeard(5, 515), isHeard(520, 1030), isHeard(4040, 4530), isHeard(4540, 4990)]).toEqual([
    ...[true, false, false, true],
  ])
  // Sound that was merely played twice as fast would be at 880 Hz. The precision of -1 allows 5 Hz
  // either way.
  for (const fromMs of [1100, 2100, 3100]) expect(pitchHz(sound, fromMs, fromMs + 700)).toBeCloseTo(440, -1)
})

test.each([
  { layout: 'mono', channels: '1', level: 1 },
  { layout: 'stereo', channels: '1|1', level: 1 },
  { layout: '5.1', channels: '1|1|0|0|0|0', level: 1 },
  { layout: '5.1', channels: '0|0|1|0|0|0', level: Math.SQRT1_2 }, // a voice in the middle is heard on both sides
  { layout: '5.1', channels: '0|0|0|0|1|0', level: Math.SQRT1_2 },
])('$layout with $channels sounds as loud as on the stage', async ({ layout, channels, level }) => {
  // Each 1 becomes a sine of amplitude 0.5 at 2764 radians per second, about 440 Hz; a 0 stays a
  // silent channel.
  const source = `aevalsrc=${channels.replaceAll('1', '0.5*sin(2764*t)')}:c=${layout}:d=1`
  const name = `channels-${channels.replaceAll('|', '')}.wav`
  const srcUrl = madeFootage(name, ['-f', 'lavfi', '-i', source])
  const sound = await soundOf([
    { id: 'M1', startMs: 0, durationMs: 1000, srcUrl, srcDurationMs: 1000, mimeType: 'audio/wav' },
  ])
  // A sine of amplitude 0.5 has an RMS of 0.354. A single centre or rear channel is shared between
  // two sides, which leaves 0.25 on each.
  expect(loudness(sound, 100, 900)).toBeCloseTo(0.5 * Math.SQRT1_2 * level, 2)
})

/** Twenty seconds with a short tick every 400 ms. */
const ticks = () => {
  // Each tick is 5 ms of a 2000 Hz tone, so its middle lies 2.5 ms after a multiple of 400 ms.
  const tick = 'if(lt(mod(t,0.4),0.005),0.8*sin(2*PI*2000*t),0)'
  return madeFootage('ticks.wav', ['-f', 'lavfi', '-i', `aevalsrc='${tick}':s=48000:d=20`])
}

/** When ticks are heard: the middle of each burst. */
function heardTicks(sound: Float32Array): number[] {
  // Loud samples less than 25 ms apart belong to one burst, as the wave passes through zero within
  // a tick and stretching may repeat parts of it. Samples from 19200 to 19440 give a middle of
  // 402.5 ms.
  const bursts: { from: number; to: number }[] = []
  for (const [at, value] of sound.entries()) {
    if (Math.abs(value) < 0.15) continue
    const last = bursts.at(-1)
    if (last && at - last.to < 48 * 25) last.to = at
    else bursts.push({ from: at, to: at })
  }
  return bursts.map(({ from, to }) => (from + to) / 2 / 48)
}

/** When a clip should play ticks, by the source that its picture shows then. */
function ticksOf(clip: EditorClip): number[] {
  // Numbers the last tick whose middle the source has reached: 402 ms still gives 0, 403 ms gives
  // 1. A change of this number from one millisecond to the next marks a tick, and since any change
  // counts, it works backwards too.
  const tickAt = (ms: number) => Math.floor((sourceMsAt(clip, ms) - 2.5) / 400)
  // Ticks in the last 20 ms of a clip aren't expected, since the cut may take part of them.
  const times = Array.from({ length: clip.durationMs - 20 }, (_, ms) => ms)
  return times.filter(ms => tickAt(ms) !== tickAt(ms + 1)).map(ms => clip.startMs + ms)
}

/** How far each sound is from the nearest of the wanted ones. */
const distances = (heard: readonly number[], wanted: readonly number[]) =>
  heard.map(at => Math.min(...wanted.map(ms => Math.abs(at - ms))))

/**
 * Serves both as the length of the random fades and as the measure of how much around a cut is
 * ignored, so the two stay in step.
 */
const CROSSING_MS = 300

const slower = {
  points: [
    { atPct: 0, speed: 3 },
    { atPct: 1, speed: 0.4 },
  ],
  smooth: true,
}
const dip = {
  points: [0, 0.4, 0.6, 1].map((atPct, i) => ({ atPct, speed: [1, 0.3, 0.3, 1][i] ?? 1 })),
  smooth: false,
}

test.each<Partial<EditorClip>>([
  ...[0.25, 0.4, 0.55, 0.75, 1.25, 1.8, 3, 4].map(speed => ({ speed })),
  { speed: 0.5, reversed: true },
  { speedCurve: slower },
  { speedCurve: dip },
])('sound stays within 10 ms of its picture: %o', async look => {
  // The clip starts neither at the beginning of the film nor at that of its source, so a mix-up of
  // the two times would show as an offset.
  const clip = { id: 'A1', startMs: 500, durationMs: 4000, inMs: 1000, ...look }
  const media = { srcUrl: ticks(), srcDurationMs: 20_000, mimeType: 'audio/wav' }
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 5000, muted: true },
    { ...clip, ...media },
  ])
  const heard = heardTicks(await renderedSound(planOf(film, { audioOnly: true })))
  // The clip is taken from the finished composition, not from the sketch, because sourceMsAt needs
  // a complete one.
  const [, own] = film.clips
  if (!own) throw new Error('no clip')
  const wanted = ticksOf(own)
  // Distances are measured from heard ticks to wanted ones, so silence would pass the next check:
  // the maximum of nothing is minus infinity. This count rules that out.
  expect(heard.length).toBeGreaterThan(wanted.length / 2) // four times as fast, some ticks are skipped
  expect(Math.max(...distances(heard, wanted))).toBeLessThan(10)
})

test.each(SPEED_RAMPS)('the speed ramp $key can follow a transition', async ({ curve }) => {
  const ticking = { srcUrl: ticks(), srcDurationMs: 20_000, mimeType: 'audio/wav' }
  for (const reversed of [undefined, true] as const) {
    const film = sampleComposition([
      {
        id: 'M1',
        startMs: 0,
        durationMs: 1000,
        muted: true,
        transitionAfter: { type: 'fade', durationMs: 500 },
      },
      { id: 'M2', startMs: 1000, durationMs: 2000, speedCurve: curve, reversed, ...ticking },
      { id: 'M3', startMs: 3000, durationMs: 500, muted: true },
    ])
    const sound = await renderedSound(planOf(film, { audioOnly: true }))
    // The fade of 500 ms doesn't shorten the film: 1000, 2000 and 500 ms add up to 3.5 seconds.
    expect(sound).toHaveLength(3.5 * 48_000)
    const [, ramp] = film.clips
    if (!ramp) throw new Error('no clip')
    // The fade straddles the cut at 1000 ms and ends at 1250. Ticks are compared after it, at full
    // level, and up to shortly before the ramp ends.
    const heard = heardTicks(sound).filter(ms => ms > 1300 && ms < 2980)
    expect(heard.length).toBeGreaterThan(1)
    expect(Math.max(...distances(heard, ticksOf(ramp)))).toBeLessThan(10)
  }
})

/** `SEEDS=1-200 npx vitest run --project unit audioGraph` listens to many more. */
const [firstSeed = 1, lastSeed = firstSeed] = (process.env.SEEDS ?? '1-6').split('-').map(Number)
/**
 * Both ends are included: 1-6 gives six seeds, and a single number gives just that one.
 */
const seeds = Array.from({ length: lastSeed - firstSeed + 1 }, (_, i) => firstSeed + i)

test.each(seeds)('random clips sound when their picture is seen: seed %i', async seed => {
  // Every choice below draws from this one sequence, so a failing seed can be repeated. Adding or
  // moving a draw changes the films of all seeds.
  const random = seededRandom(seed)
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T
  // These are functions so that the draws inside them happen just for the timing that is picked.
  const timings: readonly (() => Partial<EditorClip>)[] = [
    () => ({}),
    () => ({ speed: pick([0.5, 0.75, 1.5, 2.1]) }),
    () => ({ speedCurve: pick(SPEED_RAMPS).curve }),
    () => ({ speedCurve: pick(SPEED_RAMPS).curve, reversed: true }),
    () => ({ reversed: true }),
  ]
  // Carried from one lane call to the next, so the clips must be made in their order in the film.
  let startMs = 0
  const lane = (id: string): ClipSketch => {
    const durationMs = 400 + Math.floor(1200 * random())
    const transitionAfter = random() < 0.5 ? { type: 'fade', durationMs: CROSSING_MS } : null
    const inMs = pick([0, 100, 3000])
    const clip = { id, startMs, durationMs, inMs, transitionAfter, muted: random() < 0.2, ...pick(timings)() }
    startMs += durationMs + (random() < 0.3 ? 300 : 0)
    return { ...clip, srcUrl: ticks(), srcDurationMs: 20_000 }
  }
  const main = ['M1', 'M2', 'M3', 'M4', 'M5'].map(lane)
  // Another layer, too quiet to be mistaken, has the sounds mixed.
  const quiet = { id: 'A1', startMs: 700, durationMs: 900, volume: 0.01 }
  const film = sampleComposition([...main, quiet])
  const sound = await renderedSound(planOf(film, { audioOnly: true }))
  expect(Math.abs(sound.length / 48 - Math.max(...film.clips.map(clipEndMs)))).toBeLessThan(17)

  const clips = film.clips.filter(({ id }) => id !== 'A1')
  // Leaves out 180 ms on either side of every start and end: half a fade and 30 ms more. Fading
  // ticks there may be too quiet to be found.
  const isNearCut = (ms: number) =>
    clips.some(clip => [clip.startMs, clipEndMs(clip)].some(cut => Math.abs(ms - cut) < CROSSING_MS / 2 + 30))
  const heard = heardTicks(sound).filter(ms => !isNearCut(ms))
  // Wanted ticks near cuts stay in this list, so that a tick heard just outside the margin still
  // finds its partner inside it.
  const wanted = clips.filter(({ muted }) => !muted).flatMap(ticksOf)
  // The zero covers a film in which no tick is left to compare. If all clips are muted, any tick
  // heard is infinitely far from a wanted one and fails.
  expect(Math.max(0, ...distances(heard, wanted))).toBeLessThan(12)
  // Up to half of the ticks may be lost to fast playing; of five wanted, two must be heard.
  expect(heard.length).toBeGreaterThanOrEqual(Math.floor(wanted.filter(ms => !isNearCut(ms)).length / 2))
})

test('sound stays in time after a short ramp that a silent clip went over into', async () => {
  const speedCurve = SPEED_RAMPS.find(({ key }) => key === 'hero')?.curve
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 1180 },
    {
      id: 'M2',
      startMs: 1180,
      durationMs: 1082,
      muted: true,
      transitionAfter: { type: 'pixelize', durationMs: 539 },
    },
    { id: 'M3', startMs: 2262, durationMs: 465, inMs: 513, speedCurve },
    { id: 'M4', startMs: 2727, durationMs: 1327, srcUrl: ticks() },
    { id: 'A1', startMs: 2262, durationMs: 1082, inMs: 1180, volume: 0.01 },
  ])
  const sound = await renderedSound(planOf(film, { audioOnly: true }))
  const heard = heardTicks(sound).filter(ms => ms > 2800)
  // M4 plays at its own speed, so its ticks come 402.5, 802.5 and 1202.5 ms after its start, and
  // the filter above drops the one at 2.5 ms. Rounding to 10 ms lets the first of them lie between
  // 395 and 405 ms. An error in the ramp's length would shift all three.
  expect(heard.map(ms => Math.round((ms - 2727) / 10))).toEqual([40, 80, 120])
})

test('volume, fades and equaliser follow the time of the clip', async () => {
  const at = (atMs: number, values: Partial<Keyframe>): Keyframe => ({ atMs, easing: 'linear', ...values })
  // The cut lies far above the tone of 440 Hz, so the equaliser all but silences it.
  const cut = { ...flatEq(), lowCutHz: 4000 }
  const sound = await soundOf([
    { id: 'M1', startMs: 0, durationMs: 1000, volume: 0.5 },
    { id: 'M2', startMs: 1000, durationMs: 1000, keyframes: [at(0, { volume: 0 }), at(1000, { volume: 1 })] },
    { id: 'M3', startMs: 2000, durationMs: 1000, fadeInMs: 500, fadeOutMs: 500 },
    { id: 'M4', startMs: 3000, durationMs: 1000, eq: cut },
    {
      id: 'M5',
      startMs: 4000,
      durationMs: 1000,
      keyframes: [at(0, { eq: flatEq() }), at(1000, { eq: cut })],
    },
    {
      id: 'M6',
      startMs: 5000,
      durationMs: 1000,
      keyframes: [at(0, { volume: 0 }), at(500, {}), at(1000, { volume: 0 })],
    },
  ])
  // M1 plays at half volume, so twice its loudness is the full level that the rest is measured by.
  const full = 2 * loudness(sound, 100, 900)
  const level = (ms: number) => Math.round((10 * loudness(sound, ms - 20, ms + 20)) / full) / 10
  expect([1100, 1500, 1900].map(level)).toEqual([0.1, 0.5, 0.9])
  // The fades last 500 ms, so 100 ms after the start or before the end the gain is 100 / 500 =
  // 0.2.
  expect([2100, 2500, 2900].map(level)).toEqual([0.2, 1, 0.2])
  expect(level(3500)).toBe(0)
  // The equaliser moves from flat to the cut during M5: near its start the tone is still whole,
  // near its end mostly gone.
  expect(level(4100)).toBe(1)
  expect(level(4900)).toBeLessThan(0.3)
  // Where a keyframe names no volume, the clip has its own.
  expect([5100, 5500, 5900].map(level)).toEqual([0.2, 1, 0.2])
})

test.each(FADE_CURVES)('a fade of the kind $key sounds as the preview plays it', async ({ key }) => {
  const fades = { fadeInMs: 1000, fadeInCurve: key, fadeOutMs: 1000, fadeOutCurve: key }
  const clips = [
    { id: 'M1', startMs: 0, durationMs: 3000, muted: true },
    { id: 'A1', startMs: 0, durationMs: 3000, ...fades },
  ]
  const sound = await soundOf(clips)
  // Taken between the fades, which end at 1000 ms and begin again at 2000.
  const full = loudness(sound, 1200, 1800)
  const expectGain = (samples: Float32Array, ms: number, part: number) => {
    const gain = loudness(samples, ms - 10, ms + 10) / full
    expect(Math.abs(gain - fadeCurveGain(key, part))).toBeLessThan(0.015)
  }
  for (const part of [0.2, 0.5, 0.8]) {
    expectGain(sound, 1000 * part, part)
    // The fade out mirrors the fade in: for 0.2 it is measured at 2800 ms, 200 ms before the end.
    expectGain(sound, 3000 - 1000 * part, part)
  }
  // A part of the film that begins in the middle of a fade goes on with it.
  expectGain(await soundOf(clips, { fromMs: 2500, toMs: 3000 }), 300, 0.2)
})

test('cross-fades, other layers and ranges stay in time', async () => {
  const transitionAfter = { type: 'fade', durationMs: 400 }
  const clips = [
    { id: 'M1', startMs: 0, durationMs: 1000, transitionAfter },
    { id: 'M2', startMs: 1000, durationMs: 1000, inMs: 1000, transitionAfter },
    { id: 'M3', startMs: 2000, durationMs: 1000, muted: true },
    { id: 'A1', startMs: 3500, durationMs: 250 },
    { id: 'A2', startMs: 3750, durationMs: 250, inMs: 5000, fadeOutMs: 200 },
    { id: 'V1', startMs: 4250, durationMs: 250 },
  ]
  const sound = await soundOf(clips)
  expect(sound).toHaveLength(4.5 * 48_000)
  // The threshold is low enough for a fading sound to count: at 3980 ms A2 is down to a tenth,
  // about 0.035.
  const heard = (samples: Float32Array, ...times: number[]) =>
    times.map(ms => loudness(samples, ms - 10, ms + 10) > 0.02)
  // The fade into the muted M3 lasts from 1800 to 2200 ms, so M2 is still heard at 2150 and gone
  // at 2250. The other pairs lie 20 ms before and after a sound starts or stops.
  expect(heard(sound, 1000, 2150, 2250, 3480, 3520, 3980, 4020, 4230, 4270)).toEqual([
    ...[true, true, false, false, true, true, false, false, true],
  ])

  // The range begins at 3600 ms, so 380 here is 3980 in the film, and the last four times are the
  // last four from above.
  const part = await soundOf(clips, { fromMs: 3600, toMs: 4400 })
  expect(part).toHaveLength(0.8 * 48_000)
  expect(heard(part, 50, 380, 420, 630, 670)).toEqual([true, true, false, false, true])
})

test('sound on upper layers is crossed in a transition, also with a silent clip', async () => {
  const transitionAfter = { type: 'fade', durationMs: 800 }
  const sound = await soundOf([
    { id: 'M1', startMs: 0, durationMs: 4000, muted: true },
    { id: 'V1', startMs: 0, durationMs: 1000, inMs: 1000, transitionAfter },
    { id: 'V2', startMs: 1000, durationMs: 1000, inMs: 1000, muted: true, transitionAfter },
    { id: 'V3', startMs: 2000, durationMs: 1000, inMs: 1000 },
  ])
  const full = loudness(sound, 100, 500)
  const level = (ms: number) => loudness(sound, ms - 20, ms + 20) / full
  const levels = [600, 800, 1000, 1200, 1500, 1800, 2000, 2200, 2500].map(level)
  // The fades run from 600 to 1400 ms and from 1600 to 2400. At 800 a quarter of the first is
  // over, which leaves 0.75 of V1; at 1500 there is just the silent V2.
  const expected = [1, 0.75, 0.5, 0.25, 0, 0.25, 0.5, 0.75, 1]
  expect(levels).toEqual(expected.map(value => expect.closeTo(value, 1)))
})

test('a recording cut into many pieces is opened only a few times', () => {
  // The pieces follow each other in the film but skip 100 ms of the source at each cut, so they
  // can't be joined into one long clip. The last ends at 89,900 ms, within the source.
  const pieces = Array.from({ length: 300 }, (_, i) => ({
    id: `M${i}`,
    startMs: 200 * i,
    durationMs: 200,
    inMs: 300 * i,
    srcDurationMs: 100_000,
  }))
  const { audio } = planOf(sampleComposition(pieces), { audioOnly: true })
  // One input must serve all 300 pieces. The plan shows this without being run.
  expect(audio?.inputs).toHaveLength(1)
})
