/*
 * Runs the frame loop on fake timers and counts how often it draws within a second, idle, under
 * load, after input and during playback. The state is a plain object that the loop reads through
 * getters, so a test changes it between two counts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { useFrameLoop } from './frameLoop'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  // Stopped while the timers are still fake, as the loop cancels its pending frame then.
  scope.stop()
  vi.useRealTimers()
})

function runLoop(draw: () => void = () => {}) {
  const state = { timeMs: 0, isPlaying: false, isUnderLoad: false }
  const drawn = vi.fn(draw)
  scope.run(() =>
    useFrameLoop({
      draw: drawn,
      timeMs: () => state.timeMs,
      isPlaying: () => state.isPlaying,
      isUnderLoad: () => state.isUnderLoad,
      view: () => window,
    }),
  )
  // The first frame is drawn in any case, so it has to pass before anything is counted.
  vi.advanceTimersByTime(2000)
  /** Frames drawn within a second. */
  const rate = () => {
    drawn.mockClear()
    vi.advanceTimersByTime(1000)
    return drawn.mock.calls.length
  }
  return { state, rate }
}

const move = (buttons: number) => window.dispatchEvent(new PointerEvent('pointermove', { buttons }))

test('an idle stage is drawn a few times a second, and on each frame once it plays or is touched', () => {
  const { state, rate } = runLoop()
  expect(rate()).toBeLessThan(10)
  state.isUnderLoad = true
  expect(rate()).toBeLessThanOrEqual(4)
  // Moving without a pressed button is no input to the loop.
  move(0)
  expect(rate()).toBeLessThanOrEqual(4)
  move(1)
  expect(rate()).toBeGreaterThan(50)
  // Together with the second just counted, 2000 ms have passed since the input, more than the 1200
  // it lasts.
  vi.advanceTimersByTime(1000)
  expect(rate()).toBeLessThanOrEqual(4)
  state.isPlaying = true
  expect(rate()).toBeGreaterThan(50)
})

test('a frame that fails is logged three times, and the next ones are drawn all the same', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { rate } = runLoop(() => {
    throw new Error('broken clip')
  })
  expect(rate()).toBeGreaterThan(3)
  // The failures while the loop was started count too, so the limit was reached before the rate
  // was measured.
  expect(log).toHaveBeenCalledTimes(3)
})
