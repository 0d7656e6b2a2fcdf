/*
 * Checks how edits to single clips behave in the store: speed, fades, effects, keyframes, shapes,
 * timed effects and what is exported. Each test builds a small composition, calls the store as the
 * editor would, and reads the clips back. Many then look at `canUndo` or call `undo`, because an
 * edit that changes nothing must leave no step and a drag must leave one. Expected numbers are
 * mostly limits: a neighbouring clip, the clip's own end or the least distance between two
 * keyframes.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { meanSpeed, sourceSpanMs } from '../timing/speed'
import type { Keyframe } from '../types'
import { clipOf, compWith, layout, linkedPair } from '../testing/sampleComp'

// Keeps `console.warn` out of the test output; no test here looks at the warnings.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})

describe('speed', () => {
  test('shows the same footage in other time, with its sound, and never runs into the next clip', () => {
    const comp = compWith([...linkedPair('1', 0, 4000), { id: 'M2', startMs: 6000, durationMs: 1000 }])
    comp.setClipSpeed('M1', 2)
    expect([clipOf(comp, 'M1').durationMs, clipOf(comp, 'A1').durationMs]).toEqual([2000, 2000])
    // Half speed would need 8000, but M2 starts at 6000. The clip stops there and the speed
    // becomes 4000 / 6000, about 0.67, so the whole footage is still shown.
    comp.setClipSpeed('M1', 0.5)
    expect(clipOf(comp, 'A1')).toMatchObject({ durationMs: 6000, speed: 4000 / 6000 })
  })

  test('on the magnetic layer all that follows makes way, and comes back with the speed', () => {
    const comp = compWith(
      [
        ...linkedPair('1', 0, 4000),
        ...linkedPair('2', 4000, 1000),
        { id: 'A9', startMs: 5000, durationMs: 1000 },
      ],
      { snapMode: true },
    )
    const before = comp.snapshotForSave()
    const slide = (...speeds: number[]) =>
      comp.asOneStep(() => speeds.forEach(speed => comp.setClipSpeed('M1', speed)))
    // A drag that ends at the speed it began with leaves nothing to undo, although M1 was 16000
    // long in between.
    slide(0.25, 4, 1)
    expect(comp.canUndo).toBe(false)
    slide(0.25, 0.5)
    expect(layout(comp, 'M')).toEqual(['M1 0–8000', 'M2 8000–9000'])
    expect(layout(comp, 'A')).toEqual(['A1 0–8000', 'A9 8000–9000'])
    // A9 now holds 8000–9000 on its layer, so A2 isn't listed there. It must still start with M2,
    // which is why its start is checked by itself.
    expect(clipOf(comp, 'A2').startMs).toBe(8000)
    comp.undo()
    expect(comp.snapshotForSave()).toEqual(before)
  })

  test('a ramp is sped up until it fits, and taking it away keeps the footage', () => {
    const comp = compWith([...linkedPair('1', 0, 4000), { id: 'M2', startMs: 4000, durationMs: 1000 }])
    const slow = {
      smooth: false,
      points: [
        { atPct: 0, speed: 0.5 },
        { atPct: 1, speed: 1 },
      ],
    }
    comp.setSpeedCurve('M1', slow)
    const { speedCurve, durationMs } = clipOf(comp, 'M1')
    // Starting at half speed the ramp would outlast 4000 and run into M2. Its speeds are raised
    // until their mean is 1, which gives exactly the room there is.
    expect(durationMs).toBe(4000)
    expect(speedCurve && meanSpeed(speedCurve)).toBeCloseTo(1)
    comp.setSpeedCurve('M1', { ...slow, points: [{ atPct: 0, speed: 2 }] })
    expect(clipOf(comp, 'A1').durationMs).toBe(2000)
    comp.setSpeedCurve('M1', null)
    // The footage is measured, not the length: 4000 of source must remain after the clip was 2000
    // long at double speed.
    expect(sourceSpanMs(clipOf(comp, 'A1'))).toBe(4000)
    expect(layout(comp, 'M')).toEqual(['M1 0–4000', 'M2 4000–5000'])
  })

  test('reversing what is reversed is no step', () => {
    const comp = compWith(linkedPair('1', 0, 4000))
    for (const _ of [1, 2]) comp.setClipReversed('M1', true)
    expect(clipOf(comp, 'A1').reversed).toBe(true)
    // One undo has to empty the history, which shows that the second call recorded nothing. The
    // field is then gone rather than false.
    comp.undo()
    expect(comp.canUndo).toBe(false)
    expect(clipOf(comp, 'A1')).not.toHaveProperty('reversed')
  })
})

test('fades share the length of the clip', () => {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 1000, fadeOutMs: 300 }])
  const fades = [15, 900, 200].map(ms => {
    comp.setClipFade('M1', 'in', ms)
    return clipOf(comp, 'M1').fadeInMs
  })
  // With a fade-out of 300 in a clip of 1000, 700 is left for the fade-in, so 900 is cut to that.
  // A fade of 15 is too short and counts as none.
  expect(fades).toEqual([0, 700, 200])
  expect(clipOf(comp, 'M1').fadeInCurve).toBe('linear')
})

test('look effects: four at most, one of each type, none on text', () => {
  const comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 1000 },
    { id: 'T1', startMs: 0, durationMs: 1000 },
  ])
  const add = (type: string, id = 'M1') => comp.addEffect(id, { type, amount: 0.5 })
  // Vignette would be the fifth and is refused. The second grain is accepted because it replaces
  // the first, and it moves to the end of the list.
  expect(['grain', 'blur', 'glow', 'sharpen', 'vignette', 'grain'].map(type => add(type))).toEqual([
    ...[true, true, true, true, false, true],
  ])
  expect(clipOf(comp, 'M1').effects?.map(({ type }) => type)).toEqual(['blur', 'glow', 'sharpen', 'grain'])
  expect([add('grain', 'T1'), comp.applyMotionPreset('T1', 'pulse')]).toEqual([false, false])
  expect(comp.applyMotionPreset('M1', 'pulse')).toBe(true)
})

test('a drift over a photo leaves no bars beside it and lasts as long as the clip', () => {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 4000, mimeType: 'image/jpeg' }])
  const drift = () => clipOf(comp, 'M1').keyframes?.map(({ atMs, scale }) => [atMs, scale])
  comp.applyMotionPreset('M1', 'ken-burns', 4 / 3)
  // A 4:3 photo in a 16:9 frame has to grow by 4/3 before it covers the width. The zooms 1.03 and
  // 1.14 come on top of that, giving about 1.37 and 1.52.
  const [from = 0, to = 0] = [1.03, 1.14].map(zoom => (zoom * 16) / 9 / (4 / 3))
  expect(drift()).toEqual([
    [0, expect.closeTo(from)],
    [4000, expect.closeTo(to)],
  ])
  // Trims are given as distances: the end goes from 4000 to 6000 and the last keyframe with it,
  // then 1000 off the start leaves 5000.
  comp.trimClip('M1', 'end', 2000)
  expect(drift()?.[1]?.[0]).toBe(6000)
  comp.trimClip('M1', 'start', 1000)
  expect(drift()?.map(([atMs]) => atMs)).toEqual([0, 5000])

  // Once a keyframe was moved by hand the drift no longer follows the clip's end, so the next trim
  // leaves 3000 alone.
  comp.moveKeyframe('M1', 5000, 3000) // somebody's own timing from here on
  comp.trimClip('M1', 'end', 1000)
  expect(drift()?.map(([atMs]) => atMs)).toEqual([0, 3000])
})

test('what moves or lasts in a clip is stretched with its speed, and stays so when it is opened again', () => {
  const fx = { id: 'out', type: 'fade', startMs: 3000, durationMs: 1000, easing: 'linear' } as const
  const comp = compWith([
    {
      id: 'M1',
      startMs: 0,
      durationMs: 4000,
      keyframes: [1000, 4000].map(atMs => ({ atMs, easing: 'linear', volume: 1 })),
      fx: [{ ...fx, params: { direction: 'out' } }],
    },
  ])
  const times = () => {
    const { keyframes = [], fx: spans = [] } = clipOf(comp, 'M1')
    return [...keyframes.map(({ atMs }) => atMs), ...spans.flatMap(span => [span.startMs, span.durationMs])]
  }
  comp.setClipSpeed('M1', 2)
  // Double speed halves all times, the effect's start and length included: 3000 and 1000 become
  // 1500 and 500.
  expect(times()).toEqual([500, 2000, 1500, 500])
  // Loading what was saved must not apply the speed to these times a second time.
  comp.loadComposition(comp.snapshotForSave().composition)
  expect(times()).toEqual([500, 2000, 1500, 500])
  const points = [0, 1].map(atPct => ({ atPct, speed: 0.5 }))
  comp.setSpeedCurve('M1', { points, smooth: false })
  // From speed 2 to a mean of 0.5 everything lasts four times as long, so 500 becomes 2000 and
  // 2000 becomes 8000.
  expect(times()).toEqual([2000, 8000, 6000, 2000])
})

describe('keyframes', () => {
  const at = (atMs: number, fields: Partial<Keyframe> = {}): Keyframe => ({
    atMs,
    easing: 'linear',
    ...fields,
  })
  // The clip starts at 1000, so calls that take timeline time are 1000 ahead of `atMs`, which
  // counts from the clip's start.
  const moving = (keyframes: Keyframe[], id = 'V1') =>
    compWith([{ id, startMs: 1000, durationMs: 2000, keyframes }])
  const times = (comp: ReturnType<typeof moving>) => clipOf(comp, 'V1').keyframes?.map(({ atMs }) => atMs)

  test('a new one holds every value of its time and eases like the one before it', () => {
    const comp = moving([at(0, { xPct: 0, easing: 'hold', volume: 0 }), at(1000, { xPct: 100, volume: 1 })])
    // The keyframe before holds its values until the next one, so halfway there xPct is still 0
    // and not 50.
    expect(comp.addKeyframe('V1', 1500)).toMatchObject({ atMs: 500, xPct: 0, volume: 0, easing: 'hold' })
    expect(comp.kfEdit).toEqual({ clipId: 'V1', atMs: 500 })
    // This is 1030 in the clip, near enough to the keyframe at 1000 to replace it instead of
    // standing beside it. The last call, at 3001, is past the clip's end at 3000 and adds nothing.
    comp.addKeyframe('V1', 2030)
    expect(times(comp)).toEqual([0, 500, 1030])
    expect(comp.addKeyframe('V1', 3001)).toBeNull()
  })

  // Neighbours stay at least 40 apart and can't be passed: 30 is too near to 0 and becomes 40, and
  // 5000 stops at 960, before the one at 1000. The call names 510 and still finds the keyframe at
  // 500.
  test.each([
    { to: 30, at: 40 },
    { to: 900, at: 900 },
    { to: 5000, at: 960 },
  ])('one moved to $to comes to $at', ({ to, at: end }) => {
    const comp = moving([at(0), at(500), at(1000)])
    expect(comp.moveKeyframe('V1', 510, to)).toBe(end)
    expect(times(comp)).toEqual([0, end, 1000])
  })

  test('one without room stays, and removing takes all that are near', () => {
    const comp = moving([at(0), at(45), at(70)])
    // Between 0 and 70 the place would have to be at least 40 and at most 30, so there is none,
    // and no step is recorded.
    expect(comp.moveKeyframe('V1', 45, 10)).toBe(45)
    expect(comp.canUndo).toBe(false)
    // All three lie within 35 of the given time. When the last keyframe goes, the list goes too,
    // instead of staying empty.
    comp.removeKeyframe('V1', 35)
    expect(times(comp)).toBeUndefined()
  })

  test('a recording goes along with its keyframe and ends with it', () => {
    // Each way to end a recording runs on a composition of its own, since any of them clears
    // `kfEdit` for good.
    const endings: ((comp: ReturnType<typeof moving>) => void)[] = [
      comp => comp.clearKeyframes('V1'),
      comp => comp.removeKeyframe('V1', 700),
      comp => comp.removeClip('V1'),
      comp => comp.selectClip(null),
      comp => {
        while (comp.canUndo) comp.undo()
      },
    ]
    for (const end of endings) {
      const comp = moving([at(0)])
      comp.addKeyframe('V1', 1500)
      comp.recordKeyframe('V1', 500)
      comp.moveKeyframe('V1', 500, 700)
      expect(comp.kfEdit).toEqual({ clipId: 'V1', atMs: 700, recording: true })
      end(comp)
      expect(comp.kfEdit).toBeNull()
    }
  })

  test('a channel keyed for the first time starts from the value the clip had', () => {
    const comp = compWith([{ id: 'T1', startMs: 0, durationMs: 2000, keyframes: [at(0), at(1000)] }])
    // The colour is new to both keyframes, so the first gets the clip's own white to change from.
    // Opacity 0 is raised to 0.05, and NaN is left out, so xPct doesn't become animated.
    comp.updateKeyframeAt('T1', 1000, { color: '#FF0000', opacity: 0, xPct: NaN })
    expect(clipOf(comp, 'T1')).toMatchObject({
      keyframes: [{ color: '#FFFFFF' }, { color: '#FF0000', opacity: 0.05 }],
      animatedKeys: ['opacity'],
    })
  })

  test('the main picture always fills the canvas', () => {
    const comp = moving([at(0)], 'M1')
    comp.updateKeyframeAt('M1', 1000, { xPct: 0, scale: 2, rotateDeg: 45 })
    // At scale 2 the picture is 200% wide, so with its centre at 0 it reaches from -100% to 100%
    // and still covers the canvas. Turning would uncover the corners and is refused.
    expect(clipOf(comp, 'M1').keyframes?.[0]).toMatchObject({ xPct: 0, yPct: 50, scale: 2, rotateDeg: 0 })
    comp.updateKeyframeAt('M1', 1000, { scale: 0.1 })
    // The scale can't go below 1, and at 1 only the centre covers the canvas, so xPct returns to
    // 50 as well.
    expect(clipOf(comp, 'M1').keyframes?.[0]).toMatchObject({ xPct: 50, scale: 1 })
  })

  test('of place and size go alone when those are reset, and all of them when nothing else moves', () => {
    const place = { xPct: 20, yPct: 30, scale: 0.5, rotateDeg: 20 }
    const keyed = (opacity: number, volume?: number): Keyframe[] =>
      [0, 1000].map(atMs => ({ atMs, easing: 'linear', ...place, opacity, ...(volume && { volume }) }))
    const comp = compWith([
      { id: 'V1', startMs: 0, durationMs: 1000, keyframes: keyed(0.5, 0.1) },
      { id: 'V2', startMs: 1000, durationMs: 1000, keyframes: keyed(0.5) },
    ])
    for (const id of ['V1', 'V2']) comp.resetClipPlace(id)
    const [first, second] = ['V1', 'V2'].map(id => clipOf(comp, id))
    // V1 also has a volume in its keyframes, so they stay and lose just place and size. V2 has
    // nothing left that changes: its keyframes go and the opacity of 0.5 moves to the clip itself.
    expect(first?.keyframes).toMatchObject([{ opacity: 0.5, volume: 0.1 }, { atMs: 1000 }])
    expect(first?.keyframes?.[0]).not.toHaveProperty('scale')
    expect(second).toMatchObject({
      opacity: 0.5,
      transform: { xPct: 50, yPct: 50, scale: 0.4, rotateDeg: 0 },
    })
    expect(second?.keyframes).toBeUndefined()
    // The two resets were two steps, so one undo brings back V2 and leaves V1 reset.
    comp.undo()
    expect(clipOf(comp, 'V2').keyframes).toHaveLength(2)
    expect(clipOf(comp, 'V1').keyframes?.[0]).not.toHaveProperty('scale')
  })

  test('easings of single channels replace the older list of held ones', () => {
    const comp = moving([at(0, { hold: ['opacity'], easing: 'ease-in' })])
    comp.setPropertyEasing('V1', 0, 'position', 'custom')
    const [keyframe] = clipOf(comp, 'V1').keyframes ?? []
    // The held opacity has to be carried over into `eases`, or setting the easing of position
    // would let it move again.
    expect(keyframe).toMatchObject({
      eases: { opacity: { easing: 'hold' }, position: { curve: { x1: 0.5, x2: 0.5 } } },
    })
    expect(keyframe).not.toHaveProperty('hold')
    expect([comp.applyKeyframeEasingToAll('V1', 0), comp.applyKeyframeEasingToAll('V1', 0)]).toEqual([
      true,
      false,
    ])
  })
})

describe('editing a moving clip', () => {
  const keyframes: Keyframe[] = [
    { atMs: 0, easing: 'linear', xPct: 10, yPct: 50, scale: 1 },
    { atMs: 1000, easing: 'linear', xPct: 495, yPct: 50, scale: 1 },
  ]
  const comp = () => compWith([{ id: 'V1', startMs: 0, durationMs: 2000, keyframes }])
  const places = (store: ReturnType<typeof comp>) => clipOf(store, 'V1').keyframes?.map(({ xPct }) => xPct)

  test('moves the whole animation, in one step', () => {
    const store = comp()
    store.setAnimatedProp('V1', 0, { xPct: 15 })
    store.setAnimatedProp('V1', 0, { xPct: 20 })
    // The whole path shifts by 10, but 495 stops at the limit of 500. Both calls belong to one
    // step, so a single undo returns to 10 and 495.
    expect(places(store)).toEqual([20, 500])
    store.undo()
    expect(places(store)).toEqual([10, 495])
  })

  test('or only the keyframe at the time, while keyframes are being edited', () => {
    const store = comp()
    store.enterKeyframeEdit('V1', 0)
    store.asOneStep(() => store.setAnimatedProp('V1', 500, { xPct: 30 }))
    // With keyframe editing on, the value goes into a new keyframe at 500 and the other two stay
    // where they are.
    expect(places(store)).toEqual([10, 30, 495])
    store.undo()
    expect(places(store)).toEqual([10, 495])
  })

  test('the panel lists what moves', () => {
    const store = comp()
    const rows = store.keyframeParts(clipOf(store, 'V1'), 'layer')
    // The clip's place is shown per keyframe, and `last` marks the final row.
    expect(rows.map(({ last, parts }) => [last, parts.map(({ key, display }) => [key, display])])).toEqual([
      [false, [['position', '10% · 50%']]],
      [true, [['position', '495% · 50%']]],
    ])
  })
})

test('a shape stays where it is when its anchor changes', () => {
  const comp = compWith([])
  const id = comp.addShapeClip('rect', 0)?.id ?? ''
  comp.updateShape(id, { widthPct: 20 })
  comp.addKeyframe(id, 0)
  comp.setShapeAnchor(id, 'left')
  expect(clipOf(comp, id)).toMatchObject({
    transform: { xPct: 40 },
    keyframes: [{ xPct: 40 }],
    shape: { anchor: 'left' },
  })
  comp.setShapeAnchor(id, 'right')
  expect(clipOf(comp, id).transform?.xPct).toBe(60)
})

describe('timed effects', () => {
  const comp = () =>
    compWith([
      { id: 'M1', startMs: 0, durationMs: 3000 },
      { id: 'A1', startMs: 0, durationMs: 3000 },
    ])

  test('go only where they belong, and are selected', () => {
    const store = comp()
    expect([
      store.addFx('M1', 'typewriter'),
      store.addFx('A1', 'fade'),
      store.addFx('M1', 'tr-fade'),
    ]).toEqual([null, null, null])
    // Refused effects must not leave a step behind.
    expect(store.canUndo).toBe(false)
    const span = store.addFx('M1', 'fade')
    expect([store.selectedClipId, store.selectedFx?.span.id]).toEqual(['M1', span?.id])
    store.removeFx('M1', span?.id ?? '')
    // Removing the selected effect clears its selection, and an emptied list is taken off the
    // clip.
    expect([store.selectedFxId, clipOf(store, 'M1').fx]).toEqual([null, undefined])
  })

  test('stay inside their clip', () => {
    const store = comp()
    const id = store.addFx('M1', 'fade', { durationMs: 1000 })?.id ?? ''
    // An effect of 1000 in a clip of 3000 can start at 2000 at the latest.
    expect(store.moveFx('M1', id, 9000)).toBe(2000)
    // The start stops 40 before the end at 3000. Pulling the end to 0 then stops 40 after that
    // start, which is 3000 again.
    expect(store.resizeFx('M1', id, 'start', 9000)).toBe(2960)
    expect(store.resizeFx('M1', id, 'end', 0)).toBe(3000)
    store.updateFx('M1', id, { startMs: NaN, durationMs: 99_999 })
    // The length is cut to that of the clip, which leaves 0 as the only possible start, and NaN
    // isn't stored.
    expect(clipOf(store, 'M1').fx?.[0]).toMatchObject({ startMs: 0, durationMs: 3000 })
  })

  test('an easing follows direction and type until the user chooses one', () => {
    const store = comp()
    const id = store.addFx('M1', 'fade', { durationMs: 900 })?.id ?? ''
    const easing = () => clipOf(store, 'M1').fx?.[0]?.easing
    expect(easing()).toBe('ease-out')
    store.updateFx('M1', id, { params: { direction: 'out', from: 'nowhere' } })
    // Nobody has chosen an easing yet, so turning the effect into an exit changes it from ease-out
    // to ease-in. After linear was chosen, a new type leaves it alone.
    expect(easing()).toBe('ease-in')
    store.updateFx('M1', id, { easing: 'linear' })
    store.setFxType('M1', id, 'slide')
    expect(clipOf(store, 'M1').fx?.[0]).toMatchObject({
      easing: 'linear',
      durationMs: 900,
      params: { direction: 'out' },
    })
    store.setFxType('M1', id, 'snow')
    // Slide took over the length of 900 from fade; snow doesn't.
    expect(clipOf(store, 'M1').fx?.[0]?.durationMs).not.toBe(900)
  })

  test('an older exit preset replaces the exit and leaves the entrance', () => {
    const store = comp()
    store.setClipFx('M1', 'in', { type: 'zoom', durationMs: 500 })
    store.setClipFx('M1', 'out', { type: 'zoom', durationMs: 500 })
    store.setClipFx('M1', 'out', { type: 'fade', durationMs: 700 })
    expect(clipOf(store, 'M1').fx).toMatchObject([
      { type: 'zoom', startMs: 0 },
      { type: 'fade', startMs: 2300, params: { direction: 'out' } },
    ])
  })
})

test('a renderer gets what is seen and heard', () => {
  const comp = compWith([
    {
      id: 'M1',
      startMs: 0.4,
      durationMs: 999.6,
      fadeInMs: 700,
      fadeOutMs: 600,
      linkGroupId: 'l',
      keyframes: [
        { atMs: 0, easing: 'custom', curve: { x1: 0, y1: 0, x2: 1, y2: 1 }, hold: ['opacity'] },
        { atMs: 1020, easing: 'linear' },
      ],
    },
    { id: 'T1', startMs: 0, durationMs: 1000 },
    { id: 'A1', startMs: 0, durationMs: 1000, muted: true },
  ])
  comp.addAiBlock('V', 'video')
  comp.addAnimateBlock('V')
  comp.toggleTrackDisabled('T')
  const payload = comp.exportPayload()
  expect(payload.tracks.map(({ id }) => id)).toEqual(['V', 'M', 'A', 'B'])
  // T1 is missing because its layer is disabled, and the two blocks added to V aren't sent either.
  // A1 is muted and stays in the list.
  expect(payload.clips.map(({ id }) => id)).toEqual(['M1', 'A1'])
  // Times come out whole. The fades of 700 and 600 don't fit into 1000, so the fade-out gives way
  // and gets the remaining 300.
  expect(payload.clips[0]).toMatchObject({
    startMs: 0,
    durationMs: 1000,
    fadeInMs: 700,
    fadeOutMs: 300,
    speed: 1,
  })
  // One keyframe is expected, as the array must match in length: the one at 1020 lies past the
  // clip's end. The older `hold` list arrives as `eases`.
  expect(payload.clips[0]?.keyframes).toMatchObject([{ eases: { opacity: { easing: 'hold' } } }])
  expect(payload.clips[0]).not.toHaveProperty('colorGrade')
  expect(payload.clips[0]).not.toHaveProperty('linkGroupId')
  expect(comp.tidyAnalysisPayload()).not.toBeNull()
  // A1 was muted from the start, so with M1 muted too nothing audible is left to analyse.
  comp.updateClip('M1', { muted: true })
  expect(comp.tidyAnalysisPayload()).toBeNull()
})
