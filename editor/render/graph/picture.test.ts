/*
 * Renders small compositions and checks the finished frames rather than the plan. `planOf` turns a
 * composition into a plan, `renderedFrames` runs it, and the frames are then read either through
 * `counted`, which gives frame numbers modulo 64, or through `rgbAt`, which takes a place as
 * fractions of width and height. Times become frames at 30 per second, so 100 ms are 3 frames.
 * Several tests pin exact frames or colours, while others mainly check that a whole catalogue of
 * effects or transitions renders to the expected length.
 */
import { expect, test } from 'vitest'
import { effectEntry, FX_CATALOG, fxDefaults, isCanvasFx } from '../../model/fx/catalog'
import { CLIP_TRANSITIONS } from '../../model/clipTransitions'
import { LOOK_EFFECTS } from '../../model/look/lookEffects'
import { SAMPLE_LAYERS } from '../../model/testing/sampleComp'
import type { EditorClip, FxSpan } from '../../model/types'
import type { OverlayPatch } from '../overlayPatch'
import { madeFootage, plainPicture, renderedFrames } from '../testing/runPlan'
import { colouredFilm, counted, planOf, sampleComposition } from '../testing/sampleRender'

/**
 * A step of 0 repeats one value, which is how standing frames and black gaps are written, and a
 * negative step counts down: `numbers(20, 3, -1)` gives 20, 19, 18.
 */
const numbers = (from: number, count: number, step = 1) =>
  Array.from({ length: count }, (_, i) => from + i * step)

/**
 * The type doubles as the id, so two spans of one type in the same clip would share it. A type the
 * catalogue lacks is treated as one without parameters instead of failing here.
 */
const span = (type: string, durationMs = 400): FxSpan => {
  const params = fxDefaults(effectEntry(type) ?? { params: [] })
  return { id: type, type, startMs: 0, durationMs, easing: 'linear', params }
}

/** White where a pattern is wanted: it changes nothing that is multiplied. */
const patterns = new Proxy<Record<string, string>>({}, { get: () => plainPicture('white', 64, 36) })

test('every clip shows exactly its own frames, wherever it was cut', async () => {
  // Cuts round to the nearest frame: 517 ms is frame 15.51 and becomes 16, 1034 ms is 31.02 and
  // becomes 31, so M1 and M2 get 16 and 15 frames although they last equally long. M5 plays its
  // source from 200 to 700 ms backwards, from frame 20 down to 6.
  const plan = planOf(
    sampleComposition([
      { id: 'M1', startMs: 0, durationMs: 517, inMs: 1000 },
      { id: 'M2', startMs: 517, durationMs: 517, inMs: 0 },
      { id: 'M3', startMs: 1034, durationMs: 300, inMs: 500, speed: 2 },
      { id: 'M4', startMs: 1334, durationMs: 400, inMs: 0, speed: 0.5 },
      { id: 'M5', startMs: 1734, durationMs: 500, inMs: 200, reversed: true },
      { id: 'M6', startMs: 2434, durationMs: 300, inMs: 9800 },
    ]),
  )
  const shown = (await renderedFrames(plan)).map(counted)
  // What `counted` gives for a black frame. It lies outside 0 to 63, so a gap cannot be mistaken
  // for a frame of the film.
  const black = -4 / 3
  expect(shown).toEqual([
    ...numbers(30, 16),
    ...numbers(0, 15),
    ...numbers(15, 9, 2),
    ...[0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5],
    ...numbers(20, 15, -1),
    ...numbers(black, 6, 0),
    // The source ends after six frames; the last one stands still.
    ...numbers(294 % 64, 6),
    ...numbers(299 % 64, 3, 0),
  ])
})

