/*
 * Works the preview stage with the browser's own mouse and keyboard and checks what ends up in the
 * composition store. Each test calls `openWithOverlay`, which fills a fresh stage, waits until the
 * overlay has its size on the page and hands out helpers: `boxOf` and `find` read the page,
 * `placeOf` reads the store. The store answers at once but the page follows later, so page reads
 * are polled before a point is measured for the next drag. Expected numbers come from the stage of
 * 640 × 360, where 64 px are 10 % across and 72 px are 20 % down.
 */
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { CompositionStore } from '../../model/store'
import { openStage, type TestStage } from '../testing/stage'
import { centreOf, dragBy, press } from './testing/mouse'

/**
 * Kept outside the tests so that the stage is closed even when a test fails halfway.
 */
let shown: TestStage | undefined
afterEach(() => shown?.close())

/**
 * An SVG of 16:9, the proportion of the stage, so that a scale of 0.4 gives a box of 256 × 144 px.
 * It is encoded because its markup has to fit into a URL.
 */
const picture = (colour: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="160" height="90"><rect width="160" height="90" fill="${colour}"/></svg>`)}`

function addPicture(comp: CompositionStore, trackId: string | undefined, colour: string) {
  const media = { orgFileId: colour, srcUrl: picture(colour), mimeType: 'image/svg+xml', durationMs: 5000 }
  return comp.addFileClip(trackId ?? '', media, 0).id
}

/** A stage of 640 × 360 with a main picture and an overlay of 40 % at (30, 40). */
async function openWithOverlay(props = {}) {
  // Filled in by the callback, since the ids exist once the clips have been added.
  const ids = { main: '', overlay: '' }
  const stage = await openStage(comp => {
    ids.main = addPicture(comp, comp.mainTrack?.id, 'teal')
    ids.overlay = addPicture(comp, comp.addTrack('video')?.id, 'orange')
    comp.setClipTransform(ids.overlay, { xPct: 30, yPct: 40, scale: 0.4 })
    // Leaves nothing selected, so that a selection seen later comes from the test itself.
    comp.clearSelection()
  }, props)
  shown = stage
  const { comp } = stage
  // Throws instead of returning null, which makes `expect.poll` try again until the element is
  // there.
  const find = (testId: string) => {
    const element = stage.root.querySelector(`[data-testid="${testId}"]`)
    if (!element) throw new Error(`no ${testId}`)
    return element
  }
  // Layers are marked with the id of their track, not of their clip. That is enough here because
  // each picture has a track to itself.
  const boxOf = (clipId: string) => find(`epv-layer-${comp.clipById(clipId)?.trackId}`)
  // 0.4 × 640 = 256. Without this wait a test could measure the overlay before it is laid out and
  // press beside it.
  await expect.poll(() => boxOf(ids.overlay).getBoundingClientRect().width).toBeCloseTo(256)
  const placeOf = (clipId: string) => comp.clipById(clipId)?.transform
  return { ...stage, ids, find, boxOf, placeOf }
}

test('a press selects; a drag moves the layer in one undo step', async () => {
  const { comp, ids, boxOf, placeOf } = await openWithOverlay()
  const depth = comp.historyDepth
  const centre = centreOf(boxOf(ids.overlay))
  // Travel is 1 + 1 = 2 px, below the threshold of 3, so the press selects but no gesture is
  // opened and the history stays as it was.
  await dragBy(centre, 1, 1)
  expect(comp.selectedClipId).toBe(ids.overlay)
  expect(comp.historyDepth).toBe(depth)

  // 64 / 640 is 10 % and 72 / 360 is 20 %, from (30, 40) to (40, 60). There the layer's centre and
  // edges are further than the snapping distance from any guide, so the values stay unsnapped.
  await dragBy(centre, 64, 72)
  expect(comp.historyDepth).toBe(depth + 1)
  expect(placeOf(ids.overlay)?.xPct).toBeCloseTo(40)
  expect(placeOf(ids.overlay)?.yPct).toBeCloseTo(60)
  comp.undo()
  expect(placeOf(ids.overlay)).toMatchObject({ xPct: 30, yPct: 40 })
})

test('a layer snaps to the centre and to edges, with guides; Shift places it freely', async () => {
  const { ids, root, boxOf, placeOf } = await openWithOverlay()
  const guides = () =>
    [...root.querySelectorAll('.epv-guide')].map(guide => guide.getAttribute('data-testid'))
  // `moveBy` counts from the point of the press, not from the previous move, so the offsets below
  // do not add up. Their 50 px down, about 13.9 %, keep the layer clear of guides on the other
  // axis.
  const mouse = await press(centreOf(boxOf(ids.overlay)))
  await mouse.moveBy(125, 50) // 49.5 %
  expect(placeOf(ids.overlay)?.xPct).toBe(50)
  await expect.poll(guides).toEqual(['epv-guide-x-centre'])

  await mouse.moveBy(-62, 50) // 20.3 %, so that the left edge is near the frame's
  expect(placeOf(ids.overlay)?.xPct).toBeCloseTo(20)
  await expect.poll(guides).toEqual(['epv-guide-x-edge'])

  // The same point as the first move, which snapped to 50; with Shift the plain value remains: 30
  // + 125 / 640 × 100 = 49.53.
  await mouse.moveBy(125, 50, { shift: true })
  expect(placeOf(ids.overlay)?.xPct).toBeCloseTo(49.53)
  await expect.poll(guides).toEqual([])
  await mouse.release()
})

test('corners resize and the knob turns', async () => {
  const { comp, ids, find, boxOf, placeOf } = await openWithOverlay()
  comp.selectClip(ids.overlay)
  await expect.poll(() => find('epv-rotate')).toBeTruthy()
  const depth = comp.historyDepth
  const centre = centreOf(boxOf(ids.overlay))
  const corner = centreOf(find('epv-resize-se'))
  // Going half as far again from the centre makes the distance 1.5 times what it was, and 0.4 ×
  // 1.5 = 0.6.
  await dragBy(corner, (corner.x - centre.x) / 2, (corner.y - centre.y) / 2)
  expect(placeOf(ids.overlay)?.scale).toBeCloseTo(0.6)
  expect(comp.historyDepth).toBe(depth + 1)

  comp.undo()
  // The knob is measured on the page, so the box has to be back at its old size first.
  await expect.poll(() => boxOf(ids.overlay).getBoundingClientRect().width).toBeCloseTo(256)
  const knob = centreOf(find('epv-rotate'))
  // Ends to the right of the centre and level with it, which is a quarter turn clockwise from
  // straight up.
  await dragBy(knob, 150, centre.y - knob.y)
  expect(placeOf(ids.overlay)?.rotateDeg).toBe(90)
  // The undo took the resize back, so the turn is again one step above the same depth.
  expect(comp.historyDepth).toBe(depth + 1)
})

test('the main picture has no knob and goes on covering the frame', async () => {
  const { comp, ids, root, placeOf } = await openWithOverlay()
  // At 1.2 the picture overhangs the frame by 10 % on either side, so its centre can go down to 40
  // before a gap would open. The drag below asks for about 31 %.
  comp.setClipTransform(ids.main, { scale: 1.2 })
  // This point is clear of the overlay, which covers 64 to 320 px across and 72 to 216 px down.
  await dragBy({ x: 600, y: 300 }, -200, 0)
  expect(comp.selectedClipId).toBe(ids.main)
  expect(placeOf(ids.main)?.xPct).toBeCloseTo(40)
  // Waits for the corners first; otherwise the knob could be missing merely because no handle has
  // been drawn yet.
  await expect.poll(() => root.querySelectorAll('.epv-handle').length).toBe(4)
  expect(root.querySelector('.epv-rotate')).toBeNull()
})

test('a moving clip is edited at the playhead, in one step', async () => {
  const { comp, playback, ids, boxOf } = await openWithOverlay()
  comp.addKeyframe(ids.overlay, 0)
  // Read after the keyframe is added, so that adding it does not count.
  const depth = comp.historyDepth
  playback.seek(2000)
  // Shift keeps snapping out of it: 30 + 10 = 40.
  await dragBy(centreOf(boxOf(ids.overlay)), 64, 0, { shift: true })
  const places = () =>
    comp.clipById(ids.overlay)?.keyframes?.map(({ atMs, xPct = 0 }) => [atMs, Math.round(xPct)])
  expect(places()).toEqual([
    [0, 30],
    [2000, 40],
  ])
  expect(comp.historyDepth).toBe(depth + 1)
  // The keyframe at 2000 is added inside the gesture, so one undo removes it along with its move.
  comp.undo()
  expect(places()).toEqual([[0, 30]])
})

test('a title follows the pointer and can be turned', async () => {
  const { comp, find, stage } = await openWithOverlay()
  const id = comp.addTextClip('title', 0)?.id ?? ''
  comp.updateText(id, { xPct: 50, yPct: 80 })
  await expect.poll(() => find(`epv-text-${id}`)).toBeTruthy()
  await expect.poll(() => find('epv-rotate-text')).toBeTruthy()
  const text = find(`epv-text-${id}`).getBoundingClientRect()
  const frame = stage.getBoundingClientRect()
  // Taken near its left end on purpose: the title's centre jumps to the pointer, so the distance
  // from the centre at the press must not show in the result.
  const grabbed = { x: text.left + 10, y: text.top + text.height / 2 }
  const wanted = { x: frame.left + 0.3 * frame.width, y: frame.top + 0.2 * frame.height }
  await dragBy(grabbed, wanted.x - grabbed.x, wanted.y - grabbed.y, { shift: true })
  expect(comp.clipById(id)?.text?.xPct).toBeCloseTo(30, 0)
  expect(comp.clipById(id)?.text?.yPct).toBeCloseTo(20, 0)

  await expect.poll(() => centreOf(find(`epv-text-${id}`)).x).toBeCloseTo(wanted.x, 0)
  const knob = centreOf(find('epv-rotate-text'))
  await dragBy(knob, 100, centreOf(find(`epv-text-${id}`)).y - knob.y)
  // A title keeps its place in `text` but its turn in `transform`.
  expect(comp.clipById(id)?.transform?.rotateDeg).toBe(90)
})

test('a title without any letters can still be taken hold of', async () => {
  const { comp, find } = await openWithOverlay()
  const id = comp.addTextClip('title', 0)?.id ?? ''
  comp.updateText(id, { content: '', xPct: 50, yPct: 80 })
  await expect.poll(() => find(`epv-text-${id}`)).toBeTruthy()
  const { x, y } = centreOf(find(`epv-text-${id}`))
  // Pressed 8 px right of the centre and released 64 px left of it, which is 10 % of the stage: 50
  // − 10 = 40.
  await dragBy({ x: x + 8, y }, -72, 0, { shift: true })
  expect(comp.clipById(id)?.text?.xPct).toBeCloseTo(40, 0)
})

test('Alt and arrows nudge by pixels of the composition, one step until released', async () => {
  const { comp, ids, boxOf, placeOf } = await openWithOverlay()
  // A press without travel selects the overlay and leaves the history alone.
  await dragBy(centreOf(boxOf(ids.overlay)), 0, 0)
  const depth = comp.historyDepth
  await userEvent.keyboard('{ArrowRight}')
  expect(comp.historyDepth).toBe(depth)
  // The arrow goes down three times and comes up once, so the three nudges share one gesture. Each
  // is 100 / 1920 % of the width.
  await userEvent.keyboard('{Alt>}{ArrowRight>3/}{/Alt}')
  expect(placeOf(ids.overlay)?.xPct).toBeCloseTo(30 + 300 / 1920)
  expect(comp.historyDepth).toBe(depth + 1)
  // With Shift a nudge is ten pixels, 1000 / 1080 % of the height, and up means less.
  await userEvent.keyboard('{Alt>}{Shift>}{ArrowUp}{/Shift}{/Alt}')
  expect(placeOf(ids.overlay)?.yPct).toBeCloseTo(40 - 1000 / 1080)
})

test('a player can only be watched', async () => {
  const { comp, ids, root, boxOf, placeOf } = await openWithOverlay({ playerMode: true })
  // Selected through the store, because a press must not select here. The later press on the main
  // picture would otherwise change this selection.
  comp.selectClip(ids.overlay)
  await dragBy(centreOf(boxOf(ids.overlay)), 64, 72)
  expect(placeOf(ids.overlay)).toMatchObject({ xPct: 30, yPct: 40 })
  await dragBy({ x: 600, y: 300 }, 0, 0)
  expect(comp.selectedClipId).toBe(ids.overlay)
  expect(root.querySelector('.epv-handle, .epv-rotate')).toBeNull()
})
