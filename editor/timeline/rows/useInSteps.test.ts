/*
 * Steps through faked animation frames to check how three lists of tiles that share one queue are
 * filled.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, ref, type EffectScope } from 'vue'
import { useInSteps } from './useInSteps'

let scope: EffectScope
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

const numbers = (count: number) => Array.from({ length: count }, (_, i) => i)

test('thousands of tiles come bit by bit, one row a frame, and a few at once', () => {
  vi.useFakeTimers()
  scope = effectScope()
  const rows = [numbers(450), numbers(500), numbers(30)].map(list => ref(list))
  const shown = rows.map(list =>
    scope.run(() =>
      useInSteps(
        () => list.value,
        () => window,
      ),
    ),
  )
  const counts = () => shown.map(row => row?.value.length)
  const afterFrame = () => {
    vi.advanceTimersToNextFrame()
    return counts()
  }
  // 30 tiles are within the limit of 200 and need no frame.
  expect(counts()).toEqual([0, 0, 30])
  // Reading the counts after a frame also queues the next step, behind the other row's; hence the
  // rows take turns.
  expect([1, 2, 3, 4, 5, 6].map(afterFrame)).toEqual([
    [200, 0, 30],
    [200, 200, 30],
    [400, 200, 30],
    [400, 400, 30],
    [450, 400, 30],
    [450, 500, 30],
  ])

  const [first] = rows
  if (first) first.value = [-1, ...first.value.slice(100)]
  expect(shown[0]?.value.slice(0, 2)).toEqual([-1, 100])
  // The 350 that stay were drawn already, so the single new tile comes at once.
  expect(counts()).toEqual([351, 500, 30])
})
