/*
 * Works the whole timeline in a real browser, from dragging and trimming to menus, zoom and
 * scrolling. The tests open a timeline through timelineWith, make a gesture with press, move and
 * release, and compare the boxes on the page with the places in the store. At the starting zoom 60
 * px are one second, which is how the distances in pixels turn into the expected milliseconds.
 * Many tests also undo, to see that a gesture left exactly one step.
 */
import { nextTick } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { commands } from 'vitest/browser'
import { pictureAspects } from '../model/pictureAspects'
import { openTimeline } from './testing/openTimeline'

/**
 * Kept outside the tests so that the page is also closed when one of them fails halfway.
 */
let open: Awaited<ReturnType<typeof openTimeline>> | undefined
async function timelineWith(...how: Parameters<typeof openTimeline>) {
  open = await openTimeline(...how)
  return open
}
afterEach(() => {
  open?.close()
  vi.restoreAllMocks()
})

const film = (id: string, startMs: number, durationMs: number, more = {}) => ({
  id,
  trackId: 'main',
  startMs,
  durationMs,
  ...more,
})
/**
 * Three clips without gaps that end at 8000 ms.
 */
const story = [film('a', 0, 3000), film('b', 3000, 3000), film('c', 6000, 2000)]
const overlay = film('o', 1000, 2000, { trackId: 'over' })

/** Undoes one step, which must bring everything back. */
function expectOneStep(page: NonNullable<typeof open>, before: unknown) {
  // Had nothing changed, coming back to the same places would prove nothing.
  expect(page.places()).not.toEqual(before)
  page.comp.undo()
  expect(page.places()).toEqual(before)
  // A second step left over would mean that the gesture was saved in parts.
  expect(page.comp.canUndo).toBe(false)
}

// 200 px are 3333 ms, so the overlay goes from 1000 to 4333. On the main track the place comes
// from the order instead: the overlay dropped at 11,000 closes up to 8000, and clip a lands at
// 3000, right behind b, which moved to 0.
test.each([
  { name: 'along its layer', clip: 'o', by: [200, 0], lands: ['over', 4333, 2000] },
  { name: 'to the main track, which closes up', clip: 'o', by: [600, 89], lands: ['main', 8000, 2000] },
  { name: 'past its neighbour on the magnetic track', clip: 'a', by: [200, 0], lands: ['main', 3000, 3000] },
])('a clip moved $name lands where it was shown, and so do those that made room', async moved => {
  const { clip, by, lands } = moved
  const page = await timelineWith([...story, overlay])
  const before = page.places()
  const boxesAtRest = () => {
    // Tiles still gliding to their places would be measured on the way there.
    for (const glide of document.getAnimations()) if (glide.playState === 'running') glide.finish()
    return Object.keys(before).map(id => page.boxOf(`etl-clip-${id}`))
  }
  const hand = await page.press(`etl-clip-${clip}`).move(by[0] ?? 0, by[1])
  // Measured before the hand lets go: the drop must not make anything jump.
  const shown = boxesAtRest()
  await hand.release()
  expect(boxesAtRest()).toEqual(shown)
  expect(page.places()[clip]).toEqual(lands)
  expectOneStep(page, before)
})

test('dropping a clip above the top layer of its kind makes a new one', async () => {
  const page = await timelineWith([...story, overlay])
  const before = page.places()
  const hand = await page.press('etl-clip-o').move(60, -70)
  expect(page.host.textContent).toContain('New video layer')
  expect(page.host.textContent).toContain('Drop here')
  await hand.release()
  expect(page.comp.composition.tracks.map(({ kind }) => kind)).toEqual([
    'text',
    'video',
    'video',
    'video',
    'audio',
  ])
  // The new layer is the second from the top, below the titles and above the layer the clip came
  // from.
  expect(page.comp.clipById('o')?.trackId).toBe(page.comp.composition.tracks[1]?.id)
  expectOneStep(page, before)
})