test('a film that took the place of a longer one stands still at its end', async () => {
  // Both clips still claim a source of 30 seconds, while the facts passed to the plan say 10. The
  // facts have to win, or the render would look for frames past number 299.
  const clips = [
    { id: 'M1', startMs: 0, durationMs: 2000, inMs: 9000, srcDurationMs: 30_000 },
    {
      id: 'M2',
      startMs: 2000,
      durationMs: 200,
      inMs: 12_000,
      srcDurationMs: 30_000,
      reversed: true as const,
    },
  ]
  const film = sampleComposition(clips)
  const facts = { w: 320, h: 180, durationMs: 10_000 }
  const shown = async (range?: { fromMs: number; toMs: number }) => {
    const frames = await renderedFrames(planOf(film, { sourceDims: { M1: facts, M2: facts }, range }))
    return frames.map(counted)
  }
  const last = 299 % 64
  // M1 shows frames 270 to 299 in its first second, which are 14 to 43 modulo 64, and stands still
  // for its other 30 frames. M2 lies wholly past the end and adds 6 more, hence 36.
  const end = [...numbers(270 % 64, 30).map(frame => frame % 64), ...numbers(last, 36, 0)]
  expect(await shown()).toEqual(end)
  // The range starts half a second after the film has run out, so the standing frame must be found
  // without any moving frame before it.
  expect(await shown({ fromMs: 1500, toMs: 1800 })).toEqual(numbers(last, 9, 0))
})

test('clips and gaps of a single frame keep their places', async () => {
  // Clip i covers frame 2i alone: the second runs from 67 to 100 ms, which is frame 2.01 to 3.
  // Each starts a second later in the source, so it should show frame 30i.
  const clips = numbers(0, 8).map(i => ({
    id: `M${i}`,
    startMs: Math.round(66.67 * i),
    durationMs: 33,
    inMs: 1000 * i,
  }))
  const shown = (await renderedFrames(planOf(sampleComposition(clips)))).map(counted)
  const black = -4 / 3
  // The composition ends with its last clip, so the black after that one is cut off: 8 clips and 7
  // gaps make 15 frames.
  expect(shown).toEqual(clips.flatMap((_, i) => [(30 * i) % 64, black]).slice(0, -1))
})

test('a speed curve is followed, also through a transition', async () => {
  const speedCurve = {
    points: [
      { atPct: 0, speed: 0.5 },
      { atPct: 1, speed: 1.5 },
    ],
    smooth: false,
  }
  const transitionAfter = { type: 'fade', durationMs: 200 }
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 1000, speedCurve, transitionAfter },
    { id: 'M2', startMs: 1000, durationMs: 1000, inMs: 2000 },
  ])
  // The fade is centred on the cut at frame 30 and mixes frames 27 to 32, whose numbers cannot be
  // read. So the curve is compared up to frame 26, and the second clip from frame 33 on.
  const shown = (await renderedFrames(planOf(film))).map(counted)
  // Source time is 0.5 t + 0.5 t².
  const expected = (frame: number) => Math.floor(0.5 * (frame + 0.5) + (0.5 * (frame + 0.5) ** 2) / 30)
  // A missing frame counts as 99, which is far from any expected value here and so fails the
  // check. One frame of slip is allowed for rounding.
  const slips = numbers(0, 27).map(frame => Math.abs((shown[frame] ?? 99) - expected(frame)))
  expect(Math.max(...slips)).toBeLessThanOrEqual(1)
  expect(shown).toHaveLength(60)
  expect(shown.slice(33, 36)).toEqual([63, 0, 1]) // frame 60 of the film at the cut, and no drift after it
})

test('steps of a render join without a seam', async () => {
  // Nine tiny layers centred on the bottom right corner add work to the render but leave nearly
  // all of the main picture uncovered, so its frames can still be counted.
  const clips = numbers(0, 9).map(i => ({
    id: `V${i}`,
    startMs: 0,
    durationMs: 2000,
    inMs: 500 * i,
    transform: { xPct: 100, yPct: 100, scale: 0.05 },
  }))
  const film = sampleComposition([{ id: 'M1', startMs: 0, durationMs: 2000 }, ...clips])
  // With no memory and a single processor to plan for, the work has to be split. The next check
  // makes sure that it was, since a single chunk would have no joins to test.
  const plan = planOf(film, { machine: { memoryMiB: 0, vcpus: 1 } })
  expect(plan.chunks.length).toBeGreaterThan(1)
  // Sixty frames stay below 64, so the count does not wrap, and a frame lost or doubled at a join
  // shows up directly.
  expect((await renderedFrames(plan)).map(counted)).toEqual(numbers(0, 60))
})

