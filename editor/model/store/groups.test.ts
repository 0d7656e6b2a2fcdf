/*
 * Tests what happens to several clips at once and to clips that change place: copying, pasting and
 * duplicating, combining and uncombining, and filling a template slot. Each test builds a small
 * composition with `compWith`, calls the store as the editor would, and reads back layouts or
 * single clips. The refusals are compared word for word, so a changed message has to be changed
 * here too.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { pictureAspects } from '../pictureAspects'
import { clipOf, compWith, layout, linkedPair } from '../testing/sampleComp'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})
/**
 * The first letter of an id is also the track where the clip lands, as the layouts below show.
 */
const second = (id: string, startMs: number) => ({ id, startMs, durationMs: 1000 })

describe('copies', () => {
  test('of one clip of a linked pair are a new linked pair, in any editor', () => {
    const comp = compWith(linkedPair('1', 500, 1000))
    comp.setSelection(['M1'])
    // Only M1 is selected, yet two clips are copied, because its linked sound A1 comes along.
    expect(comp.copySelection()).toBe(2)
    const other = compWith([second('M9', 2000)])
    const ids = other.pasteClips(2000)
    expect(other.selectedClipIds).toEqual(ids)
    expect(other.linkedSetOf(ids[0] ?? '')).toEqual(ids)
    expect([layout(other, 'V'), layout(other, 'A')]).toEqual([['M1 2000–3000'], ['A1 2000–3000']])
  })

  test('duplicating puts them after the selection and leaves the clipboard alone', () => {
    const comp = compWith([second('V1', 0), second('V2', 1000), second('T1', 0)])
    comp.setSelection(['T1'])
    comp.copySelection()
    comp.setSelection(['V1', 'V2'])
    comp.duplicateSelection()
    // The selection ends at 2000, so the copies start there and keep their distance. A copy reads
    // like its source in the layout, although it has an id of its own.
    expect(layout(comp, 'V')).toEqual(['V1 0–1000', 'V2 1000–2000', 'V1 2000–3000', 'V2 3000–4000'])
    // The clipboard still holds T1 from before the duplication.
    comp.pasteClips(5000)
    expect(layout(comp, 'T')).toEqual(['T1 0–1000', 'T1 5000–6000'])
    comp.clearSelection()
    expect(comp.duplicateSelection()).toEqual([])
  })

  test('fit into a gap that is a hair too small', () => {
    // V1 ends at 1000.4 and V3 starts at 2000, which leaves 999.6 ms for a copy of 1000 ms.
    const comp = compWith([{ ...second('V1', 0), durationMs: 1000.4 }, second('V3', 2000), second('M1', 0)])
    comp.setSelection(['V3'])
    comp.copySelection()
    comp.pasteClips(1000)
    expect(layout(comp, 'V')).toEqual(['V1 0–1000', 'V3 1000–2000', 'V3 2000–3000'])
  })
})

test('a copy of a main picture keeps its size on another layer', () => {
  pictureAspects.set('https://media/M2', 9 / 16)
  const comp = compWith([
    { id: 'M1', startMs: 0, durationMs: 1000, transform: { xPct: 40, yPct: 50, scale: 1.5 } },
    { id: 'M2', startMs: 1000, durationMs: 1000 },
    { id: 'V1', startMs: 5000, durationMs: 1000 },
  ])
  const copyOfClip = (id: string) => {
    comp.selectClip(id)
    comp.copySelection()
    return comp.clipById(comp.pasteClips(0)[0] ?? '')
  }
  expect(copyOfClip('M1')).toMatchObject({ trackId: 'V', transform: { xPct: 40, scale: 1.5 } })
  // With the frame's width as 1, a 16:9 frame is 9/16 high, and a 9:16 picture of that height is
  // 9/16 × 9/16 ≈ 0.316 wide.
  expect(copyOfClip('M2')?.transform?.scale).toBeCloseTo((9 / 16) ** 2) // as high as the frame
  expect(copyOfClip('V1')?.transform).toBeUndefined()
})

describe('combining', () => {
  // V1 ends at 1000 and V2 starts at 1004, a gap of 4 ms that still counts as touching. V2 ends at
  // 2004 and V3 starts at 2009, and those 5 ms are already too many.
  const comp = () =>
    compWith([second('V1', 0), second('V2', 1004), second('V3', 2009), second('M1', 0), second('V4', 9000)])

  test.each([
    [['V1'], 'Select at least two clips to combine.', 'Select two or more clips.'],
    [['V1', 'M1'], 'Combine clips on the same layer.', 'They must be on the same layer.'],
    [
      ['V1', 'V3'],
      'Another clip sits between these — combine only the touching run.',
      'Another clip sits between them.',
    ],
    [
      ['V2', 'V3'],
      'Close the gap between these first — a combined clip has no holes.',
      'Close the gap between them first.',
    ],
  ])('%j is refused', (ids, error, reason) => {
    const store = comp()
    expect([store.combineClips(ids), store.combinableReason(ids)]).toEqual([{ error }, reason])
    // A refused call must not leave an undo step behind.
    expect(store.canUndo).toBe(false)
  })

  test('a run with gaps of 4 ms becomes one, which takes values and fades as one', () => {
    const store = comp()
    expect(store.combinableReason(['V1', 'V2'])).toBeNull()
    // The ids are given in reverse; the order in time decides which clip is first.
    store.combineClips(['V2', 'V1'])
    // V3 lies between V1 and V4, but being combined already is the reason that is reported.
    expect(store.combinableReason(['V1', 'V4'])).toBe('Already combined.')
    // The effect reaches both clips. The fades are each set on the wrong end on purpose: fade-in
    // goes to the first clip and fade-out to the last.
    store.addEffect('V2', { type: 'grain', amount: 1 })
    store.setClipFade('V2', 'in', 300)
    store.setClipFade('V1', 'out', 300)
    const [first, last] = store.compoundOf('V1')
    expect(first).toMatchObject({ id: 'V1', fadeInMs: 300, effects: [{ type: 'grain' }] })
    expect(last).toMatchObject({ id: 'V2', fadeOutMs: 300, effects: [{ type: 'grain' }] })
    expect([store.uncombine('V2'), store.uncombine('V2'), store.isCompound('V1')]).toEqual([
      true,
      false,
      false,
    ])
  })
})

test('a template slot takes footage that is long enough', () => {
  const slot = { key: 'a', label: 'Intro', kind: 'media' as const }
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 3000, slot, orgFileId: undefined }])
  expect(comp.openSlots.map(({ id }) => id)).toEqual(['M1'])
  const media = { orgFileId: 'f', srcUrl: 'u', mimeType: 'video/mp4' }
  expect(comp.fillSlotClip('M1', { ...media, durationMs: 2000 })).toEqual({
    ok: false,
    reason: '“Intro” needs a clip at least 3.0s long.',
  })
  // Long enough at 9000 ms, so it is the kind of file that is refused.
  expect(comp.fillSlotClip('M1', { ...media, mimeType: 'audio/mpeg', durationMs: 9000 })).toEqual({
    ok: false,
    reason: '“Intro” needs a picture or a film, and this is a sound.',
  })
  // An endless length satisfies any slot, and the clip keeps its own 3000 ms.
  expect(comp.fillSlotClip('M1', { ...media, durationMs: Infinity })).toEqual({ ok: true })
  expect(clipOf(comp, 'M1')).toMatchObject({ orgFileId: 'f', label: 'Intro', durationMs: 3000 })
  expect(comp.openSlots).toEqual([])
  expect(comp.fillSlotClip('M1', media)).toMatchObject({ ok: false })
})
