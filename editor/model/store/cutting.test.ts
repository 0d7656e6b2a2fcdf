/*
 * Cuts, trims, splits and closes up clips in small sample compositions, and checks that what is
 * left shows the same as before. The first group works by comparison: it reads what is shown at a
 * few moments, runs one change, and reads again at the places those moments have moved to. Its
 * cases are products of tables, so a new row of clips or cuts is combined with all the rows of the
 * other table. The later groups state exact results instead: layouts, source parts, link sets and
 * what undo brings back.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { GRADE_DEFAULTS } from '../look/grade'
import { SPEED_RAMPS } from '../timing/speedRamps'
import type { CompositionStore } from '../store'
import type { EditorClip, FxSpan, Gradient, Keyframe } from '../types'
import { clipOf, compWith, layout, linkedPair, sourcePart, type ClipSketch } from '../testing/sampleComp'
import { differencesOf, shownAt, shownValues } from '../testing/shownValues'

/**
 * The start belongs to a clip and the end does not, so at the very time of a cut this finds the
 * right-hand part. It throws when nothing is there, so that a test fails with the time in question
 * and not on an undefined clip further on.
 */
function clipAt(comp: CompositionStore, trackId: string, atMs: number): EditorClip {
  const found = comp
    .clipsOf(trackId)
    .find(clip => clip.startMs <= atMs && clip.startMs + clip.durationMs > atMs)
  if (!found) throw new Error(`Nothing at ${atMs}`)
  return found
}

// Warnings are silenced for the whole file, so a warning from the store neither shows up in the
// output nor fails a test.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})

/**
 * The speed falls from 3 to 0.4 with a bend at 40 %, which is 1600 ms into a 4000 ms clip. The cut
 * at 1300 therefore lies in the first section and the end of the range at 2000 in the second.
 */
const ramp = (smooth: boolean) => ({
  speedCurve: {
    smooth,
    points: [
      { atPct: 0, speed: 3 },
      { atPct: 0.4, speed: 2 },
      { atPct: 1, speed: 0.4 },
    ],
  },
})

const curve = { x1: 0.3, y1: 0, x2: 0.2, y2: 0.9 }
const place = { xPct: 20, yPct: 30, scale: 1.2, rotateDeg: 10, opacity: 0.2 }
/**
 * The keyframes differ in easing and in what they carry: the second has no volume, so volume runs
 * from 0 straight to 2500, and only the first and last have a grade. A cut has to find the value
 * of a property between keyframes that are not next to each other. The last one stands at 3900,
 * short of the end at 4000, to leave room for a split behind 3800.
 */
const pictureMoves: Keyframe[] = [
  { atMs: 0, easing: 'ease-in-out', ...place, volume: 1, grade: { ...GRADE_DEFAULTS, exposure: 0.8 } },
  { atMs: 1000, easing: 'ease-in', ...place, xPct: 70, opacity: 1, eases: { position: { easing: 'hold' } } },
  { atMs: 2500, easing: 'custom', curve, ...place, yPct: 80, scale: 2, volume: 0.1 },
  { atMs: 3900, easing: 'linear', ...place, rotateDeg: 90, volume: 0, grade: { ...GRADE_DEFAULTS, tint: 1 } },
]
const titlePlace = { xPct: 50, yPct: 50, fontSizePct: 5 }
const gradient = (color: string): Gradient => ({
  type: 'linear',
  angleDeg: 0,
  stops: [
    { offset: 0, color },
    { offset: 1, color: '#000000' },
  ],
})
/**
 * Between 0 and 3900 only the position has a stop. A cut at 1300 or 2000 thus falls into one
 * section for the position and into another, longer one for colour, gradient and font size.
 */
const titleMoves: Keyframe[] = [
  { atMs: 0, easing: 'ease-out', ...titlePlace, color: '#ff0000', gradient: gradient('#00ff00') },
  { atMs: 1500, easing: 'custom', curve, xPct: 10, yPct: 50 }, // colour and size pass it by
  {
    atMs: 3900,
    easing: 'linear',
    ...titlePlace,
    fontSizePct: 20,
    color: '#0000ff',
    gradient: gradient('#ff00ff'),
  },
]
const aShape: Partial<EditorClip> = {
  sourceType: 'shape',
  shape: {
    kind: 'rect',
    widthPct: 10,
    heightPct: 10,
    fill: '#ff0000',
    strokeColor: null,
    strokeWidthPct: 0,
    radiusPct: 0,
  },
}
const shapeStyle = {
  widthPct: 10,
  heightPct: 10,
  fill: null,
  strokeColor: null,
  strokeWidthPct: 0,
  radiusPct: 0,
}
const glow = { outerGlow: { color: '#ffffff', opacity: 1, sizePct: 4, spreadPct: 0 } }
/**
 * Nothing stands at 0, so the first 100 ms come before any keyframe, and the glow is named by the
 * last keyframe alone.
 */