/** One second each, so that frame 30 i + 15 is the middle of the ith. */
const inTurn = (clips: Partial<EditorClip>[]) =>
  clips.map((clip, i) => ({ ...clip, id: `M${i}`, startMs: 1000 * i, durationMs: 1000 }))

test('colours stay as they are until something changes them', async () => {
  const [orange, teal] = [colouredFilm('#c08040'), colouredFilm('#207060')]
  const neutral = { contrast: 0, saturation: 0, temperature: 0, tint: 0, highlights: 0, shadows: 0 }
  // An exposure of 0.0001 is not zero, yet far too small to see, so that clip shows what the
  // grading steps themselves do to a colour.
  const looks: Partial<EditorClip>[] = [
    { srcUrl: orange },
    { srcUrl: teal },
    { srcUrl: orange, opacity: 0.5 },
    { srcUrl: orange, color: { ...neutral, exposure: 0.0001 } },
    { srcUrl: orange, color: { ...neutral, exposure: 0, saturation: -1 } },
    { srcUrl: orange, fadeInMs: 1000 },
    { srcUrl: orange, fx: [span('flash', 1000)] },
    { srcUrl: orange, effects: [{ type: 'duotone', amount: 1, colors: ['#000000', '#00ff00'] }] },
  ]
  const frames = await renderedFrames(planOf(sampleComposition(inTurn(looks)), { patterns }))
  // A missing frame gives an empty list, which then fails against three expected channels.
  const middles = looks.map((_, i) => frames[30 * i + 15]?.rgbAt(0.5, 0.5) ?? [])
  // `closeTo` passes when the difference is below 10^-precision / 2. This precision turns that
  // into the tolerance plus a half: for 3 it is 7 / 2 = 3.5.
  const near = (color: number[], tolerance: number) =>
    color.map(value => expect.closeTo(value, -Math.log10(2 * tolerance + 1)))
  // Orange is 192, 128, 64. Half opacity over black and the middle of a fade-in both halve it.
  // Without saturation it becomes its brightness, 0.2126 × 192 + 0.7152 × 128 + 0.0722 × 64 ≈ 137,
  // and the duotone places nearly the same level between black and green. The flash is about a
  // third of the way to white at that moment: 192 + 0.32 × 63 ≈ 212.
  expect(middles).toEqual([
    near([192, 128, 64], 3),
    near([32, 112, 96], 3),
    near([96, 64, 32], 3),
    near([191, 126, 61], 3),
    near([136, 136, 136], 3),
    near([96, 64, 32], 3),
    near([212, 169, 125], 4),
    near([0, 136, 0], 4),
  ])
})

test('films with full levels keep their shadows and highlights, graded to the last column', async () => {
  const levels = [24, 64, 200, 240]
  // Each film is one flat grey, stored losslessly and marked as full range. Read as limited range,
  // 24 would drop to about 9 and 240 would be clipped to 255.
  const films = levels.map(level =>
    madeFootage(`full-${level}.mp4`, [
      ...['-f', 'lavfi', '-i', `color=gray:s=320x180:r=30:d=1,format=gray,geq=lum=${level}`],
      ...[
        '-vf',
        'scale=in_range=pc:out_range=pc,format=yuvj420p',
        '-color_range',
        'pc',
        '-c:v',
        'libx264',
        '-qp',
        '0',
      ],
    ]),
  )
  // Saturation does nothing to a grey, so a clip graded this way must come out at the level it
  // went in with.
  const saturation = {
    exposure: 0,
    contrast: 0,
    saturation: 0.3,
    temperature: 0,
    tint: 0,
    highlights: 0,
    shadows: 0,
  }
  // Neither width is one that every conversion takes in whole steps.
  const clips = films.flatMap((srcUrl, i) => [
    { id: `M${i}`, startMs: 200 * i, durationMs: 200, srcUrl, ...(i % 2 && { color: saturation }) },
    {
      id: `V${i}`,
      startMs: 200 * i,
      durationMs: 200,
      srcUrl,
      color: saturation,
      transform: { xPct: 31.875, yPct: 50, scale: 0.6375 },
    },
  ])
  const frames = await renderedFrames(planOf(sampleComposition(clips), { excludeAudio: true }))
  // Frame 6i + 3 lies inside the six frames of clip i. The place 0.9 falls on the main picture;
  // 0.3 and 0.62 fall on the layer, which spans 0 to 0.6375 of the width, so the last one checks
  // close to its right edge.
  const shown = levels.map((_, i) => [0.9, 0.3, 0.62].map(x => frames[6 * i + 3]?.rgbAt(x, 0.5)[1] ?? 0))
  const near = (level: number) => expect.closeTo(level, -0.7)
  expect(shown).toEqual(levels.map(level => [near(level), near(level), near(level)]))
})

