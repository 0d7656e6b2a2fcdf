/*
 * Drives the preview player with a stub audio element and with address lookups that the test
 * answers by hand, in an order it chooses. Sound never starts by itself: a test calls `onplaying`
 * to simulate it, or lets the fake clock run out.
 */
import { expect, test, vi } from 'vitest'
import { fakeTimers } from '../testing/openEditor'
import { createTrackPreviewPlayer } from './trackPreview'

function player() {
  fakeTimers()
  // Holds the resolver of a pending lookup by track id until `answer` calls it.
  const answers = new Map<string, (url: string | null) => void>()
  const audio = {
    play: vi.fn(() => Promise.resolve()),
    pause: vi.fn(),
    src: '',
  } as unknown as HTMLAudioElement
  const notify = vi.fn()
  const preview = createTrackPreviewPlayer({
    resolve: id => new Promise(resolve => answers.set(id, resolve)),
    notify,
    createAudio: () => audio,
  })
  const answer = async (id: string, url: string | null) => {
    answers.get(id)?.(url)
    // Advancing by zero lets the promise steps behind the answer run before the state is looked
    // at.
    await vi.advanceTimersByTimeAsync(0)
  }
  const state = () => [preview.loadingTrackId.value, preview.playingTrackId.value]
  return { ...preview, audio, notify, answer, state }
}

test('only the track asked for last is heard', async () => {
  const { toggle, answer, state, audio } = player()
  void toggle('a')
  void toggle('b')
  await answer('b', 'https://b')
  // This answer belongs to the request that `b` replaced, so it must not touch the source.
  await answer('a', 'https://a')
  expect(audio.src).toBe('https://b')
  audio.onplaying?.(new Event('playing'))
  expect(state()).toEqual([null, 'b'])
  void toggle('b')
  expect(state()).toEqual([null, null])
})

test('a track that does not start is told of', async () => {
  const { toggle, answer, state, notify } = player()
  void toggle('a')
  await answer('a', null)
  void toggle('b')
  await answer('b', 'https://b')
  // `play` resolves but `onplaying` is not called, so the default start timeout of 20 seconds
  // expires.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(notify.mock.calls).toEqual([['Preview unavailable'], ['That preview did not start']])
  expect(state()).toEqual([null, null])
})