const shapeMoves: Keyframe[] = [
  { atMs: 100, easing: 'ease-in', ...place, shape: shapeStyle },
  { atMs: 3900, easing: 'linear', ...place, effects: glow, shape: { ...shapeStyle, widthPct: 90 } },
]
const fx = (type: string, startMs: number, durationMs: number, params = {}): FxSpan => ({
  id: type,
  type,
  startMs,
  durationMs,
  easing: 'ease-in-out',
  params,
})
/**
 * The spans overlap and meet the cuts differently. Removing 1300–2000 leaves of neon (1000–1800)
 * only its first 300 ms, while fade (1100–2600) keeps 200 ms before the cut and 600 ms after it.
 */
const lasting = [fx('snow', 0, 4000), fx('neon', 1000, 800), fx('fade', 1100, 1500), fx('glitch', 2400, 1600)]

describe('whatever is cut off, the rest shows what it showed', () => {
  const kinds: [string, Partial<EditorClip>][] = [
    ['plain', {}],
    ['fast', { speed: 2 }],
    ['reversed', { reversed: true }],
    ['reversed and slow', { reversed: true, speed: 0.5 }],
    ['with a ramp', ramp(false)],
    ['with a smooth ramp', ramp(true)],
    ['reversed with a ramp', { ...ramp(true), reversed: true }],
  ]
  // The third entry tells where a moment of the uncut clip is found afterwards. With the range
  // 1300–2000 gone, 2100 is found at 1400; with the first 600 ms gone, 700 is found at 100. The
  // tail range runs to 9000, far beyond the clip's end at 4000, which must do no harm.
  const cuts: [string, (comp: CompositionStore) => unknown, (atMs: number) => number][] = [
    ['split', comp => comp.splitAtPlayhead(1300, 'M1'), atMs => atMs],
    [
      'range',
      comp => comp.removeRanges([{ startMs: 1300, endMs: 2000 }]),
      atMs => atMs - (atMs > 1300 ? 700 : 0),
    ],
    ['head', comp => comp.removeRanges([{ startMs: 0, endMs: 600 }]), atMs => atMs - 600],
    ['tail', comp => comp.removeRanges([{ startMs: 3500, endMs: 9000 }]), atMs => atMs],
  ]
  // A trim leaves the rest where it is on the timeline, unlike a removed range, so the moments
  // keep their times. The clip is taken by its position in the composition because these rows are
  // also run on clips with other ids.
  const trims: typeof cuts = [
    ['trimmed start', comp => comp.trimClip(comp.composition.clips[0]?.id ?? '', 'start', 600), at => at],
    ['trimmed end', comp => comp.trimClip(comp.composition.clips[0]?.id ?? '', 'end', -500), at => at],
  ]
  // Seven kinds of playback with six changes give 42 cases.
  const cases = kinds.flatMap(([kind, fields]) =>
    [...cuts, ...trims].map(([cut, run, now]) => ({ kind, fields, cut, run, now })),
  )

  test.each(cases)('$kind: $cut', ({ fields, run, now }) => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 4000, inMs: 5000, ...fields }])
    // These moments survive all the changes: they lie after 600, outside 1300–2000 and before
    // 3500. A moment inside a removed stretch would have nothing to be compared with.
    const times = [700, 1250, 2100, 3400]
    const before = times.map(atMs => shownAt(clipOf(comp, 'M1'), atMs))
    run(comp)
    times.forEach((atMs, i) => {
      const shownMs = shownAt(clipAt(comp, 'M', now(atMs)), now(atMs))
      // The 15 ms leave room for rounding and for the approximation of ramps. A missing value
      // becomes NaN, and as NaN is not less than 15, it fails the test.
      expect(Math.abs(shownMs - (before[i] ?? NaN)), `at ${atMs}`).toBeLessThan(15)
    })
  })

  // The first letter of an id is also the layer that the test looks on. The same keyframes are run
  // on V and on M, because cutting keyframes depends on whether the clip is on the main track.
  const moving: [string, ClipSketch][] = [
    ['a picture', { id: 'V1', startMs: 0, durationMs: 4000, keyframes: pictureMoves }],
    ['a main picture', { id: 'M1', startMs: 0, durationMs: 4000, keyframes: pictureMoves }],
    ['a title', { id: 'T1', startMs: 0, durationMs: 4000, keyframes: titleMoves }],
    ['a shape', { id: 'V1', startMs: 0, durationMs: 4000, ...aShape, keyframes: shapeMoves }],
    ['effects', { id: 'T1', startMs: 0, durationMs: 4000, fx: lasting }],
  ]
  // The additional split at 3800 separates the last keyframe, at 3900, from everything before it.
  // All moments looked at are in the left part, which must go on moving towards values it no
  // longer reaches.
  const changes: typeof cuts = [
    ...cuts,
    ...trims,
    [
      'split off its last keyframe',
      comp => comp.splitAtPlayhead(3800, comp.composition.clips[0]?.id),
      at => at,
    ],
  ]
  const moves = moving.flatMap(([kind, clip]) =>
    changes.map(([cut, run, now]) => ({ kind, clip, cut, run, now })),
  )

  test.each(moves)('$kind that moves: $cut', ({ clip, run, now }) => {
    const comp = compWith([clip])
    comp.selectClip(clip.id)
    const track = clip.id.charAt(0)
    const looksAt = (atMs: number) => shownValues(comp, clipAt(comp, track, atMs), atMs)
    // Several moments sit within 10 ms of a cut, such as 1290 before the one at 1300 and 2010
    // after the range that ends at 2000. A wrong value at the new edge shows most clearly there.
    const times = [640, 900, 1290, 2010, 2600, 3390]
    const before = times.map(looksAt)
    run(comp)
    // Differences are gathered over all moments before the check, so a failure lists everything
    // that is apart and not just the first.
    const apart = times.flatMap((atMs, i) => differencesOf(looksAt(now(atMs)), before[i], `at ${atMs}`))
    expect(apart).toEqual([])
  })

  // The clip goes from 2000–6000 to 2000–5100, 2800–5100 and, split and without its right part,
  // 2800–4000. Pulling out both ends brings back 2000–4000 and then 2000–6000. The moment 5400
  // lies in a stretch that was cut off twice, so it is right only if the cuts lost nothing of the
  // source or the ramp.
  test.each(kinds)('%s, pulled out again after any cut, shows it all as before', (_kind, fields) => {
    const comp = compWith([{ id: 'M1', startMs: 2000, durationMs: 4000, inMs: 5000, ...fields }])
    const shownNow = () => [2000, 2700, 3250, 4100, 5400].map(atMs => shownAt(clipOf(comp, 'M1'), atMs))
    const before = shownNow()
    const { speedCurve } = clipOf(comp, 'M1')
    comp.trimClip('M1', 'end', -900)
    comp.trimClip('M1', 'start', 800)
    const right = comp.splitAtPlayhead(4000, 'M1')
    comp.removeClip(right?.id ?? '')
    comp.trimClip('M1', 'start', -800)
    comp.trimClip('M1', 'end', 2000)
    shownNow().forEach((shownMs, i) => expect(Math.abs(shownMs - (before[i] ?? NaN))).toBeLessThan(15))
    expect(clipOf(comp, 'M1').speedCurve).toEqual(speedCurve)
  })

  // The second trim asks for far more than there is, so it ends where the 10 000 ms of source are
  // used up. The curve must then equal the one that was set, without leftover points from the
  // shortening.
  test('a ramp is whole again once its source is used up as before', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 10_000, srcDurationMs: 10_000 }])
    const hero = SPEED_RAMPS.find(({ key }) => key === 'hero')?.curve ?? null
    comp.setSpeedCurve('M1', hero)
    for (const deltaMs of [-2000, 90_000]) comp.trimClip('M1', 'end', deltaMs)
    expect(clipOf(comp, 'M1').speedCurve).toEqual(hero)
  })

  test('a ramp that is pulled out beyond its own end stops where the source does', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 4000, srcDurationMs: 10_000, ...ramp(true) }])
    const before = shownAt(clipOf(comp, 'M1'), 1300)
    comp.trimClip('M1', 'end', 90_000)
    const clip = clipOf(comp, 'M1')
    // A precision of -1 allows a difference of less than 5 ms.
    expect(shownAt(clip, 1300)).toBeCloseTo(before, -1)
    expect(Math.abs(shownAt(clip, clip.durationMs) - 10_000)).toBeLessThan(15)
  })

  // Each edge is pushed in by 700 and let out by 300, which takes 400 off 4000 either way. The
  // moment 3000 stays inside the clip throughout. A reversed clip plays from the far end of its
  // source, so here it is the trimmed end that moves the in-point.
  test.each(['start', 'end'] as const)('a reversed clip trimmed at its %s', edge => {
    const comp = compWith([{ id: 'M1', startMs: 1000, durationMs: 4000, inMs: 5000, reversed: true }])
    const before = shownAt(clipOf(comp, 'M1'), 3000)
    for (const deltaMs of edge === 'start' ? [700, -300] : [-700, 300]) comp.trimClip('M1', edge, deltaMs)
    expect(shownAt(clipOf(comp, 'M1'), 3000)).toBeCloseTo(before)
    expect(clipOf(comp, 'M1').durationMs).toBe(3600)
  })
})

