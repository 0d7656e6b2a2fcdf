/*
 * Drives the playback clock through fake time and stub media, and reads its refs after each
 * stretch. Starting, stalling and running are told apart by how far the playhead got and whether
 * it is buffering. Bounds are mostly loose because the first frame only sets the starting time and
 * moves nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { createPlaybackClock } from './playbackClock'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

function mediaStub(ready: boolean) {
  const media = {
    currentSrc: 'a.mp4',
    error: null,
    ended: false,
    networkState: 1,
    readyState: ready ? 4 : 1,
    seeking: false,
  }
  return {
    element: media as unknown as HTMLMediaElement,
    // Changes the object the clock already holds, as a start keeps checking the elements it
    // collected when play was pressed.
    setReady: (isReady: boolean) => (media.readyState = isReady ? 4 : 1),
  }
}

test('plays to the end, stops exactly there and starts again from 0', () => {
  const clock = createPlaybackClock(ref(1000))
  clock.play()
  expect(clock.rolling.value).toBe(true)
  vi.advanceTimersByTime(500)
  expect(clock.playheadMs.value).toBeGreaterThan(400)
  vi.advanceTimersByTime(1000)
  expect([clock.playheadMs.value, clock.playing.value]).toEqual([1000, false])
  clock.toggle()
  expect(clock.playheadMs.value).toBe(0)
})

test('a start waits for media, but not for ever, and a pause ends the wait', () => {
  const clock = createPlaybackClock(ref(9000))
  const media = mediaStub(false)
  const readiness = vi.fn(() => [media.element])
  clock.setReadiness(readiness)

  clock.play()
  expect(readiness).toHaveBeenCalledWith(0, { place: true })
  vi.advanceTimersByTime(400)
  expect([clock.buffering.value, clock.playheadMs.value]).toEqual([true, 0])
  clock.pause()
  // Longer than the 2500 ms limit, so a poll left running after the pause would have started the
  // clock.
  vi.advanceTimersByTime(4000)
  expect([clock.buffering.value, clock.playheadMs.value]).toEqual([false, 0])

  clock.play()
  vi.advanceTimersByTime(200)
  media.setReady(true)
  vi.advanceTimersByTime(200)
  expect(clock.playheadMs.value).toBeGreaterThan(100)
  clock.pause()

  media.setReady(false)
  clock.play()
  const before = clock.playheadMs.value
  // Outlasts the 2500 ms wait, and the remaining 200 ms let time run with media that is still not
  // ready.
  vi.advanceTimersByTime(2700)
  expect(clock.playheadMs.value).toBeGreaterThan(before)
})

test('time holds while media stalls, without a jump, and gives up on what stays stuck', () => {
  const clock = createPlaybackClock(ref(60_000))
  const media = mediaStub(true)
  clock.setReadiness(() => [media.element])
  clock.play()
  vi.advanceTimersByTime(1000)

  media.setReady(false)
  vi.advanceTimersByTime(100)
  expect(clock.buffering.value).toBe(false)
  vi.advanceTimersByTime(200)
  expect(clock.buffering.value).toBe(true)
  const held = clock.playheadMs.value
  vi.advanceTimersByTime(2000)
  expect(clock.playheadMs.value).toBe(held)

  media.setReady(true)
  vi.advanceTimersByTime(100)
  // A stall clears the last frame time; otherwise the 2000 ms of waiting would be added at once.
  expect(clock.playheadMs.value - held).toBeLessThanOrEqual(100)

  media.setReady(false)
  vi.advanceTimersByTime(4500)
  expect(clock.rolling.value).toBe(true)
})

test('time runs on while the window is minimised, and follows the preview into a window of its own', () => {
  // Its frames never come, so only the 250 ms timeout moves time: twelve in 3000 ms, the first
  // merely setting the start, make 2750.
  const minimised = { requestAnimationFrame: () => 0, cancelAnimationFrame: () => {} } as unknown as Window
  let shows = minimised
  const clock = createPlaybackClock(ref(60_000), () => shows)
  clock.play()
  vi.advanceTimersByTime(3000)
  expect(clock.playheadMs.value).toBeGreaterThan(2500)
  shows = window
  // Lets the timeout pending on the old window run out, after which the clock asks for the current
  // view again.
  vi.advanceTimersByTime(500)
  const before = clock.playheadMs.value
  // Shorter than the 250 ms timeout, so real frames must be moving the playhead.
  vi.advanceTimersByTime(50)
  expect(clock.playheadMs.value).toBeGreaterThan(before)
  clock.pause()
})

test('seeking and scrubbing keep within the composition', () => {
  const clock = createPlaybackClock(ref(1000))
  clock.seek(300)
  clock.play()
  clock.scrubTo(1400, 'out')
  // Scrubbing changes only the displayed time, clamped from 1400 to 1000; the playhead stays at
  // 300 for endScrub to return to.
  expect([clock.playing.value, clock.displayMs.value, clock.playheadMs.value]).toEqual([false, 1000, 300])
  clock.endScrub()
  expect(clock.displayMs.value).toBe(300)
  clock.nudge(-500)
  expect(clock.playheadMs.value).toBe(0)
})

test('the clock stops with its owner, and a failing preview does not hold it', () => {
  const scope = effectScope()
  // Created inside the scope so that its pause is registered to run when the scope stops.
  const clock = scope.run(() => createPlaybackClock(ref(1000)))
  clock?.setReadiness(() => {
    throw new Error('no stage')
  })
  clock?.play()
  expect(clock?.rolling.value).toBe(true)
  scope.stop()
  expect(clock?.playing.value).toBe(false)
})
