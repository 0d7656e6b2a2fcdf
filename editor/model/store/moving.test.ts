/*
 * Checks drag planning and committing against small compositions. A test either inspects the plan
 * that planDragMove answers, which leaves the store as it was, or commits it and reads the result
 * back as strings such as "M1 2000–3000". The convenience moves, such as moveClip and
 * moveClipToTrack, run through the same plan and commit. Tests that commit build a store of their
 * own, since a commit changes clips, layers and the undo history.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { clipOf, compWith, layout, linkedPair } from '../testing/sampleComp'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})

const second = (id: string, startMs: number) => ({ id, startMs, durationMs: 1000 })

describe('on the magnetic track', () => {
  const story = () =>
    compWith([...linkedPair('1', 0, 1000), ...linkedPair('2', 1000, 2000), ...linkedPair('3', 3000, 1000)], {
      snapMode: true,
    })

  test('a clip changes places once its middle has passed the other', () => {
    const comp = story()
    const plan = (deltaMs: number) => comp.planDragMove(['M1', 'A1'], 'M1', deltaMs, { magnetTrackId: 'M' })
    // M1 has its middle at 500 and M2 at 2000. Moved by 1500 the two middles coincide, which is
    // not yet past; by 1501 the order turns. M1 then lands at 2000, where M2 ends once it has
    // moved up to 0.
    expect(plan(1500).pushed).toEqual([])
    expect(plan(1501)).toMatchObject({ snapMs: 2000, snapClipIds: ['M2', 'M3'] })
    // Planning leaves no undo step, so a plan can be made for every pointer move of a drag.
    expect(comp.canUndo).toBe(false)
    comp.commitDragPlan(plan(1501))
    expect(layout(comp, 'M')).toEqual(['M2 0–2000', 'M1 2000–3000', 'M3 3000–4000'])
    expect(layout(comp, 'A')).toEqual(['A2 0–2000', 'A1 2000–3000', 'A3 3000–4000'])
    // One undo takes back the whole commit, the sound on the other layer included.
    comp.undo()
    expect(layout(comp, 'A')[0]).toBe('A1 0–1000')
  })

  test('of several dragged clips each takes its own sound along', () => {
    const comp = story()
    const ids = ['M1', 'A1', 'M3', 'A3']
    // The anchor M3 ends where it began, M1 goes 2000 later and M2 1000 earlier. A sound has to
    // follow the shift of its own picture, not the drag distance or the anchor's shift.
    comp.commitDragPlan(comp.planDragMove(ids, 'M3', 500, { magnetTrackId: 'M' }))
    expect(layout(comp, 'M')).toEqual(['M2 0–2000', 'M1 2000–3000', 'M3 3000–4000'])
    expect(layout(comp, 'A')).toEqual(['A2 0–2000', 'A1 2000–3000', 'A3 3000–4000'])
  })

  test('leaving it closes the gap', () => {
    const comp = story()
    comp.commitDragPlan(
      comp.planDragMove(['M1', 'A1'], 'M1', 200, {
        magnetTrackId: 'M',
        targetTrackId: 'V',
        pushNeighbors: true,
      }),
    )
    expect(layout(comp, 'V')).toEqual(['M1 200–1200'])
    expect(layout(comp, 'M')).toEqual(['M2 0–2000', 'M3 2000–3000'])
    expect(clipOf(comp, 'A3').startMs).toBe(2000)
  })
})

describe('snapping', () => {
  // One store serves this whole block because its tests only plan and never commit.
  const comp = compWith([second('V1', 1000), second('V2', 5000), second('A1', 8080)])
  const plan = (deltaMs: number, options = {}) =>
    comp.planDragMove(['V1'], 'V1', deltaMs, { snapEnabled: true, snapTolMs: 100, ...options })

  // Either edge may catch. By 2930 the clip would end at 4930, 70 short of V2, so its end goes to
  // 5000 and it starts at 4000. By 5050 it would start at 6050, so its start goes to V2's end at
  // 6000. By 1700 no target is within 100. A move far before 0 is held at 0.
  test.each([
    { deltaMs: -950, startMs: 0, snapMs: 0 },
    { deltaMs: 2930, startMs: 4000, snapMs: 5000 },
    { deltaMs: 5050, startMs: 6000, snapMs: 6000 },
    { deltaMs: 1700, startMs: 2700, snapMs: null },
    { deltaMs: -9000, startMs: 0, snapMs: 0 },
  ])('moved by $deltaMs it starts at $startMs', ({ deltaMs, startMs, snapMs }) => {
    expect(plan(deltaMs)).toMatchObject({ moves: [{ startMs }], snapMs })
  })

  test('a held target lets go only beyond the release distance', () => {
    const snapLatch = { at: 8080, edge: 'end' } as const
    // The end would be at 8020, 60 from the target: too far to be caught at 50, near enough to
    // stay held at 70. By 6000 it is 80 away and is let go.
    expect(plan(6020, { snapLatch, snapTolMs: 50, snapReleaseMs: 70 }).moves[0]?.startMs).toBe(7080)
    expect(plan(6000, { snapLatch, snapTolMs: 50, snapReleaseMs: 70 }).snapLatch).toBeNull()
  })

  test('a target that the drag moves away from does not catch it', () => {
    // Both plans end at 4950, 50 short of V2. Coming from 4990 the end moves away from 5000 and
    // stays free; coming from 4900 it approaches and is caught.
    expect(plan(2950, { prevDeltaMs: 2990 }).snapMs).toBeNull()
    expect(plan(2950, { prevDeltaMs: 2900 }).snapMs).toBe(5000)
  })
})

describe('a clip in the way', () => {
  const comp = () => compWith([second('V1', 0), second('V2', 3000), second('V3', 4000), second('V4', 6500)])
  const push = { pushNeighbors: true, displaceMinMs: 100 }

  // By 2600 the overlap of 600 pushes V2 and then V3, while V4 is far enough off to stay. By 2050
  // the overlap of 50 is below displaceMinMs, so V1 stops where V2 begins. By 2001 the overlap of
  // 1 ms counts as touching. By 4700 V1 would cover the last 300 of V3 and is laid behind it at
  // 5000, where the gap before V4 has room.
  test.each([
    {
      deltaMs: 2600,
      blocked: false,
      places: ['V1 2600–3600', 'V2 3600–4600', 'V3 4600–5600', 'V4 6500–7500'],
    },
    {
      deltaMs: 5200,
      blocked: false,
      places: ['V2 3000–4000', 'V3 4000–5000', 'V1 5200–6200', 'V4 6500–7500'],
    },
    {
      deltaMs: 2050,
      blocked: true,
      places: ['V1 2000–3000', 'V2 3000–4000', 'V3 4000–5000', 'V4 6500–7500'],
    },
    {
      deltaMs: 2001,
      blocked: false,
      places: ['V1 2001–3001', 'V2 3000–4000', 'V3 4000–5000', 'V4 6500–7500'],
    },
    {
      deltaMs: 4700,
      blocked: false,
      places: ['V2 3000–4000', 'V3 4000–5000', 'V1 5000–6000', 'V4 6500–7500'],
    },
  ])('gives way to a move by $deltaMs, or stops it', ({ deltaMs, blocked, places }) => {
    const store = comp()
    const plan = store.planDragMove(['V1'], 'V1', deltaMs, push)
    expect(plan.blocked).toBe(blocked)
    store.commitDragPlan(plan)
    expect(layout(store, 'V')).toEqual(places)
  })

  test('otherwise moves to a new layer above, at its own time', () => {
    const store = comp()
    store.moveClip('V1', 3400)
    // Tracks are listed from top to bottom, so the new layer takes index 1 and the old V layer,
    // now empty of V1, follows it.
    const above = store.composition.tracks[1]
    expect(above).toMatchObject({ kind: 'video', autoCreated: true })
    expect(layout(store, above?.id ?? '')).toEqual(['V2 3000–4000', 'V3 4000–5000'])
    expect(clipOf(store, 'V1').startMs).toBe(3400)
  })

  test('stops the move when no more layers can be made', () => {
    const store = comp()
    while (store.canAddTrack('video')) store.addTrack('video')
    // The clip would overlap V2 by 400. With no layer left to go to, it is held at 2000, where it
    // ends as V2 starts.
    const plan = store.planDragMove(['V1'], 'V1', 2400)
    expect(plan).toMatchObject({ blocked: true, spawns: [], moves: [{ startMs: 2000 }] })
  })
})

describe('to another layer', () => {
  test('sound stays with its picture', () => {
    const comp = compWith([...linkedPair('1', 0, 1000), second('A9', 2000)])
    // A1 has to start at 2200 with its picture, but A9 lies there on A, so the sound goes to B and
    // keeps its time.
    comp.moveClipToTrack('M1', 'V', 2200)
    expect([layout(comp, 'V'), layout(comp, 'A'), layout(comp, 'B')]).toEqual([
      ...[['M1 2200–3200'], ['A9 2000–3000'], ['A1 2200–3200']],
    ])
    // A picture cannot go to a sound layer: the kinds differ, so the call changes nothing.
    comp.moveClipToTrack('M1', 'A', 0)
    expect(layout(comp, 'V')).toEqual(['M1 2200–3200'])
  })

  test.each([
    { motion: '', from: 1, to: 1 },
    { motion: 'ken-burns', from: 1.03, to: 1.14 },
  ])('a small picture fills the main layer, motion "$motion"', ({ motion, from, to }) => {
    const transform = { xPct: 80, yPct: 20, scale: 0.3, rotateDeg: 10 }
    const comp = compWith([{ ...second('V1', 0), transform }])
    comp.applyMotionPreset('V1', motion)
    comp.moveClipToTrack('V1', 'M', 0)
    // Read at the first and the last moment of the clip, to cover both ends of the motion.
    const scales = [0, 1000].map(atMs => comp.transformAtPlayhead(clipOf(comp, 'V1'), atMs).scale)
    expect(scales[0]).toBeCloseTo(from)
    expect(scales[1]).toBeCloseTo(to)
    expect(clipOf(comp, 'V1').transform).toEqual({ xPct: 50, yPct: 50, scale: 1, rotateDeg: 0 })
    comp.undo()
    expect(clipOf(comp, 'V1').transform).toEqual(transform)
  })

  test('a move replaces keyframes instead of changing them, as whoever rehearses it shares them', () => {
    const comp = compWith([second('V1', 0)])
    comp.applyMotionPreset('V1', 'ken-burns')
    const { keyframes = [] } = clipOf(comp, 'V1')
    for (const trackId of ['M', 'V']) comp.moveClipToTrack('V1', trackId, 0)
    // The array taken before the moves must still hold its old value. Had the move to M written
    // into the shared keyframes, this would read 1.03 as well.
    expect(keyframes[0]?.scale).toBeCloseTo(0.412)
    expect(clipOf(comp, 'V1').keyframes?.[0]?.scale).toBeCloseTo(1.03)
  })

  test('a new layer is made beyond all of its kind, and stays', () => {
    const comp = compWith([second('M1', 0)])
    const below = comp.moveClipToNewLayer('M1', 'below', 500)
    expect(comp.composition.tracks.map(({ id }) => id)).toEqual(['T', 'V', 'M', below?.id, 'A', 'B'])
    expect(below?.autoCreated).toBeUndefined()
    // The layer is empty now, but it was asked for by the user's call and is not marked
    // autoCreated, so it is kept.
    comp.removeClip('M1')
    expect(comp.composition.tracks).toHaveLength(6)
  })
})

test('a transition goes when no clip follows any more', () => {
  const transitionAfter = { type: 'fade', durationMs: 500 }
  const comp = compWith([{ ...second('V1', 0), transitionAfter }, second('V2', 1000)])
  // A move to the same place still runs a full commit, and V2 still follows at the cut, so the
  // transition survives it.
  comp.moveClip('V1', 0)
  expect(clipOf(comp, 'V1').transitionAfter).toEqual(transitionAfter)
  comp.moveClip('V1', 5000)
  expect(clipOf(comp, 'V1').transitionAfter).toBeNull()
})

test('without an anchor there is no plan and no step', () => {
  const comp = compWith([second('V1', 0)])
  // A plan without moves is refused before the history records, so no empty undo step appears. A
  // time that is no number ends the same way.
  expect(comp.commitDragPlan(comp.planDragMove(['V1'], 'other', 500))).toBe(false)
  comp.moveClip('V1', NaN)
  expect(comp.canUndo).toBe(false)
})