describe('trimming', () => {
  // M2 can only reach back to 1500 although M1 ends at 1000, for its in-point leaves 500 ms of
  // source. The last two rows fix the shortest length at 120 ms.
  test.each([
    { edge: 'start', deltaMs: -9000, place: 'M2 1500–5000', why: 'the source begins' },
    { edge: 'end', deltaMs: 90_000, place: 'M2 2000–6000', why: 'the next clip begins' },
    { edge: 'start', deltaMs: 90_000, place: 'M2 4880–5000', why: 'a clip has a shortest length' },
    { edge: 'end', deltaMs: -90_000, place: 'M2 2000–2120', why: 'a clip has a shortest length' },
  ] as const)('stops where $why', ({ edge, deltaMs, place }) => {
    const comp = compWith([
      { id: 'M1', startMs: 0, durationMs: 1000 },
      { id: 'M2', startMs: 2000, durationMs: 3000, inMs: 500 },
      { id: 'M3', startMs: 6000, durationMs: 1000 },
    ])
    comp.trimClip('M2', edge, deltaMs)
    expect(layout(comp, 'M')[1]).toBe(place)
  })

  // M1 has 300 ms of source left behind 3200. V1 plays from 3200 down to 200, so pulling its end
  // uses the 200 ms before its in-point, and its part begins at 0.
  test('an end stops at the end of the source, a reversed one at its beginning', () => {
    const source = { srcDurationMs: 3500, inMs: 200 }
    const comp = compWith([
      { id: 'M1', startMs: 0, durationMs: 3000, ...source },
      { id: 'V1', startMs: 0, durationMs: 3000, reversed: true, ...source },
    ])
    for (const id of ['M1', 'V1']) comp.trimClip(id, 'end', 5000)
    expect(sourcePart(clipOf(comp, 'M1'))).toEqual([200, 3500])
    expect(sourcePart(clipOf(comp, 'V1'))).toEqual([0, 3200])
  })

  // The first pair uses 1000–3000 of its source, then 1000–4000, then 500–4000. The earlier
  // beginning cannot go before 0, so the pair grows to 3500 and pushes the second pair back. One
  // undo takes back only the last trim, for picture and sound together.
  test('on the magnetic track the others make way, with their sound', () => {
    const pairs = [...linkedPair('1', 0, 2000, 1000), ...linkedPair('2', 2000, 2000)]
    const comp = compWith(pairs, { snapMode: true })
    comp.trimLinked('M1', 'end', 1000)
    comp.trimLinked('M1', 'start', -500)
    for (const track of ['M', 'A'])
      expect(layout(comp, track)).toEqual([`${track}1 0–3500`, `${track}2 3500–5500`])
    expect(sourcePart(clipOf(comp, 'A1'))).toEqual([500, 4000])
    comp.undo()
    expect(layout(comp, 'A')).toEqual(['A1 0–3000', 'A2 3000–5000'])
  })

  // Having lost 500 ms, M1 closes up to 0. Its sound would have to start at -500 to stay in step,
  // so it loses that part and its in-point moves to 500.
  test('sound stays in step when only the first picture loses its head', () => {
    const comp = compWith(linkedPair('1', 0, 4000), { snapMode: true })
    comp.trimClip('M1', 'start', 500)
    expect(layout(comp, 'M')).toEqual(['M1 0–3500'])
    expect(layout(comp, 'A')).toEqual(['A1 0–3500'])
    expect(clipOf(comp, 'A1').inMs).toBe(500)
  })

  test('AI video changes in whole seconds from 2 to 15', () => {
    const comp = compWith([])
    const block = comp.addAiBlock('V', 'video', 0)
    // The changes build on each other: every delta counts from the length that the one before has
    // left.
    const lengths = [1400, -90_000, 90_000].map(deltaMs => {
      comp.trimClip(block?.id ?? '', 'end', deltaMs)
      return clipOf(comp, block?.id ?? '').durationMs
    })
    expect(lengths).toEqual([6000, 2000, 15_000])
  })

  // Trimming 300 ms moves the keyframe at 800 to 500, and one stands at the new beginning to hold
  // the value there. After another 600 ms the later one would be at -100, so only the one at 0
  // remains.
  test('keyframes stay on their pictures', () => {
    const keyframes = [
      { atMs: 0, easing: 'linear' as const },
      { atMs: 800, easing: 'linear' as const },
    ]
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 2000, keyframes }])
    comp.trimClip('M1', 'start', 300)
    expect(clipOf(comp, 'M1').keyframes?.map(({ atMs }) => atMs)).toEqual([0, 500])
    comp.trimClip('M1', 'start', 600)
    expect(clipOf(comp, 'M1').keyframes?.map(({ atMs }) => atMs)).toEqual([0])
  })

  test('a new in-point or length holds for the whole linked set and makes room', () => {
    const comp = compWith([...linkedPair('1', 0, 1000), ...linkedPair('2', 1000, 1000)])
    // The in-point wins over the length: of the 5000 ms asked for, 1000 are given. An in-point
    // that is not a number, further down, changes nothing.
    comp.setClipSource('M1', { inMs: 59_000, durationMs: 5000 })
    expect(sourcePart(clipOf(comp, 'A1'))).toEqual([59_000, 60_000])
    comp.setClipSource('M1', { inMs: 100, durationMs: 3000 })
    expect(layout(comp, 'M')).toEqual(['M1 0–3000', 'M2 3000–4000'])
    expect(clipOf(comp, 'A2').startMs).toBe(3000)
    comp.setClipSource('M1', { inMs: NaN })
    expect(clipOf(comp, 'M1').inMs).toBe(100)
  })
})

