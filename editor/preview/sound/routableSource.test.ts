/*
 * Checks which addresses count as routable: the page's own and blobs do, local media only with
 * `crossOrigin` set.
 */
import { expect, test } from 'vitest'
import { isRoutableSource } from './routableSource'

test.each([
  { src: 'blob:http://app.localhost/1', routable: true },
  { src: '/sounds/click.wav', routable: true },
  { src: 'http://media.localhost/grant', crossOrigin: 'anonymous', routable: true },
  { src: 'http://media.localhost/grant', routable: false },
  { src: 'https://music.example/song.mp3', crossOrigin: 'anonymous', routable: false },
  { src: 'http://[', routable: false },
])('$src with $crossOrigin can be processed: $routable', ({ src, crossOrigin, routable }) => {
  const element = document.createElement('audio')
  if (crossOrigin) element.crossOrigin = crossOrigin
  // `currentSrc` is still empty right after this, so the check reads the attribute, relative or
  // malformed as written.
  element.setAttribute('src', src)
  expect(isRoutableSource(element)).toBe(routable)
})
