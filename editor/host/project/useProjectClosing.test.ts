/*
 * Checks that closing a project empties the media cache at once, without waiting for the last
 * save.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { newDevice, openPage } from '../../services/project/testing/device'
import type { ProjectSaving } from './useProjectSaving'

afterEach(() => vi.unstubAllGlobals())

test('a project that is closed gives its media back, also when its last save takes long', async () => {
  const ask = vi.fn(() => Promise.resolve(new Response('film')))
  vi.stubGlobal('fetch', ask)
  await openPage(newDevice(), { apiBase: 'http://cloud.test' })
  const { useProjectClosing } = await import('./useProjectClosing')
  const { fetchMediaBlob } = await import('../../timeline/media/mediaFetch')
  const saving: Partial<ProjectSaving> = {
    isEdited: () => false,
    isSaved: () => true,
    // A save that never ends: whatever is released after it would not be released in this test.
    flush: () => new Promise(() => {}),
  }
  const closing = effectScope().run(() =>
    useProjectClosing({ saving: saving as ProjectSaving, onClosing() {}, onMediaReleased() {} }),
  )
  await fetchMediaBlob('film.mp4')
  await fetchMediaBlob('film.mp4')
  // The second read came from the cache. After closing, the same file is fetched again, which
  // makes two requests.
  expect(ask).toHaveBeenCalledTimes(1)
  closing?.onClosed()
  await fetchMediaBlob('film.mp4')
  expect(ask).toHaveBeenCalledTimes(2)
})
