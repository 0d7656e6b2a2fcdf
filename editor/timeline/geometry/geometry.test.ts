/*
 * Checks the timeline's geometry with worked pixel numbers: zoom and scroll, ruler ticks, the
 * stretch kept drawn, and the rows that clips are dropped on. The layer tests share one set of
 * tracks and the rows laid out from it, so a changed height or order there moves the expected
 * places in all of them.
 */
import { expect, test } from 'vitest'
import type { EditorClip, EditorTrack } from '../../model/types'
import { dropPlaceAt } from '../gestures/layerUnderPointer'
import { layerPlaceAt } from '../gestures/useLayerDrags'
import { linkLines } from './linkLines'
import { layOutRows } from './rowLayout'
import { rulerTicks, tickSpacing } from './ruler'
import {
  drawnStretch,
  edgeScrollSpeed,
  fittingZoom,
  laneWidth,
  scrollAfterZoom,
  lowestZoom,
  sliderToZoom,
  zoomToSlider,
} from './scale'

test('the zoom that fits keeps within its limits', () => {
  // Half a second would need 1960 px a second to fill the 980 px left beside the 220 kept free, so
  // the zoom is held at 1200.
  expect(fittingZoom(500, 1200)).toBe(1200)
  expect(fittingZoom(7_200_000, 1240)).toBeCloseTo(1020 / 7200)
  // Two hours fit only below 8 px a second, so the lowest zoom gives way to the fitting one; for
  // ten seconds it stays at 8.
  expect([lowestZoom(7_200_000, 1240), lowestZoom(10_000, 1240)]).toEqual([expect.closeTo(1020 / 7200), 8])
  expect(fittingZoom(10_000, 1220)).toBe(100)
  expect(fittingZoom(0, 1200)).toBeNull()
  expect(laneWidth(0, 60, 300)).toBe(240)
  expect(sliderToZoom(zoomToSlider(60))).toBeCloseTo(60)
  expect(zoomToSlider(60)).toBeCloseTo(40.2, 1)
})

test('zooming keeps a visible playhead in place and brings back one out of view', () => {
  const view = { playheadMs: 10_000, viewportWidth: 1180, fromZoom: 60, toZoom: 120 }
  // Lane x 608 stands 408 px into the lanes; at twice the zoom it is lane x 1208.
  expect(scrollAfterZoom({ ...view, scrollLeft: 200 })).toBe(800)
  // The playhead is far left of this view, so it is brought to 500 px into the lanes: 1208 − 500 =
  // 708.
  expect(scrollAfterZoom({ ...view, scrollLeft: 5000 })).toBe(708)
})

test('the ruler names its major ticks', () => {
  const labelled = (ticks: ReturnType<typeof rulerTicks>) => ticks.map(({ ms, label }) => label ?? ms)
  expect(labelled(rulerTicks(-300, 20_000, tickSpacing(8)))).toEqual([
    '00:00',
    5000,
    '00:10',
    15_000,
    '00:20',
  ])
  // The ticks begin with the one before the stretch, here 59.5 s, though never before zero, as the
  // case above shows.
  expect(labelled(rulerTicks(59_900, 61_000, tickSpacing(60)))).toEqual([59_500, '01:00', 60_500, '01:01'])
})

test('near an edge the view scrolls faster and faster', () => {
  expect(edgeScrollSpeed(500, 0, 1000)).toBe(0)
  expect(edgeScrollSpeed(955, 0, 1000)).toBe(595)
  // Beyond the edge the speed is capped, however far out the pointer is; its sign gives the
  // direction.
  expect(edgeScrollSpeed(1400, 0, 1000)).toBe(2200)
  expect(edgeScrollSpeed(-5, 0, 1000)).toBe(-2200)
})

test('what is drawn stays the same while it serves', () => {
  const drawn = drawnStretch({ from: 1000, to: 2000 }, 1, undefined)
  expect(drawn).toEqual({ from: 40, to: 2960 })
  // The very same object must come back, hence toBe. 160 px are still spare on the right here,
  // while the next view has only 60 left and gets a new stretch with 960 px on each side.
  expect(drawnStretch({ from: 1800, to: 2800 }, 1, drawn)).toBe(drawn)
  expect(drawnStretch({ from: 1900, to: 2900 }, 1, drawn)).toEqual({ from: 940, to: 3860 })
})

const tracks: EditorTrack[] = [
  { id: 'title', kind: 'text', label: '', height: 60 },
  { id: 'over', kind: 'video', label: '', height: 60 },
  { id: 'main', kind: 'video', label: '', height: 100, isMain: true },
  { id: 'sound', kind: 'audio', label: '', height: 60 },
]
/**
 * One pixel separates the rows: 34 + 60 + 1 = 95.
 */
const rows = layOutRows(tracks) // tops: 34, 95, 156, 257

test.each([
  { y: 300, expected: { place: 'below', index: 3 } },
  { y: 91, expected: { place: 'above', index: 1 } },
  { y: 93, expected: null }, // within three pixels of the top layer
  { y: 91, canAdd: false, expected: null },
])('a clip held at $y px asks for a new layer: $expected', ({ y, canAdd = true, expected }) => {
  const { newLayer } = dropPlaceAt(y, 'main', tracks, rows, canAdd)
  expect(newLayer && { place: newLayer.place, index: newLayer.index }).toEqual(expected)
})

test('a clip is dropped on another layer of its kind only', () => {
  const trackAt = (y: number) => dropPlaceAt(y, 'main', tracks, rows, true).trackId
  // The second height lies on the clip's own layer and the third on a sound layer, so neither
  // names a target.
  expect([trackAt(120), trackAt(200), trackAt(280)]).toEqual(['over', null, null])
  expect(layerPlaceAt(110, 'main', tracks, rows)).toEqual({ trackId: 'over', place: 'before' })
  expect(layerPlaceAt(300, 'main', tracks, rows)).toBeNull() // the sound is of another kind
})

test('a link joins the two rows at the earlier clip', () => {
  const clip = (trackId: string, startMs: number, linkGroupId?: string) =>
    ({ trackId, startMs, linkGroupId }) as EditorClip
  const clips = [clip('main', 500, 'a'), clip('sound', 300, 'a'), clip('main', 0, 'b'), clip('sound', 0)]
  // Group b has a single clip here and the last clip has no group, so neither gets a line. The
  // line starts where the main row ends, 156 + 100 = 256, and reaches across the gap into the
  // sound row.
  expect(linkLines(clips, tracks, layOutRows(tracks))).toEqual([
    { groupId: 'a', ms: 300, top: 256, height: 2 },
  ])
})