describe('splitting', () => {
  // The split lies 1000 ms into the clip. The left part keeps the fade-in, shortened from 1500 to
  // its own 1000 ms, and the right part takes the fade-out and the transition. The keyframe at
  // 1000 is on the cut and so appears in both, as the last of the left and at 0 in the right. The
  // snow from 800 to 1200 is divided into 200 ms each.
  test('shares out fades, keyframes, timed effects and the transition', () => {
    const comp = compWith([
      {
        id: 'M1',
        startMs: 1000,
        durationMs: 2000,
        fadeInMs: 1500,
        fadeOutMs: 300,
        fadeInCurve: 'logistic',
        transitionAfter: { type: 'fade', durationMs: 400 },
        keyframes: [500, 1000, 1500].map(atMs => ({ atMs, easing: 'linear' as const })),
        fx: [
          { id: 'early', type: 'fade', startMs: 100, durationMs: 500, easing: 'linear', params: {} },
          { id: 'middle', type: 'snow', startMs: 800, durationMs: 400, easing: 'linear', params: {} },
        ],
      },
    ])
    const right = comp.splitAtPlayhead(2000, 'M1')
    expect(clipOf(comp, 'M1')).toMatchObject({
      durationMs: 1000,
      fadeInMs: 1000,
      fadeInCurve: 'logistic',
      transitionAfter: null,
      keyframes: [{ atMs: 500 }, { atMs: 1000 }],
      fx: [
        { id: 'early', startMs: 100, durationMs: 500 },
        { id: 'middle', startMs: 800, durationMs: 200 },
      ],
    })
    expect(right).toMatchObject({
      startMs: 2000,
      durationMs: 1000,
      inMs: 1000,
      fadeOutMs: 300,
      transitionAfter: { type: 'fade' },
      keyframes: [{ atMs: 0 }, { atMs: 500 }],
      fx: [{ type: 'snow', startMs: 0, durationMs: 200 }],
    })
    // A fade that was deleted and a fade of 0 count as the same here.
    expect(clipOf(comp, 'M1').fadeOutMs ?? 0).toBe(0)
    expect(right?.fadeInMs ?? 0).toBe(0)
    // The two halves of an effect need ids of their own, since both are now in one composition.
    expect(right?.fx?.[0]?.id).not.toBe('middle')
    expect(comp.selectedClipIds).toEqual([right?.id])
  })

  // B1 begins at 3000, behind the split at 1500, so it is not cut but has to change over to the
  // right-hand set. Labels are compared because the new parts have new ids but keep the label of
  // the clip they came from.
  test('links the right-hand parts anew, also with sound that only plays there', () => {
    const [film, sound] = linkedPair('1', 0, 4000)
    if (!film || !sound) throw new Error('No pair')
    const late = { ...sound, id: 'B1', startMs: 3000, durationMs: 1000, inMs: 3000 }
    const comp = compWith([film, sound, late])
    const right = comp.splitAtPlayhead(1500, 'M1')
    const names = (id = '') => comp.linkedSetOf(id).map(member => clipOf(comp, member).label)
    expect(names('M1')).toEqual(['M1', 'A1'])
    expect(names(right?.id).sort()).toEqual(['A1', 'B1', 'M1'])
  })

  // The picture still carries its link group though nobody shares it. If both halves kept that
  // group, they would become partners of each other.
  test('a clip whose partner is gone falls into two that move on their own', () => {
    const comp = compWith(linkedPair('1', 0, 4000).slice(0, 1))
    comp.splitAtPlayhead(1500, 'M1')
    expect(comp.linkedSetOf('M1')).toEqual(['M1'])
  })

  // At 100 the left part, and at 1950 the right part, would be shorter than a clip may be. A
  // refused split must leave no step to undo. At 1000 the linked M1 and A1 are both selected, yet
  // each is split once, which makes 3 and not more, and a single undo takes all of them back.
  test('needs room on both sides, and splits every selected clip once', () => {
    const comp = compWith([...linkedPair('1', 0, 2000), { id: 'V1', startMs: 0, durationMs: 2000 }])
    expect(comp.splitAtPlayhead(100)).toBeNull()
    comp.setSelection(['M1', 'A1', 'V1'])
    expect(comp.splitSelectedAtPlayhead(1950)).toBe(0)
    expect(comp.canUndo).toBe(false)
    expect(comp.splitSelectedAtPlayhead(1000)).toBe(3)
    expect(comp.composition.clips).toHaveLength(6)
    comp.undo()
    expect(comp.composition.clips).toHaveLength(3)
  })
})