test('an upright picture that no stage has shown keeps its size when it leaves the main layer', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 90, height: 160 }).toDataURL()
  const shot = await commands.makeFootage({ seconds: 1, width: 90, height: 160, frameBits: 6 })
  const page = await timelineWith([
    film('photo', 0, 3000, { srcUrl: photo, mimeType: 'image/png' }),
    film('shot', 3000, 1000, { srcUrl: shot }),
  ])
  // A still and a film, as the two have their size read in different ways.
  for (const [id, srcUrl] of Object.entries({ photo, shot })) {
    const hand = await page.press(`etl-clip-${id}`).move(0, -89)
    // The release waits until the picture's proportions are known, which happens while it is being
    // dragged.
    await vi.waitFor(() => expect(pictureAspects.has(srcUrl)).toBe(true))
    await hand.release()
    // A 9:16 picture as wide as the 1920 px frame would be 3413 px high; 1080 / 3413 is about
    // 0.316, the same as (9 / 16) squared.
    expect(page.comp.clipById(id)).toMatchObject({
      trackId: 'over',
      transform: { scale: expect.closeTo((9 / 16) ** 2) }, // as high as the frame
    })
  }
})

test('linked sound moves and is trimmed with its picture', async () => {
  const linkGroupId = 'take'
  const page = await timelineWith([
    ...[film('a', 0, 3000, { linkGroupId }), film('b', 3000, 3000)],
    film('s', 0, 3000, { linkGroupId, trackId: 'sound', mimeType: 'audio/mpeg' }),
  ])
  const before = page.places()
  // 60 px to the left take one second off the end of a; b closes up by as much.
  const hand = await page.press('etl-clip-a', { part: '.etl-trim--end' }).move(-60)
  const shown = ['a', 'b', 's'].map(id => page.boxOf(`etl-clip-${id}`))
  await hand.release()
  expect(['a', 'b', 's'].map(id => page.boxOf(`etl-clip-${id}`))).toEqual(shown)
  // The sound was not touched, yet it ends at 2000 like the picture it shares a group with.
  expect(page.places()).toEqual({ a: ['main', 0, 2000], b: ['main', 2000, 3000], s: ['sound', 0, 2000] })
  expectOneStep(page, before)
})

test('a trimmed end catches at the end of a clip on another layer', async () => {
  const page = await timelineWith([...story, film('song', 0, 9000, { trackId: 'sound' })])
  const before = page.places()
  // The end goes from 540 to 487 px, 7 px from the end of c at 480, and is caught there: 8000 ms
  // rather than 8117.
  const hand = await page.press('etl-clip-song', { part: '.etl-trim--end' }).move(-53)
  expect(page.find('etl-snap-guide')).toBeTruthy()
  await hand.release()
  expect(page.places().song).toEqual(['sound', 0, 8000])
  expectOneStep(page, before)
})

test('a trim stops where the source ends and says so', async () => {
  const page = await timelineWith([film('o', 1000, 2000, { trackId: 'over', srcDurationMs: 3000 })])
  // The pull asks for 3333 ms more, but the source has only 1000 left.
  const end = await page.press('etl-clip-o', { part: '.etl-trim--end' }).move(200)
  expect(page.find('etl-clip-o').textContent).toContain('Full length')
  // Within 5 ms of 2999, so the stage shows a picture just before the end of the source.
  expect(page.playback.scrub.value).toEqual({ edge: 'out', timeMs: expect.closeTo(2999, -1) })
  await end.release()
  expect(page.places().o).toEqual(['over', 1000, 3000])
  // The clip already begins at the start of its source, so there is nothing to pull out on this
  // side.
  const start = await page.press('etl-clip-o', { part: '.etl-trim--start' }).move(-30)
  expect(page.find('etl-clip-o').textContent).toContain('Clip start')
  await start.release()
  // The release has to clear the scrub, or the stage would stay on the trimmed picture.
  expect(page.playback.scrub.value).toBeNull()
})