test('bars beside a picture whose size nobody could tell stay black, and hide nothing', async () => {
  const tall = ['-f', 'lavfi', '-i', 'color=gray:s=90x180:r=30:d=1', '-c:v', 'libx264', '-qp', '0']
  const srcUrl = madeFootage('tall.mp4', tall)
  // Settings that would visibly brighten and tint black, so bars that were graded along with the
  // picture would no longer be black.
  const lifted = {
    exposure: 0.6,
    contrast: -0.5,
    saturation: 0,
    temperature: 1,
    tint: 0,
    highlights: 0,
    shadows: 1,
  }
  const behind = { id: 'W1', trackId: 'W', startMs: 200, durationMs: 200, srcUrl: colouredFilm('blue') }
  // No facts about the sources are passed to this plan, so the narrow film's size is unknown when
  // the graph is built.
  const film = sampleComposition(
    [
      { id: 'M1', startMs: 0, durationMs: 400, srcUrl, color: lifted },
      { ...behind, transform: { xPct: 50, yPct: 50, scale: 1 } },
    ],
    { tracks: [...SAMPLE_LAYERS, { id: 'W', kind: 'video', label: 'Behind' }] },
  )
  const frames = await renderedFrames(planOf(film, { excludeAudio: true }))
  const near = (...color: number[]) => color.map(level => expect.closeTo(level, -0.7))
  // A picture of 90×180 fills only the middle of the frame, so 0.1 lies in the left bar. Frame 3
  // comes before the blue film starts at frame 6; by frame 9 the blue must show through the bar.
  expect([3, 9].map(frame => frames[frame]?.rgbAt(0.1, 0.5))).toEqual([near(0, 0, 0), near(0, 0, 255)])
  // The middle still belongs to the narrow film: the blue one behind it would have hardly any red.
  expect(frames[9]?.rgbAt(0.5, 0.5)[0]).toBeGreaterThan(140)
})

test('films of high dynamic range come out as bright as ordinary ones', async () => {
  // Skin, white paper and the sun, as such films store 60, 203 and 1000 nits.
  const grey = (level: number) =>
    `0x${Math.round(255 * level)
      .toString(16)
      .repeat(3)}`
  const looks = [0.46, 0.58, 0.75].map(level => ({ srcUrl: colouredFilm(grey(level)) }))
  const clips = inTurn(looks)
  // The films are plain greys. Only this mark makes the plan treat their levels as PQ.
  const sourceDims = Object.fromEntries(clips.map(({ id }) => [id, { w: 320, h: 180, hdr: 'pq' as const }]))
  const frames = await renderedFrames(planOf(sampleComposition(clips), { sourceDims }))
  const [skin = 0, paper = 0, sun = 0] = looks.map((_, i) => frames[30 * i + 15]?.rgbAt(0.5, 0.5)[1] ?? 0)
  expect(skin).toBeGreaterThan(130)
  expect(skin).toBeLessThan(170)
  expect(paper).toBeGreaterThan(215)
  // The sun has to stay apart from the paper, so highlights may be compressed but not clipped to
  // one white.
  expect(sun).toBeGreaterThan(paper + 10)
})

