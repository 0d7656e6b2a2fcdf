/*
 * Runs the preview with its stage, transport and frame capture in a real browser, and checks what
 * a user would see or receive. `open` builds the stage from a composition that the test fills, and
 * keeps it in `shown` for `afterEach` to close. Many effects come only after a render, a media
 * load or a decode, so the tests poll for these and assert directly where the result is expected
 * at once.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ownerWindowOf } from '../../model/ownerWindow'
import type { CompositionStore } from '../../model/store'
import { centreOf, dragBy } from '../handles/testing/mouse'
import { addVideo, makeFootage, openStage, type TestStage } from '../testing/stage'

let shown: TestStage | undefined
afterEach(() => {
  shown?.close()
  // Without this, a stubbed `documentPictureInPicture` would stay for the next test.
  vi.unstubAllGlobals()
})

async function open(fill: (comp: CompositionStore) => void, props = {}) {
  const stage = await openStage(fill, props)
  shown = stage
  const find = (testId: string) => stage.root.querySelector<HTMLButtonElement>(`[data-testid="${testId}"]`)
  // A missing button is passed over in silence, so a test notices it only by what fails to happen
  // afterwards.
  const click = (testId: string) => find(testId)?.click()
  return { ...stage, find, click }
}

test('the stage zooms by buttons and by Ctrl with the wheel, within limits', async () => {
  const { root, click, find } = await open(() => {})
  const zoom = () => find('epv-zoom-fit')?.textContent?.trim()
  const turn = (ctrlKey: boolean, deltaY: number) => {
    const event = new WheelEvent('wheel', { deltaY, ctrlKey, bubbles: true, cancelable: true })
    root.querySelector('.epv-stage')?.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect(zoom()).toBe('100%')
  for (let i = 0; i < 3; i++) click('epv-zoom-in')
  // Three presses that each multiply by 1.25 make 1.953, shown as 195%.
  await expect.poll(zoom).toBe('195%')
  click('epv-zoom-fit')
  // The plain wheel is left to the page: its event stays unprevented, and the 82% below comes from
  // the Ctrl turn alone.
  expect(turn(false, 100)).toBe(false)
  expect(turn(true, 100)).toBe(true)
  await expect.poll(zoom).toBe('82%')
  // Nine presses from 82% would go far below 30%, so the value checked is the lower limit.
  for (let i = 0; i < 9; i++) click('epv-zoom-out')
  await expect.poll(zoom).toBe('30%')
})

test('the canvas takes a size of the menu, in one undo step', async () => {
  const { comp, click, find } = await open(comp => comp.setProjectSize(1000, 1000))
  expect(find('epv-aspect')?.textContent).toContain('1000×1000')
  click('epv-aspect')
  await expect.poll(() => find('epv-aspect-4x5')?.checkVisibility()).toBe(true)
  click('epv-aspect-4x5')
  await expect.poll(() => find('epv-aspect')?.textContent?.trim()).toBe('4:5')
  expect(find('epv-aspect-4x5')).toBeFalsy()
  comp.undo()
  expect(comp.composition).toMatchObject({ width: 1000, height: 1000 })
})

test('the transport skips five seconds within the composition', async () => {
  const { root, playback, comp, find } = await open(comp => void comp.addTextClip('title', 0))
  // The hole skips the second button; the first goes back and the third forward.
  const [back, , forward] = root.querySelectorAll<HTMLButtonElement>('.epv-controls button')
  const { durationMs } = comp
  // Only one second is left, so a skip of five stops at the end; from 2000 the way back stops at
  // 0.
  playback.seek(durationMs - 1000)
  forward?.click()
  expect(playback.playheadMs.value).toBe(durationMs)
  playback.seek(2000)
  back?.click()
  expect(playback.playheadMs.value).toBe(0)
  playback.scrubTo(1500, 'in')
  await expect.poll(() => find('epv-trim-badge')?.textContent).toContain('00:01.5')
})

test('a player keeps only the transport', async () => {
  const { root } = await open(comp => void comp.addTextClip('title', 0), { playerMode: true })
  expect(root.querySelectorAll('.epv-controls button')).toHaveLength(3)
})

test('a captured frame has the size of the composition', async () => {
  const onCaptureFrame = vi.fn()
  const footage = await makeFootage()
  const { find, click, show } = await open(
    comp => {
      comp.setProjectSize(1080, 1920)
      addVideo(comp, footage)
    },
    { onCaptureFrame },
  )
  await show(2000)
  await expect.poll(() => find('epv-capture-frame')?.disabled).toBe(false)
  click('epv-capture-frame')
  await expect.poll(() => onCaptureFrame.mock.calls.length).toBe(1)
  const { blob, atMs } = onCaptureFrame.mock.calls[0]?.[0] as { blob: Blob; atMs: number }
  // Decoding the picture tells its true pixels, which must be those of the composition and not of
  // the stage on the screen.
  const { width, height } = await createImageBitmap(blob)
  expect({ width, height, atMs, type: blob.type }).toEqual({
    width: 1080,
    height: 1920,
    atMs: 2000,
    type: 'image/png',
  })
})

test('during playback the frame is captured that was clicked, once its photo is sharp', async () => {
  // A photo of 24 million pixels takes time to load and decode, which gives playback the chance to
  // move on after the click.
  const canvas = new OffscreenCanvas(6000, 4000)
  canvas.getContext('2d')?.fillRect(0, 0, 6000, 4000)
  const srcUrl = URL.createObjectURL(await canvas.convertToBlob())
  const onCaptureFrame = vi.fn()
  const { playback, find, click } = await open(
    comp => {
      const media = { orgFileId: 'photo', srcUrl, mimeType: 'image/png', durationMs: 8000 }
      comp.addFileClip(comp.mainTrack?.id ?? '', media, 0)
    },
    { onCaptureFrame },
  )
  playback.play()
  await expect.poll(() => find('epv-capture-frame')?.disabled).toBe(false)
  await expect.poll(() => playback.playheadMs.value).toBeGreaterThan(0)
  click('epv-capture-frame')
  // Read in the same task as the click, so the playhead can't move in between and the match can be
  // exact.
  const atMs = playback.playheadMs.value
  await expect.poll(() => onCaptureFrame.mock.calls.length).toBe(1)
  expect(onCaptureFrame).toHaveBeenCalledWith({ blob: expect.any(Blob), atMs })
})

test('with nothing but sound at the playhead there is no frame to capture', async () => {
  const { find } = await open(comp => {
    const media = { orgFileId: 'song', srcUrl: '', mimeType: 'audio/mpeg', durationMs: 5000 }
    comp.addFileClip(comp.ensureAudioTrack().id, media, 0)
  })
  expect(find('epv-capture-frame')).toMatchObject({
    disabled: true,
    title: 'Nothing on the monitor to capture',
  })
})

/** A frame of the page stands for the picture-in-picture window, which a test page may not open. */
function offerWindow() {
  // Its window has a document of its own, so the stage really changes documents.
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position:fixed;left:700px;top:0;width:480px;height:300px;border:0'
  document.body.append(frame)
  vi.stubGlobal('documentPictureInPicture', { requestWindow: () => Promise.resolve(frame.contentWindow) })
  return frame
}