test('clicks select, and never leave an undo step', async () => {
  const page = await timelineWith([...story, overlay])
  // The hand slips by 3 px, which must still count as a click and not as a drag.
  const click = async (id: string, keys?: PointerEventInit) =>
    (await page.press(id, { keys }).move(3)).release()
  await click('etl-clip-a')
  await click('etl-clip-b', { metaKey: true })
  page.find('etl-clip-c').dispatchEvent(new PointerEvent('pointerenter'))
  await nextTick()
  // A click on the speed line of a clip selects the clip as well.
  await (await page.press('etl-clip-c', { part: '.esl-grip', keys: { metaKey: true } }).move(3)).release()
  expect(page.comp.selectedClipIds).toEqual(['a', 'b', 'c'])
  await click('etl-clip-b')
  expect(page.comp.selectedClipIds).toEqual(['b'])
  // With Shift held, a click on an empty place leaves the selection alone.
  await click('etl-lane-video', { shiftKey: true })
  expect(page.comp.selectedClipIds).toEqual(['b'])
  // A frame drawn from right to left over two layers takes in the clips of both.
  await (await page.press('etl-lane-video', { x: 600, y: 4 }).move(-580, 140)).release()
  expect(page.comp.selectedClipIds).toEqual(['o', 'a', 'b', 'c'])
  // 20 px into the lane is empty, as the overlay begins at 60 px.
  await click('etl-lane-video', {})
  expect(page.comp.selectedClipIds).toEqual([])
  await click('etl-clip-b')
  await page.press('editor-timeline', { part: '.etl-below' }).release()
  expect(page.comp.selectedClipIds).toEqual([])
  // Holds for the whole series of clicks above.
  expect(page.comp.canUndo).toBe(false)
})

test('the blade cuts where the line shows, until Escape', async () => {
  const page = await timelineWith([...story])
  await page.press('etl-clip-a').release()
  page.find('etl-tool-blade').click()
  // The blade follows the pointer by its place on the page, so the event is reckoned from the
  // clip's box.
  const [left = 0, top = 0] = page.boxOf('etl-clip-b')
  page
    .find('etl-clip-b')
    .dispatchEvent(new PointerEvent('pointermove', { bubbles: true, clientX: left + 60, clientY: top + 20 }))
  await vi.waitFor(() => page.find('etl-blade'))
  await page.press('etl-clip-b', { x: 60 }).release()
  // 60 px into b are one second, which is what is left of it before the cut.
  expect(page.places().b).toEqual(['main', 3000, 1000])
  await page.press('etl-clip-b', { x: 3 }).release() // too near to the clip's start
  // Three clips and the one cut; the press 3 px from the start added nothing.
  expect(page.comp.composition.clips).toHaveLength(4)
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  await nextTick()
  // At 20 px the blade would have cut, had Escape not put it away.
  await page.press('etl-clip-b').release()
  expect(page.comp.composition.clips).toHaveLength(4)
})