test('layers lie where they belong', async () => {
  const [red, blue] = [colouredFilm('red'), colouredFilm('blue')]
  const frame = { shape: 'circle' as const, borderWidth: 0, borderColor: '#fff' }
  // The centre moves evenly across the whole width in a second, so it is at 20% in frame 6 and at
  // 50% in frame 15. At a fifth of the width, the layer covers only one of the two places tested
  // in each of those frames.
  const way = [
    { atMs: 0, easing: 'linear' as const, xPct: 0, yPct: 75, scale: 0.2 },
    { atMs: 1000, easing: 'linear' as const, xPct: 100, yPct: 75, scale: 0.2 },
  ]
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 1000, srcUrl: red },
    {
      id: 'V1',
      startMs: 500,
      durationMs: 500,
      srcUrl: blue,
      transform: { xPct: 25, yPct: 25, scale: 0.5 },
      frame,
    },
    { id: 'V2', startMs: 0, durationMs: 1000, srcUrl: blue, keyframes: way, opacity: 1 },
    { id: 'T1', startMs: 0, durationMs: 500 },
  ])
  const title: OverlayPatch = {
    clipId: 'T1',
    startMs: 0,
    endMs: 500,
    data: plainPicture('lime', 40, 20),
    x: 241,
    y: 31,
    w: 40,
    h: 20,
    dx: 0,
    dy: 0,
  }
  const frames = await renderedFrames(planOf(film, { textOverlays: [title] }))
  const colorsAt = (frame: number, ...places: [number, number][]) =>
    places.map(([x, y]) => {
      const [r = 0, g = 0, b = 0] = frames[frame]?.rgbAt(x, y) ?? []
      return r > 200 ? 'red' : g > 200 ? 'green' : b > 200 ? 'blue' : 'mixed'
    })
  const round: [number, number][] = [
    [0.25, 0.25],
    [0.02, 0.02], // cut off by the circle
  ]
  // 500 ms is frame 15 exactly: the circle must not show in frame 14, and the title must be gone
  // in frame 15.
  expect(colorsAt(14, ...round)).toEqual(['red', 'red'])
  expect(colorsAt(15, ...round)).toEqual(['blue', 'red'])
  expect(colorsAt(15, [0.5, 0.75], [0.2, 0.75])).toEqual(['blue', 'red'])
  expect(colorsAt(6, [0.5, 0.75], [0.2, 0.75])).toEqual(['red', 'blue'])
  expect(colorsAt(14, [0.8, 0.2], [0.7, 0.2])).toEqual(['green', 'red'])
  expect(colorsAt(15, [0.8, 0.2])).toEqual(['red'])
})

test('pictures that can be seen through keep their colours while one goes over into the next', async () => {
  const columns = ['282828', 'f0f0f0', 'c00000']
    .map((color, i) => `color=0x${color}:s=108x180[c${i}];`)
    .join('')
  // Three columns, dark, light and red, sharing one opacity, so a wrong mix of colour and
  // transparency shows at different brightnesses.
  const pictureOf = (opacity: number) => {
    const source = `${columns}[c0][c1][c2]hstack=3,format=rgba,colorchannelmixer=aa=${opacity}`
    return madeFootage(`columns-${opacity}.png`, ['-f', 'lavfi', '-i', source, '-frames:v', '1'])
  }
  const cuts = [1, 0.5].flatMap(opacity =>
    ['fade', 'dissolve', 'zoom-in'].map(type => ({ type, srcUrl: pictureOf(opacity) })),
  )
  // Each cut takes 24 frames and has the same picture on both sides, so a correct transition
  // between them leaves the colours alone.
  const clips = cuts.flatMap(({ type, srcUrl }, i) =>
    [0, 1].map(half => ({
      id: `V${i}${half}`,
      startMs: 800 * i + 400 * half,
      durationMs: 400,
      srcUrl,
      mimeType: 'image/png',
      transform: { xPct: 50, yPct: 50, scale: 1 },
      transitionAfter: half ? null : { type, durationMs: 400 },
    })),
  )
  const under = { id: 'M1', startMs: 0, durationMs: 800 * cuts.length, srcUrl: colouredFilm('black') }
  const frames = await renderedFrames(planOf(sampleComposition([under, ...clips]), { excludeAudio: true }))
  const colours = (frame: number) => [0.2, 0.5, 0.8].flatMap(x => frames[frame]?.rgbAt(x, 0.5) ?? [])
  for (const [i, { type, srcUrl }] of cuts.entries()) {
    // Frame 24i + 2 comes before the transition, which runs from 24i + 6 to 24i + 18, and frame
    // 24i + 8 lies inside it. Over black, a dip in opacity halfway would show as a darker colour.
    const alone = colours(24 * i + 2).map(level => expect.closeTo(level, -0.7))
    expect(colours(24 * i + 8), `${type} of ${srcUrl}`).toEqual(alone)
  }
})