test('the stage goes into a window of its own and back, with its media in place', async () => {
  const footage = await makeFootage()
  let overlay = ''
  const { comp, root, stage, click, show } = await open(comp => {
    addVideo(comp, footage)
    const trackId = comp.addTrack('video')?.id ?? ''
    overlay = addVideo(comp, footage, { trackId, startMs: 0 })
    comp.setClipTransform(overlay, { xPct: 30, yPct: 40, scale: 0.4 })
  })
  await show(3000)
  const frame = offerWindow()
  click('epv-pop-out')
  await expect.poll(() => ownerWindowOf(stage)).toBe(frame.contentWindow)
  const times = () => [...stage.querySelectorAll('video')].map(video => video.currentTime.toFixed(1))
  // The window is 480 wide, and the stage leaves 16 of that free.
  await expect.poll(() => stage.getBoundingClientRect().width).toBeCloseTo(464, 0)
  await expect.poll(times).toEqual(['3.0', '3.0'])
  comp.selectClip(overlay)
  await expect.poll(() => stage.querySelector('.epv-layerbox--selected, .epv-handle')).toBeNull()

  const layer = stage.querySelector(`[data-testid="epv-layer-${comp.clipById(overlay)?.trackId}"]`)
  if (!layer) throw new Error('no overlay')
  const { x, y } = centreOf(layer)
  // The layer's position is relative to the frame, so the frame's left of 700 is added for the
  // mouse of the page. The drag of 46.4 is a tenth of the stage's 464 and so moves the overlay
  // from 30% to 40%.
  await dragBy({ x: x + 700, y }, 46.4, 0, { shift: true })
  expect(comp.clipById(overlay)?.transform?.xPct).toBeCloseTo(40, 0)

  await expect.poll(() => root.querySelector('.epv')?.textContent).toContain('in a window of its own')
  // Stands for the user closing the window; the stage must be back at once, as the next check does
  // not poll.
  frame.contentWindow?.dispatchEvent(new Event('pagehide'))
  expect(root.querySelector('.epv')?.firstElementChild).toBe(stage.parentElement)
  await expect.poll(() => root.querySelector('.epv')?.textContent).not.toContain('in a window of its own')
  await expect.poll(() => stage.getBoundingClientRect().width).toBeCloseTo(640, 0)
  await expect.poll(times).toEqual(['3.0', '3.0'])
  frame.remove()
})

test('without such a window the preview asks to float', async () => {
  const onFloat = vi.fn()
  const { click } = await open(() => {}, { onFloat })
  // The request exists but is refused, and the preview must turn that into one call of `onFloat`.
  vi.stubGlobal('documentPictureInPicture', { requestWindow: () => Promise.reject(new Error('refused')) })
  click('epv-pop-out')
  await expect.poll(() => onFloat.mock.calls.length).toBe(1)
})