test('fades, keyframes, effects and transitions are dragged in one step each', async () => {
  const page = await timelineWith([
    film('a', 0, 3000, {
      transitionAfter: { type: 'fade', durationMs: 1000 },
      keyframes: [{ atMs: 1000, easing: 'linear', scale: 1 }],
    }),
    film('b', 3000, 3000),
    film('t', 1000, 4000, {
      trackId: 'titles',
      text: { content: 'Title' },
      fx: [{ id: 'fx', type: 'shine', startMs: 1000, durationMs: 2000, params: {}, easing: 'linear' }],
    }),
  ])
  const { comp, playback } = page
  // Undoes after each drag, so every one starts from the same composition and with no steps to
  // undo.
  const inOneStep = async (drag: () => Promise<void>, read: () => unknown, expected: unknown) => {
    const before = read()
    await drag()
    expect(read()).toEqual(expected)
    comp.undo()
    expect(read()).toEqual(before)
    expect(comp.canUndo).toBe(false)
  }
  const dragBy =
    (px: number, ...grip: Parameters<typeof page.press>) =>
    async () =>
      (await page.press(...grip).move(px)).release()

  comp.selectClip('b')
  await nextTick()
  const fadeOf = () => Math.round(comp.clipById('b')?.fadeInMs ?? 0)
  await inOneStep(dragBy(60, 'etl-clip-b', { part: '.ecf-handle--in' }), fadeOf, 1000)
  const keyframeAt = () => comp.clipById('a')?.keyframes?.map(({ atMs }) => atMs)
  // 30 px are 500 ms, for the keyframe here as for the effect below.
  await inOneStep(dragBy(30, 'etl-kfmark', { x: 4, y: 4 }), keyframeAt, [1500])
  const effect = () => comp.clipById('t')?.fx?.map(({ startMs, durationMs }) => [startMs, durationMs])
  await inOneStep(dragBy(30, 'etl-fx-fx', { y: 5 }), effect, [[1500, 2000]])
  await inOneStep(dragBy(30, 'etl-fx-fx', { part: '.etl-fx-edge--end' }), effect, [[1000, 2500]])
  const transition = () => comp.clipById('a')?.transitionAfter?.durationMs
  // 15 px are 250 ms, but the transition grows on both sides of the cut: 1000 + 2 * 250 = 1500.
  await inOneStep(dragBy(15, 'etl-trans-grip-r-a', { x: 2 }), transition, 1500)
  // The click that ends the drag of a grip.
  page.find('etl-trans-a').dispatchEvent(new MouseEvent('click', { detail: 1, clientX: 900 }))
  // Otherwise, letting go of the grip would also open the transition.
  expect(page.events).toEqual([])

  await page.press('etl-fx-fx', { y: 5 }).release()
  // A press without a move selects the effect and brings the playhead to it.
  expect([comp.selectedFxId, playback.playheadMs.value]).toEqual(['fx', 2400])
  await page.press('etl-kfmark', { x: 4, y: 4 }).release()
  // The clip starts at 0, so the keyframe's time within it is also the playhead's.
  expect([comp.kfEdit, playback.playheadMs.value]).toEqual([{ clipId: 'a', atMs: 1000 }, 1000])
  expect(comp.canUndo).toBe(false)
})

test('holding the speed line, then moving up, speeds a clip up', async () => {
  const page = await timelineWith([film('a', 0, 4000)])
  // The clock is held by the test, which can let 1600 ms of holding pass without waiting for them.
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  page.find('etl-clip-a').dispatchEvent(new PointerEvent('pointerenter'))
  await nextTick()
  const hand = page.press('etl-clip-a', { part: '.esl-grip' })
  now.mockReturnValue(1600)
  await vi.waitFor(() => expect(page.find('etl-speed-chip').textContent).toContain('Move up and down'))
  // Once the hold has taken effect, height sets the speed.
  await hand.move(0, -70)
  expect(page.find('etl-speed-chip').textContent).toContain('2×')
  await hand.release()
  // Twice the speed plays 4000 ms of source in 2000.
  expect(page.places().a).toEqual(['main', 0, 2000])
  page.comp.undo()
  expect(page.places().a).toEqual(['main', 0, 4000])

  await nextTick()
  page.find('etl-clip-a').dispatchEvent(new PointerEvent('pointerenter'))
  await nextTick()
  // The clock stands still now, so this move comes before any holding time has passed and has to
  // drag the clip instead.
  const early = await page.press('etl-clip-a', { part: '.esl-grip' }).move(30)
  expect(page.find('etl-clip-a').className).toContain('etl-clip--dragging')
  await early.release()
})

test('layers change their place and height', async () => {
  const page = await timelineWith([...story])
  const grip = (part: string) => ({ part })
  const over = '[data-track-id=over]'
  const lane = page.host.querySelector<HTMLElement>(over)
  // The row gets a test id of its own, because press finds elements by nothing else.
  if (lane) lane.dataset.testid = 'row'
  await (await page.press('row', grip('.etl-height')).move(0, 300)).release()
  // The hand went down 300 px, more than the height that comes out: it stops at 220.
  expect(page.comp.composition.tracks[1]?.height).toBe(220)
  page.comp.undo()
  await nextTick()
  await (await page.press('row', grip('.etl-order')).move(0, 160)).release()
  expect(page.comp.composition.tracks.map(({ id }) => id)).toEqual(['titles', 'main', 'over', 'sound'])
  page.comp.undo()
  // Undo brings back the order as well.
  expect(page.comp.composition.tracks.map(({ id }) => id)).toEqual(['titles', 'over', 'main', 'sound'])
})

