/*
 * Follows one video element through the pool of spares, with a set standing in for the sound
 * output's knowledge of which elements it processes.
 */
import { expect, test } from 'vitest'
import { plainSound } from '../soundOutput'
import { createSpareElements } from './spareElements'

test('an element whose sound is processed is used again, except for a source that would fall silent', () => {
  const routed = new Set<HTMLMediaElement>()
  const spares = createSpareElements({
    ...plainSound,
    isRouted: element => routed.has(element),
    suits: (element, url) => !routed.has(element) || url.startsWith('tovu-local:'),
    unrouteElement: element => void routed.delete(element),
  })
  const first = spares.take('video', 'tovu-local://a')
  first.src = 'tovu-local://a'
  routed.add(first)
  spares.keep(first)
  expect(first.hasAttribute('src')).toBe(false)

  // Wrong kind, then a source that a routed element doesn't suit: both leave the spare in the pool
  // for the third call, which takes it out, so the fourth gets a new one.
  expect(spares.take('audio', 'tovu-local://b')).not.toBe(first)
  expect(spares.take('video', 'https://cloud.test/b')).not.toBe(first)
  expect(spares.take('video', 'tovu-local://b')).toBe(first)
  expect(spares.take('video', 'tovu-local://c')).not.toBe(first)

  spares.keep(first)
  routed.clear() // the page's output was rebuilt
  expect(spares.take('video', 'tovu-local://d')).not.toBe(first)
})
