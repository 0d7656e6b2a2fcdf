/*
 * Checks that work under one lock name takes turns or is skipped, and that a second copy of the
 * module counts as a later page.
 */
import { expect, test } from 'vitest'
import { wasFirstPage, withLock, withLockOrSkip } from './pageLocks'

test('work of one name runs in turn, or is skipped while it runs', async () => {
  const steps: string[] = []
  const work = (name: string) => async () => {
    steps.push(`${name} begins`)
    // Holds the lock long enough for overlapping work to show as interleaved steps.
    await new Promise(resolve => setTimeout(resolve, 20))
    steps.push(`${name} ends`)
    return name
  }
  const first = withLock('upload', work('first'))
  const second = withLock('upload', work('second'))
  // The third is refused without running, so it leaves no steps below.
  expect(await withLockOrSkip('upload', work('third'))).toBeNull()
  expect(await Promise.all([first, second])).toEqual(['first', 'second'])
  expect(steps).toEqual(['first begins', 'first ends', 'second begins', 'second ends'])
  expect(await withLockOrSkip('upload', work('fourth'))).toBe('fourth')
})

test('a page learns whether others were open before it', async () => {
  expect(await wasFirstPage()).toBe(true)
  // The query makes a fresh module with its own `announced`; the same one would repeat its
  // remembered true.
  const later = new URL('./pageLocks.ts?later', import.meta.url).href
  const laterPage = (await import(/* @vite-ignore */ later)) as typeof import('./pageLocks')
  expect(await laterPage.wasFirstPage()).toBe(false)
})