test('snapping asks before it closes gaps', async () => {
  // The one gap lies before a; b follows it directly.
  const page = await timelineWith([film('a', 1000, 2000), film('b', 3000, 2000)], { snapMode: false })
  page.find('etl-snap-toggle').click()
  await nextTick()
  expect(page.find('etl-snap-warn').textContent).toContain('there is 1 gap between')
  page.find('etl-snap-warn-confirm').click()
  // Nothing moves until the question is confirmed; then a goes to 0 and b follows.
  expect(page.places()).toEqual({ a: ['main', 0, 2000], b: ['main', 2000, 2000] })
})

// Time zero lies 8 px into the lane, so a drop at 128 px is 120 px along, or 2000 ms.
test('files and library items are dropped at a time of a layer', async () => {
  const page = await timelineWith([...story])
  const lane = page.find('etl-lane-video')
  const drop = (dataTransfer: DataTransfer) =>
    lane.dispatchEvent(
      new DragEvent('drop', {
        bubbles: true,
        clientX: lane.getBoundingClientRect().left + 128,
        dataTransfer,
      }),
    )
  const files = new DataTransfer()
  files.items.add(new File(['1'], 'one.mp4'))
  files.items.add(new File(['2'], 'two.mp4'))
  drop(files)
  const item = new DataTransfer()
  item.setData('application/x-tovu-editor', '{"kind":"text"}')
  drop(item)
  // A drop that carries neither files nor an item must not be reported; the list below has just
  // two events.
  drop(new DataTransfer())
  const track = expect.objectContaining({ id: 'over' })
  expect(page.events).toEqual([
    ['os-files-drop', { track, atMs: 2000, files: [...files.files] }],
    ['library-drop', { track, atMs: 2000, data: '{"kind":"text"}' }],
  ])
})

test('menus act on what was clicked', async () => {
  const page = await timelineWith([...story, overlay])
  const rightClick = async (testId: string) => {
    const { left, top } = page.find(testId).getBoundingClientRect()
    // The menu opens from the event's coordinates, so they have to be real ones.
    const place = { clientX: left + 128, clientY: top + 3, bubbles: true, cancelable: true }
    page.find(testId).dispatchEvent(new MouseEvent('contextmenu', place))
    await nextTick()
  }
  page.comp.setSelection(['a', 'b'])
  await rightClick('etl-clip-o')
  // The overlay was not part of the selection, so the right click selects it in place of a and b.
  expect(page.comp.selectedClipIds).toEqual(['o'])
  // With one clip selected, the entry gives the reason why it can't be used.
  expect(page.find('etl-clip-combine').textContent).toContain('Select two or more clips.')
  page.find('etl-clip-copy').click()
  await nextTick()
  await rightClick('etl-lane-video')
  page.find('etl-lane-paste').click()
  expect(page.comp.clipsOf('over').map(({ startMs }) => startMs)).toContain(1000)
  expect(page.comp.composition.clips).toHaveLength(5)
})

test('playing moves the playhead and redraws nothing else', async () => {
  const page = await timelineWith([...story, overlay])
  const changes: MutationRecord[] = []
  // Watches the whole host, as any redrawn tile would show up as a change of nodes, attributes or
  // text.
  const watcher = new MutationObserver(records => changes.push(...records))
  watcher.observe(page.host, { subtree: true, childList: true, attributes: true, characterData: true })
  page.playback.seek(2500)
  await nextTick()
  // Records not yet delivered to the callback are fetched with takeRecords, or late changes would
  // be missed.
  const changed = [...changes, ...watcher.takeRecords()].map(
    ({ target }) => (target as Element).className || 'text',
  )
  watcher.disconnect()
  expect(new Set(changed)).toEqual(new Set(['etl-surface', 'text']))
  const head = page.host.querySelector('.etl-playhead')?.getBoundingClientRect()
  // 2500 ms are 150 px, and 180 + 8 px lie to the left of time zero.
  expect((head?.left ?? 0) + (head?.width ?? 0) / 2).toBeCloseTo(180 + 8 + 150, 0)
})

