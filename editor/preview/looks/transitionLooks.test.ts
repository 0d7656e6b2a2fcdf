/*
 * Checks when a transition runs, how its two pictures look at a given progress, and which of two
 * media elements shows which clip. Times are worked out from bare clips that carry little more
 * than a start, a length and a transition.
 */
import { expect, test } from 'vitest'
import type { EditorClip } from '../../model/types'
import { assignMediaRoles } from '../media/mediaRoles'
import { activeTransition, transitionStyles } from './transitionLooks'

const clip = (id: string, startMs: number, durationMs: number, transitionMs = 0) =>
  ({
    id,
    startMs,
    durationMs,
    transitionAfter: transitionMs ? { type: 'fade', durationMs: transitionMs } : null,
  }) as EditorClip

test('a transition is centred on its cut and no longer than the shorter clip', () => {
  // The wanted 1000 ms shrink to the 600 of clip a, and centred on the cut at 600 they run from
  // 300 to 900.
  const clips = [clip('a', 0, 600, 1000), clip('b', 600, 3000, 1000), clip('c', 3630, 2000)]
  const at = (timeMs: number) => {
    const found = activeTransition(clips, timeMs)
    return found && [found.from.id, found.to.id, found.progress]
  }
  expect(at(299)).toBeNull()
  expect(at(300)).toEqual(['a', 'b', 0])
  // 450 of 600 ms have passed, which is 0.75.
  expect(at(750)).toEqual(['a', 'b', 0.75])
  expect(at(900)).toBeNull()
  expect(at(3600)).toBeNull() // a gap of 30 ms is no cut
})

test('where two transitions touch, the later one has begun', () => {
  // The windows are 500 to 1500 and 1500 to 2500. An end is not part of its window, so 1500
  // belongs to the second.
  const clips = [clip('a', 0, 1000, 1000), clip('b', 1000, 1000, 1000), clip('c', 2000, 1000)]
  expect(activeTransition(clips, 1499)?.to.id).toBe('b')
  expect(activeTransition(clips, 1500)).toMatchObject({ to: { id: 'c' }, progress: 0 })
})

// Progress outside 0 to 1 is clamped, and an unknown type cross-fades. For the zoom at 0.25, half
// of the picture is still shown, hence a scale of 2.
test.each([
  { type: 'fade', p: 0.3, look: { from: { opacity: 1 }, to: { opacity: 0.3 } } },
  { type: 'made up later', p: 1.3, look: { from: { opacity: 1 }, to: { opacity: 1 } } },
  { type: 'fade-black', p: 0.5, look: { from: { opacity: 0 }, to: { opacity: 0 } } },
  { type: 'fade-black', p: 0.75, look: { from: { opacity: 0 }, to: { opacity: 0.5 } } },
  { type: 'flash', p: 0.5, look: { to: { opacity: 1 }, veil: { color: '#ffffff', opacity: 1 } } },
  {
    type: 'slide-left',
    p: 0.25,
    look: { from: { transform: 'translateX(-25.000%)' }, to: { transform: 'translateX(75.000%)' } },
  },
  { type: 'wipe-up', p: 0.25, look: { to: { clipPath: 'inset(75.000% 0 0 0)' } } },
  { type: 'circle-close', p: 0.25, look: { incomingBelow: true, to: { opacity: 1 } } },
  { type: 'zoom-in', p: 0.25, look: { from: { transform: 'scale(2.0000)' }, to: { opacity: 0 } } },
  { type: 'pixelize', p: 0.5, look: { pixelPct: 6 } },
  { type: 'pixelize', p: -0.2, look: { pixelPct: 0 } },
])('$type at $p', ({ type, p, look }) => {
  // Only the listed fields are compared; defaults beside them go unchecked.
  expect(transitionStyles(type, p)).toMatchObject(look)
})

// A clip that already has an element stays there, and a newcomer takes the other: with 3 and 1
// loaded, clip 2 replaces 3.
test('a clip keeps the element that shows it', () => {
  expect(assignMediaRoles(undefined, '1', null)).toEqual({ a: '1', b: null })
  expect(assignMediaRoles({ a: '1', b: null }, '1', '2')).toEqual({ a: '1', b: '2' })
  expect(assignMediaRoles({ a: '1', b: '2' }, '2', null)).toEqual({ a: null, b: '2' })
  expect(assignMediaRoles({ a: '3', b: '1' }, '1', '2')).toEqual({ a: '2', b: '1' })
})
