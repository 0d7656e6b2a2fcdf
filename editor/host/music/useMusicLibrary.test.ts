/*
 * Drives the music library against a stubbed fetch with fake timers, so that the pause after
 * typing and slow answers can be stepped through exactly. Each test sets `answers` to decide what
 * the server says to a track query, and reads in `sent` which queries were made.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { MusicTrack } from '../../services/contentApi'
import { installEditorShell } from '../../services/editorShell'
import { useEditorSession } from '../../services/project/useEditorSession'
import { useMusicLibrary } from './useMusicLibrary'

const track = (trackId: string, fields: Partial<MusicTrack> = {}) => ({ trackId, name: trackId, ...fields })
/**
 * Track queries only; the request for providers is answered before anything is noted.
 */
const sent: URLSearchParams[] = []
/**
 * Null stands for a server error and becomes a 500. Tests swap the function midway to change the
 * server's mind.
 */
let answers: (query: URLSearchParams) => Promise<object | null>

beforeEach(() => {
  vi.useFakeTimers()
  sent.length = 0
  installEditorShell({ platform: 'desktop', connection: { apiBase: 'http://cloud.test' }, capabilities: {} })
  vi.stubGlobal('fetch', async (url: string) => {
    if (url.endsWith('music-providers')) return Response.json([{ key: 'own', license: 'Free' }])
    const query = new URL(url).searchParams
    sent.push(query)
    const answer = await answers(query)
    return answer ? Response.json(answer) : new Response('{}', { status: 500 })
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  installEditorShell(null)
})

test('typing asks the server once, and only the newest answer counts', async () => {
  answers = async query => {
    if (query.get('q') === 'slow') await new Promise(resolve => setTimeout(resolve, 5000))
    return { tracks: [track(query.get('q') ?? 'first')], nextCursor: query.get('cursor') ? null : 'next' }
  }
  const library = useMusicLibrary(ref('org'))
  library.setMood('calm') // nothing is loaded yet: it waits for the first page
  await library.load()
  expect(sent.map(query => query.get('mood'))).toEqual(['calm'])

  library.setSearch('slow')
  // 300 ms is just the pause, so the slow query leaves now and would answer at 5300. The three
  // words typed next share one timer, and quick is asked and answered at 600. The slow answer
  // comes later and must be dropped.
  await vi.advanceTimersByTimeAsync(300)
  for (const text of ['q', 'qu', 'quick']) library.setSearch(text)
  await vi.advanceTimersByTimeAsync(6000)
  expect(sent.map(query => query.get('q'))).toEqual([null, 'slow', 'quick'])
  expect(library.tracks.value).toMatchObject([{ trackId: 'quick' }])
  expect(library.loading.value).toBe(false)

  // A query with a cursor gets no further cursor, so this second page is the last.
  await library.loadMore()
  expect(library.tracks.value).toHaveLength(2)
  expect(library.hasMore.value).toBe(false)
})

test('a plain list is searched here, and a failure keeps what is listed only for a further page', async () => {
  // A bare array instead of an object with tracks: the server has not filtered, so the library
  // does.
  answers = async () => [track('Rain', { tags: ['Ambient'], provider: 'own' }), track('Drums')]
  const library = useMusicLibrary(ref('org'))
  await library.load()
  // No time has passed, so the match is made on the loaded tracks, trimmed and regardless of case,
  // by the tag.
  library.setSearch(' ambient ')
  expect(library.visible.value.map(({ name }) => name)).toEqual(['Rain'])
  expect(library.licenceOf(track('Rain', { provider: 'own' }))).toEqual({
    label: 'Free',
    url: null,
    credit: null,
  })
  expect(library.licenceOf(track('Drums'))).toBeNull()

  answers = async () => null
  await vi.advanceTimersByTimeAsync(300)
  expect(library.error.value).toBe('The music library could not be reached.')
  expect(library.tracks.value).toEqual([])
})

test('after a failure the next search asks again, and so does whoever looks at the music again', async () => {
  answers = async () => null
  const library = useMusicLibrary(ref('org'))
  await library.load()
  expect(library.error.value).not.toBeNull()
  answers = async query => ({ tracks: [track(query.get('q') ?? 'all')], nextCursor: null })
  library.setSearch('rain')
  await vi.advanceTimersByTimeAsync(300)
  expect(library.error.value).toBeNull()
  expect(library.tracks.value).toMatchObject([{ trackId: 'rain' }])

  answers = async () => ({ tracks: [track('rain'), track('uploaded since')], nextCursor: null })
  // This workspace is loaded already, so load() asks nothing and the new upload shows only after
  // refresh().
  await library.load()
  expect(library.tracks.value).toHaveLength(1)
  await library.refresh()
  expect(library.tracks.value).toHaveLength(2)
  answers = async () => null
  await library.refresh()
  expect([library.tracks.value.length, library.error.value]).toEqual([2, null])

  library.setSearch('session ended')
  await vi.advanceTimersByTimeAsync(300)
  expect(library.error.value).not.toBeNull()
  answers = async () => ({ tracks: [track('rain')], nextCursor: null })
  // Renewal refreshes only because an error stands; advancing by 0 ms lets the promises settle.
  useEditorSession().noteSessionRenewed()
  await vi.advanceTimersByTimeAsync(0)
  expect([library.tracks.value.length, library.error.value]).toEqual([1, null])
})