test('the ruler stays in step with the clips while zooming goes on', async () => {
  const page = await timelineWith([film('a', 10_000, 10_000), film('b', 20_000, 10_000)])
  const canvas = page.host.querySelector('canvas')
  /** So far down only the ticks with a label reach. */
  const hasTickAt = (x: number) => {
    // The canvas has more pixels than its box on dense screens, so the place is scaled before one
    // is read.
    const left = Math.round((x - (canvas?.getBoundingClientRect().left ?? 0)) * devicePixelRatio)
    const pixel = canvas?.getContext('2d')?.getImageData(left, 12 * devicePixelRatio, 1, 1).data
    // The fourth value is the opacity: where no tick was drawn, the canvas is clear.
    return (pixel?.[3] ?? 0) > 0
  }
  // First the zoom as it is, then one way and back beyond the start.
  for (const deltaY of [0, 200, -400]) {
    const wheel = new WheelEvent('wheel', { deltaY, ctrlKey: true, cancelable: true })
    page.host.querySelector('.etl-scroll')?.dispatchEvent(wheel)
    await new Promise(requestAnimationFrame)
    const [left = 0] = page.boxOf('etl-clip-b')
    // Clip b starts at 20 s, where a tick with a label belongs; 3 px to either side there must be
    // none.
    expect([left - 3, left, left + 3].map(hasTickAt)).toEqual([false, true, false])
  }
})

test('of a long timeline only what is in view is on the page', async () => {
  const clips = Array.from({ length: 400 }, (_, i) => film(`n${i}`, i * 1000, 1000))
  const page = await timelineWith(clips)
  const count = () => page.host.querySelectorAll('.etl-clip').length
  // A width of 1200 px has room for some 20 clips of 60 px, out of 400.
  expect(count()).toBeLessThan(40)
  const scroller = page.host.querySelector('.etl-scroll')
  // 200 clips of 60 px bring n200 to the left edge.
  scroller?.scrollTo({ left: 200 * 60 })
  await vi.waitFor(() => page.find('etl-clip-n200'))
  expect(count()).toBeLessThan(60)
})

test('gestures and menus work in a window of their own', async () => {
  const page = await timelineWith([...story, overlay])
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position: fixed; inset: 0; width: 1200px; height: 600px'
  document.body.append(frame)
  try {
    const panel = frame.contentDocument
    if (!panel) throw new Error('The window did not open')
    // A frame's document doesn't take over the styles of the page around it.
    for (const sheet of document.querySelectorAll('style')) panel.head.append(sheet.cloneNode(true))
    // Appending moves the running timeline into the other document; it isn't mounted again.
    panel.body.append(page.host)
    await new Promise(resolve => frame.contentWindow?.addEventListener('resize', resolve, { once: true }))
    await (await page.press('etl-clip-o').move(200)).release()
    expect(page.places().o).toEqual(['over', 4333, 2000])
    page
      .find('etl-clip-o')
      .dispatchEvent(new MouseEvent('contextmenu', { clientX: 50, clientY: 50, bubbles: true }))
    await nextTick()
    // The menu has to open in the frame's document, not in that of the page which runs the script.
    await vi.waitFor(() => expect(panel.querySelector('[role=menu]:popover-open')).not.toBeNull())
    panel.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    await nextTick()
    // find throws when nothing has the id, so this shows that the press outside closed the menu.
    expect(() => page.find('etl-clip-delete')).toThrow()
  } finally {
    // The host goes back before the frame is removed, so that it can be closed like any other.
    document.body.append(page.host)
    frame.remove()
  }
})

