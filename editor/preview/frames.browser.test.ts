/*
 * Plays and seeks real footage on a stage and reads from the painted pixels which source frame is
 * seen. The footage has 30 frames a second, so a frame number is the source time in seconds times
 * 30, and each expected number follows from a clip's start, in-point, speed and direction. The
 * stage of a test is kept in `open`, so that it is closed even when the test fails.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { CompositionStore } from '../model/store'
import { addVideo, frameNumber, imageDataOf, makeFootage, openStage, type TestStage } from './testing/stage'

let open: TestStage | null = null
afterEach(() => open?.close())

async function stageWith(fill: (comp: CompositionStore, url: string) => void) {
  const url = await makeFootage()
  open = await openStage(comp => fill(comp, url))
  return open
}

const videosOf = ({ stage }: TestStage) => [...stage.querySelectorAll('video')]

test('each seek paints the frame that the cuts, speeds and directions ask for', async () => {
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: 1000, inMs: 1000 })
    addVideo(comp, url, { startMs: 1000, durationMs: 1033, inMs: 5033 })
    addVideo(comp, url, { startMs: 2033, durationMs: 1000, inMs: 500, speed: 2 })
    addVideo(comp, url, { startMs: 3033, durationMs: 1000, inMs: 2000, reversed: true })
  })
  // At 2533 the third clip is 500 ms in, at double speed from 500: source time 1500, frame 45. At
  // 3533 the reversed clip has run back 500 ms from its end at 3000: 2500, frame 75.
  const seeks = [
    { atMs: 0, frame: 30 },
    { atMs: 500, frame: 45 },
    { atMs: 999, frame: 60 }, // the frame that begins within this millisecond
    { atMs: 1000, frame: 151 },
    { atMs: 2033, frame: 15 },
    { atMs: 2533, frame: 45 },
    { atMs: 3533, frame: 75 },
    { atMs: 3933, frame: 63 },
    { atMs: 1016.7, frame: 151 }, // half a frame on
    { atMs: 1033.4, frame: 152 },
  ]
  for (const { atMs, frame } of seeks) {
    await stage.show(atMs)
    expect(frameNumber(await stage.picture()), `at ${atMs} ms`).toBe(frame)
  }
  // The last seek went to 1033.4, and the stage notes it in whole milliseconds.
  expect(stage.stage.dataset.frameMs).toBe('1033')
})

test('in a transition both clips show what lies around their cut', async () => {
  const stage = await stageWith((comp, url) => {
    const first = addVideo(comp, url, { startMs: 0, durationMs: 2000, inMs: 1000 })
    const second = addVideo(comp, url, { startMs: 2000, durationMs: 2000, inMs: 4000 })
    addVideo(comp, url, { startMs: 4000, durationMs: 2000 })
    comp.setTransition(first, { type: 'slide-left', durationMs: 1000 })
    comp.setTransition(second, { type: 'fade', durationMs: 1000 })
  })
  // Sorted, so that the order of the videos in the page doesn't matter.
  const framesAt = async (atMs: number) => {
    await stage.show(atMs)
    return videosOf(stage)
      .map(video => frameNumber(imageDataOf(video, 320, 180)))
      .sort((a, b) => a - b)
  }
  // The transition spans 1500 to 2500. At 1600 the first clip is at 2600, frame 78, and the
  // second, 400 ms before its start, at 3600, frame 108.
  expect(await framesAt(1600)).toEqual([78, 108])
  expect(await framesAt(2400)).toEqual([102, 132])
  expect(await framesAt(3600)).toEqual([0, 168]) // nothing lies before the source's start
})

test('playing on over a cut shows the next clip from its first frames, which wait ready', async () => {
  const cutMs = 3000
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: cutMs })
    addVideo(comp, url, { startMs: cutMs, durationMs: 1000, inMs: 5000 })
  })
  await stage.show(cutMs - 1500)
  const [current] = videosOf(stage)
  stage.playback.play()
  await nextTick()
  // Looked up only after a tick of playing, once the page has been updated; the video that was
  // there before is the current clip.
  const next = videosOf(stage).find(video => video !== current)
  stage.playback.pause() // so that a busy machine has all the time it needs
  await vi.waitFor(() => expect(next?.readyState).toBeGreaterThanOrEqual(3))

  stage.playback.play()
  /** What is seen of the next clip, and for how long this page was kept from looking. */
  const seen: { frame: number; atMs: number }[] = []
  let lookedAtMs = performance.now()
  let longestGapMs = 0
  while (stage.playback.playing.value) {
    await new Promise(requestAnimationFrame)
    // A page that was held up for 100 ms may have missed 3 frames, so the limits below widen by as
    // much.
    longestGapMs = Math.max(longestGapMs, performance.now() - lookedAtMs)
    lookedAtMs = performance.now()
    const isShown = next?.closest<HTMLElement>('.epv-role')?.style.opacity === '1'
    // Below a readyState of 2 a video has no picture to read.
    if (!next || !isShown || next.readyState < 2) continue // at the end it's let go
    seen.push({ frame: frameNumber(imageDataOf(next, 320, 180)), atMs: stage.playback.displayMs.value })
  }
  const missedFrames = (30 * longestGapMs) / 1000
  // If the next clip was never seen, these defaults are 60 frames off and fail the check below,
  // unless the page stalled for very long.
  const [first = { frame: 0, atMs: 0 }] = seen
  // The clip begins at source time 5000, frame 150; seen 100 ms after the cut, 153 would be due.
  const dueFrame = 150 + (30 * (first.atMs - cutMs)) / 1000
  expect(Math.abs(first.frame - dueFrame)).toBeLessThan(15 + missedFrames)
  // Late on a busy machine, it may be put right once by a few frames; it never starts anew.
  const stepsBack = seen.map(({ frame }, at) => (seen[at - 1]?.frame ?? frame) - frame)
  expect(Math.max(...stepsBack)).toBeLessThanOrEqual(5 + missedFrames)
})

test('a clip that outlasts its source stays on the last frame', async () => {
  const stage = await stageWith((comp, url) => {
    addVideo(comp, url, { startMs: 0, durationMs: 3000, inMs: 7000 })
  })
  // This asks for source time 9500, which would be frame 285, but the footage ends with 239.
  await stage.show(2500)
  expect(frameNumber(await stage.picture())).toBe(239)
})
