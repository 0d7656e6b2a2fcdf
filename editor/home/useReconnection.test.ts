/*
 * Runs the reconnection against a stubbed folder listing and fake timers, to show that a 503 keeps
 * it asking and a 200 leads to one refresh.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { installEditorShell } from '../services/editorShell'
import { FilesApi } from '../services/filesApi'
import { useReconnection } from './useReconnection'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a server that only says that it is not ready is asked again', async () => {
  vi.useFakeTimers()
  const connection = { apiBase: 'http://localhost:1', orgId: 'w1' }
  installEditorShell({ platform: 'desktop', capabilities: {}, connection })
  const answer = (status: number) => ({ data: null, status, error: null })
  const ask = vi.spyOn(FilesApi, 'listFolders').mockResolvedValue(answer(503))
  const refresh = vi.fn(() => Promise.resolve())
  // The watcher belongs to this scope, so stopping it at the end also clears the interval.
  const scope = effectScope()
  scope.run(() => useReconnection({ offline: ref(true), refresh }))
  // Asking every five seconds makes two calls in ten.
  await vi.advanceTimersByTimeAsync(10_000)
  expect([ask.mock.calls.length, refresh.mock.calls.length]).toEqual([2, 0])
  ask.mockResolvedValue(answer(200))
  await vi.advanceTimersByTimeAsync(5000)
  expect(refresh).toHaveBeenCalledTimes(1)
  scope.stop()
})