test('what is transparent in a film shows what lies behind it', async () => {
  // White throughout, with the left half fully transparent and the right half opaque.
  const srcUrl = madeFootage('see-through.webm', [
    ...[
      '-f',
      'lavfi',
      '-i',
      "color=white:s=320x180:r=30:d=1,format=yuva420p,geq=lum=235:cb=128:cr=128:a='255*gt(X,W/2)'",
    ],
    ...['-c:v', 'libvpx-vp9', '-b:v', '1M', '-pix_fmt', 'yuva420p'],
  ])
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 300, srcUrl, alphaVideo: true },
    { id: 'M2', startMs: 300, durationMs: 300, srcUrl: colouredFilm('red') },
    {
      id: 'V1',
      startMs: 300,
      durationMs: 300,
      srcUrl,
      alphaVideo: true,
      transform: { xPct: 50, yPct: 50, scale: 1 },
    },
  ])
  const frames = await renderedFrames(planOf(film))
  const halves = (frame: number) =>
    [0.25, 0.75].map(x =>
      frames[frame]
        ?.rgbAt(x, 0.5)
        .map(level => (level > 128 ? 1 : 0))
        .join(''),
    )
  // Each string tells which of red, green and blue are bright. Over nothing the transparent half
  // is black, and over the red film it is red.
  expect([halves(5), halves(14)]).toEqual([
    ['000', '111'],
    ['100', '111'],
  ])
})

test('a moving picture goes on moving, from the start of its clip and over again', async () => {
  // Five frames in a second: bright in the last three.
  const srcUrl = madeFootage('blinks.gif', [
    ...['-f', 'lavfi', '-i', "color=black:s=320x180:r=5:d=1,geq=lum='if(lt(N,2),16,235)':cb=128:cr=128"],
  ])
  const film = sampleComposition([
    { id: 'M1', startMs: 0, durationMs: 1000, srcUrl: colouredFilm('red') },
    { id: 'M2', startMs: 1000, durationMs: 3000, srcUrl, mimeType: 'image/gif' },
  ])
  const sourceDims = { M2: { w: 320, h: 180, animated: true as const } }
  const frames = await renderedFrames(planOf(film, { sourceDims }))
  // Each time lies 100, 700 or 900 ms into a round of the one-second picture, which is dark for
  // its first 400 ms. Starting the picture at the film's zero would pass too, as the clip begins
  // on a whole second.
  const isBright = [1100, 1700, 2100, 2700, 3100, 3900].map(
    ms => (frames[Math.round(ms * 0.03)]?.rgbAt(0.5, 0.5)[1] ?? 0) > 128,
  )
  expect(isBright).toEqual([false, true, false, true, false, true])
})

test('FFmpeg takes every effect, on the main picture and above it', async () => {
  const timed = FX_CATALOG.filter(({ kind, layers }) => kind === 'effect' && layers.includes('video'))
  const looks: Partial<EditorClip>[] = [
    ...timed.map(({ key }) => ({ fx: [span(key, 150)] })),
    ...LOOK_EFFECTS.map(({ key }) => ({ effects: [{ type: key, amount: 0.5 }] })),
  ]
  // Odd and even places alternate between the main track and a layer above it, so each look is
  // tried on one of the two.
  const clips = looks.map((look, i) => ({
    ...look,
    id: `${i % 2 ? 'M' : 'V'}${i}`,
    startMs: 200 * i,
    durationMs: 200,
  }))
  const plan = planOf(sampleComposition(clips), { patterns, excludeAudio: true })
  // Six frames for each look. Only the count is checked here, not what an effect looks like.
  expect(await renderedFrames(plan)).toHaveLength(6 * looks.length)
})