test('a cut can be trimmed where something lies on it, and a click there opens the transition', async () => {
  const page = await timelineWith([...story])
  // The same cut twice: bare, then with a transition lying on it.
  for (const place of ['etl-junction-a', 'etl-trans-a']) {
    if (place === 'etl-trans-a') page.comp.setTransition('a', { type: 'fade', durationMs: 600 })
    await nextTick()
    const { width } = page.find(place).getBoundingClientRect()
    // Just left of the middle the hand takes the end of a, which gets one second shorter.
    await (await page.press(place, { x: width / 2 - 2, y: 4 }).move(-60)).release()
    expect(page.places().a, place).toEqual(['main', 0, 2000])
    page.comp.undo()
    // Just right of the middle it takes the start of b, which loses its first second while the
    // main track stays closed.
    await (await page.press(place, { x: width / 2 + 2, y: 4 }).move(60)).release()
    expect(page.places().b, place).toEqual(['main', 3000, 2000])
    page.comp.undo()
    await nextTick()
    page.find(place).click()
  }
  // One click for each round; the drags before them must not count as clicks.
  expect(page.events.map(([name]) => name)).toEqual(['junction-click', 'junction-click'])
})

test('with the whole film in view, the clip and the cut at the pointer can still be taken hold of', async () => {
  const many = Array.from({ length: 90 }, (_, i) => film(`c${i}`, i * 2000, 2000, { inMs: 1000 }))
  const page = await timelineWith([...many, film('free', 60_000, 2000, { trackId: 'over', inMs: 1000 })])
  page.timeline.fitZoom()
  await nextTick()
  // 180 seconds share the width, which leaves less than 16 px for two of them.
  expect(page.boxOf('etl-clip-c40')[2]).toBeLessThan(16)
  // Clips this narrow have no handles until the pointer comes to them.
  expect(page.host.querySelector('.etl-trim, .etl-junction')).toBeNull()

  const point = (id: string) => {
    const clip = page.find(`etl-clip-${id}`)
    // 2 px from the left edge, which is near the cut to the clip before.
    const clientX = clip.getBoundingClientRect().left + 2
    clip.dispatchEvent(new PointerEvent('pointerenter'))
    clip.dispatchEvent(new PointerEvent('pointermove', { bubbles: true, clientX }))
  }
  for (const id of ['c40', 'free']) {
    point(id)
    await expect.poll(() => page.find(`etl-clip-${id}`).querySelector('.etl-trim--end')).not.toBeNull()
    await (await page.press(`etl-clip-${id}`, { part: '.etl-trim--end' }).move(-8)).release()
    // When 2000 ms take less than 16 px, 8 px are more than a second.
    expect(page.comp.clipById(id)?.durationMs).toBeLessThan(1500)
    page.comp.undo()
  }
  point('c40')
  // find throws until the junction is there, so waitFor tries again and the click happens once.
  await vi.waitFor(() => page.find('etl-junction-c39').click())
  // A junction goes by the clip before the cut, here c39.
  expect(page.events).toEqual([['junction-click', expect.objectContaining({ id: 'c39' })]])
})

test('a start pulled back at the very beginning shows what comes of it', async () => {
  const page = await timelineWith([film('a', 0, 3000, { inMs: 2000 }), film('b', 3000, 3000)])
  const [left = 0] = page.boxOf('etl-clip-a')
  const hand = await page.press('etl-clip-a', { part: '.etl-trim--start' }).move(-60)
  // The clip can't begin before 0, so the second gained shows on the right: 4 * 60 = 240 px.
  expect(page.boxOf('etl-clip-a')).toEqual([left, expect.anything(), 240])
  expect(page.boxOf('etl-clip-b')[0]).toBe(left + 240)
  await hand.release()
  // The source now begins one second sooner, and b has made room for it.
  expect(page.places()).toEqual({ a: ['main', 0, 4000], b: ['main', 4000, 3000] })
})

test('what is added comes into view', async () => {
  const page = await timelineWith([film('a', 0, 10_000), film('b', 10_000, 60_000)])
  // 50 seconds are 3000 px along, far beyond what the page shows at first.
  page.comp.addTextClip('title', 50_000)
  await vi.waitFor(() =>
    expect(page.find('editor-timeline').querySelector('.etl-scroll')?.scrollLeft).toBeGreaterThan(2000),
  )
})