describe('removing ranges', () => {
  // The first two ranges overlap and become 1000–3000, and the 30 ms one is too short to count,
  // hence 2000 ms in one cut. V1 lies wholly inside and disappears, V2 moves from 6000 to 4000,
  // and T1 stays because its layer is disabled.
  test('joins and drops ranges, and closes up every enabled layer', () => {
    const comp = compWith([
      ...linkedPair('1', 0, 5000),
      { id: 'V1', startMs: 1200, durationMs: 500 },
      { id: 'V2', startMs: 6000, durationMs: 500 },
      { id: 'T1', startMs: 6000, durationMs: 500 },
    ])
    comp.toggleTrackDisabled('T')
    const removed = comp.removeRanges([
      { startMs: 1500, endMs: 3000 },
      { startMs: 1000, endMs: 2000 },
      { startMs: 4000, endMs: 4030 },
    ])
    expect(removed).toEqual({ removedMs: 2000, cuts: 1 })
    expect(layout(comp, 'A')).toEqual(['A1 0–1000', 'A1 1000–3000'])
    expect(layout(comp, 'M')).toEqual(['M1 0–1000', 'M1 1000–3000'])
    expect(layout(comp, 'V')).toEqual(['V2 4000–4500'])
    expect(layout(comp, 'T')).toEqual(['T1 6000–6500'])
  })

  // Only the 1000 ms from 0 on are counted; counting from -500 would shift the rest too far.
  test('a range that begins before 0 takes nothing before 0', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 3000 }])
    expect(comp.removeRanges([{ startMs: -500, endMs: 1000 }])?.removedMs).toBe(1000)
    expect(layout(comp, 'M')).toEqual(['M1 0–2000'])
  })

  test('without anything to remove nothing is recorded', () => {
    const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 3000 }])
    expect(comp.removeRanges([{ startMs: 0, endMs: 30 }])).toBeNull()
    expect(comp.canUndo).toBe(false)
  })
})
