/*
 * Checks the capture calls against a fake platform with a fixed list of sources. The tests go
 * through `answers` as a page would, then through `take` as a recording would, and look at how the
 * choice kept by the first shapes what the second returns. The audio rules are tried with plain
 * kernel numbers, so no real system is asked.
 */
import { expect, test } from 'vitest'
import type { AppWindow } from '../platform/types'
import { CaptureSources, systemAudioSupport, type CapturePlatform } from './captureSources'

const window = {} as AppWindow
/**
 * The blank name of the third keeps it out of the listing, so only one window is ever expected
 * there.
 */
const sources = [
  { id: 'window:7', name: 'Notes' },
  { id: 'screen:1', name: 'Screen 1' },
  { id: 'window:8', name: ' ' },
]
const platform: CapturePlatform = {
  refusal: () => null,
  systemAudio: () => ({ ok: true }),
  sources: async kinds => sources.filter(({ id }) => kinds.some(kind => id.startsWith(kind))),
}

// Unknown kinds are dropped, and when none is left both kinds count as wanted. The expected order
// is that of `sources`, not of the request.
test.each([
  [undefined, ['window', 'screen']],
  [['window', 'camera'], ['window']],
  [['camera'], ['window', 'screen']],
])('asked for %j, it lists %j', async (types, kinds) => {
  const listed = await new CaptureSources(platform).answers['tovu:capture-sources'](window, types)
  expect(listed.map(source => source.kind)).toEqual(kinds)
})

test('a choice serves one recording; a source that is gone gives way to the first screen', async () => {
  const capture = new CaptureSources(platform)
  const prepare = capture.answers['tovu:prepare-capture']
  expect(await prepare(window, { sourceId: 'window:7', systemAudio: true })).toEqual({
    ok: true,
    systemAudio: true,
  })
  expect(await capture.take(window, true)).toEqual({ sourceId: 'window:7', systemAudio: true })
  // The first `take` used up the choice, and with it the consent to audio.
  expect(await capture.take(window, true)).toEqual({ sourceId: 'screen:1', systemAudio: false })
  await prepare(window, { sourceId: 'window:9', systemAudio: true })
  // `window:9` is not among the sources, and audio stays off because this recording didn't ask for
  // it.
  expect(await capture.take(window, false)).toEqual({ sourceId: 'screen:1', systemAudio: false })
})

test('without permission nothing is listed or prepared, and the reason is given', async () => {
  const { answers } = new CaptureSources({ ...platform, refusal: () => 'Not allowed.' })
  expect(await answers['tovu:capture-sources'](window)).toEqual([])
  expect(await answers['tovu:prepare-capture'](window, {})).toEqual({
    ok: false,
    systemAudio: false,
    reason: 'Not allowed.',
  })
})

test('device audio that cannot be recorded leaves the picture', async () => {
  // The leading 21 is below the 22 that macOS 13 reports.
  const old = () => systemAudioSupport('darwin', '21.6.0')
  const { answers } = new CaptureSources({ ...platform, systemAudio: old })
  const answer = await answers['tovu:prepare-capture'](window, { systemAudio: true })
  expect(answer).toEqual({
    ok: true,
    systemAudio: false,
    reason: 'Recording device audio needs macOS 13 or later.',
  })
  expect(systemAudioSupport('darwin', '22.1.0').ok).toBe(true)
  expect([true, false].map(served => systemAudioSupport('linux', '6.1', served).ok)).toEqual([true, false])
})