test('a glitch parts the colours that looks leave, whichever was added first', async () => {
  const halves = 'color=black:s=160x180:r=30:d=1,pad=320:180:0:0:white'
  const srcUrl = madeFootage('halves.mp4', ['-f', 'lavfi', '-i', halves, '-c:v', 'libx264', '-qp', '0'])
  // Black to white turns any picture grey, so a duotone applied after the glitch would make red
  // and blue equal again.
  const grey = { strength: 1, shadow: '#000000', highlight: '#ffffff' }
  const fx = [
    { ...span('glitch'), params: { strength: 1 } },
    { ...span('duotone'), params: grey },
  ]
  const film = sampleComposition([{ id: 'M1', startMs: 0, durationMs: 400, srcUrl, fx }])
  const frame = (await renderedFrames(planOf(film, { excludeAudio: true })))[6]
  // The source is black on the left and white on the right, so colours can only part near an edge;
  // the whole row is searched because the size of the shift is not fixed here.
  const apart = numbers(0, 320).map(x => {
    const [r = 0, , b = 0] = frame?.rgbAt(x / 320, 0.5) ?? []
    return Math.abs(r - b)
  })
  expect(Math.max(...apart)).toBeGreaterThan(100)
})

test('FFmpeg takes every transition, and none changes the length', async () => {
  // Starting 500 ms into the source leaves film before the cut, from which the incoming clip can
  // fill its half of the transition.
  const clips = CLIP_TRANSITIONS.map(({ key }) => ({
    transitionAfter: { type: key, durationMs: 200 },
    inMs: 500,
  }))
  const plan = planOf(
    sampleComposition(
      inTurn([...clips, {}]).map((clip, i) => ({ ...clip, startMs: 300 * i, durationMs: 300 })),
    ),
  )
  expect(await renderedFrames(plan)).toHaveLength(9 * (clips.length + 1))
})

test('a cross-fade goes on to its last frame', async () => {
  const clips = [
    { id: 'M1', srcUrl: colouredFilm('red'), transitionAfter: { type: 'fade', durationMs: 200 } },
    { id: 'M2', srcUrl: colouredFilm('blue') },
  ].map((clip, i) => ({ ...clip, startMs: 300 * i, durationMs: 300, inMs: 500 }))
  const frames = await renderedFrames(planOf(sampleComposition(clips), { excludeAudio: true }))
  const reds = frames.slice(6, 13).map(frame => frame.rgbAt(0.5, 0.5)[0])
  // The fade runs over six frames, so red falls by 255 / 6 = 42.5 each time: full in frame 6,
  // still 42 in frame 11, gone in frame 12. The tolerance is just under 8, well below one step.
  expect(reds).toEqual([255, 212, 170, 128, 85, 42, 0].map(red => expect.closeTo(red, -1.2)))
})

test('FFmpeg takes every effect on letters', async () => {
  const types = FX_CATALOG.filter(({ key }) => isCanvasFx(key) || ['pop', 'zoom', 'slide'].includes(key))
  const texts = types.map(({ key }, i) => ({
    id: `T${i}`,
    startMs: 200 * i,
    durationMs: 200,
    fx: [span(key, 150)],
  }))
  // Odd sizes and an odd position, which do not fit evenly into the halved colour planes of 4:2:0.
  const textOverlays = texts.map(({ id, startMs }) => ({
    clipId: id,
    startMs,
    endMs: startMs + 200,
    data: plainPicture('white', 41, 21),
    x: 99,
    y: 51,
    w: 41,
    h: 21,
    dx: 0,
    dy: 0,
  }))
  const film = { id: 'M1', startMs: 0, durationMs: 200 * types.length, srcUrl: colouredFilm('red') }
  // The pattern must be as large as the frame here, because a dissolve cuts its piece out at the
  // title's own position, which a picture of 64×36 would not reach.
  const plan = planOf(sampleComposition([film, ...texts]), {
    textOverlays,
    excludeAudio: true,
    patterns: new Proxy<Record<string, string>>({}, { get: () => plainPicture('white', 320, 180) }),
  })
  const frames = await renderedFrames(plan)
  expect(frames).toHaveLength(6 * types.length)
  // Each title is there once its effect has ended.
  const settled = types.map((_, i) => Math.min(...(frames[6 * i + 5]?.rgbAt(0.37, 0.34) ?? [])))
  // The place lies inside the white title, and the lowest channel is taken because the red film
  // alone would give almost 0. An absent frame would count as Infinity, so the length has to be
  // checked first.
  expect(settled.every(level => level > 240)).toBe(true)
})
