/*
 * Holds the music of one workspace: pages of tracks, the filters on them, their providers and the
 * URLs for playing them. Every track request goes through fetchPage, which numbers it, so that an
 * answer overtaken by a newer request is dropped. load() asks only when the workspace has changed
 * or the last first page failed, refresh() asks again, and loadMore() follows the cursor. Filters
 * reach the server after a short pause; where the server did not filter, the visible list is
 * filtered here.
 */
import { computed, ref, shallowRef, type Ref } from 'vue'
import { ContentApi, musicStreamPath, type MusicProvider, type MusicTrack } from '../../services/contentApi'
import type { MusicLibrary, MusicLicence } from '../../panels/library/music/musicLibrary'
import { useEditorMedia } from '../../services/editorMedia'
import { onSessionRenewed } from '../../services/project/onSessionRenewed'

/**
 * Also the longest list that refresh() will replace.
 */
const pageSize = 200
const filterPauseMs = 300

/** The tracks that a workspace may use, fetched in pages as the person searches. */
export function useMusicLibrary(orgId: Readonly<Ref<string | null>>) {
  const providers = shallowRef<MusicProvider[]>([])
  const tracks = shallowRef<MusicTrack[]>([])
  const search = ref('')
  const mood = ref('')
  const provider = ref('')
  const loading = ref(false)
  const loadingMore = ref(false)
  const error = ref<string | null>(null)

  // Where the next page begins; null when there is none.
  const cursor = ref<string | null>(null)
  const isServerFiltered = ref(false)
  // The workspace whose first page is loaded. Null after a failure or a reset, which makes load()
  // ask again.
  let loadedFor: string | null = null
  // Until the first request a filter is only stored, and that request takes it along.
  let hasAsked = false
  let request = 0
  let filterTimer: ReturnType<typeof setTimeout> | undefined
  // Keeps tracks of earlier searches too, so one that has left the list can still be found by its
  // id.
  const index = new Map<string, MusicTrack>()
  const urls = new Map<string, string>()

  async function fetchPage({ isMore = false, isAgain = false } = {}): Promise<void> {
    const org = orgId.value
    if (!org) return
    hasAsked = true
    const mine = ++request
    // Both flags are set each time, so a new search also ends the loading state of a further page
    // it overtakes.
    loadingMore.value = isMore
    loading.value = !isMore
    error.value = null
    const { data } = await ContentApi.listMusicTracks(org, {
      q: search.value.trim(),
      mood: mood.value,
      provider: provider.value,
      limit: pageSize,
      cursor: isMore ? cursor.value : null,
    }).catch(() => ({ data: undefined }))
    // The flags belong to the newer request now, so nothing may be touched here.
    if (mine !== request) return // a newer question has been asked
    loading.value = loadingMore.value = false
    if (!data) {
      if (!isMore) loadedFor = null // the next chance to ask counts
      // A failed refresh stays silent as long as there is something to show.
      if (isAgain && tracks.value.length > 0) return
      error.value = 'The music library could not be reached.'
      if (!isMore) tracks.value = []
      return
    }
    for (const track of data.tracks) index.set(track.trackId, track)
    tracks.value = isMore ? [...tracks.value, ...data.tracks] : data.tracks
    cursor.value = data.nextCursor
    isServerFiltered.value = data.serverFiltered
    loadedFor = org
  }

  /** Fetches the first page, unless it is there. */
  async function load(): Promise<void> {
    if (loadedFor !== orgId.value) await fetchFirst()
  }

  /**
   * Fetches it again: songs may have come, or the library can be reached again. A longer list keeps its place, and a
   * list that can't be had anew stays.
   */
  async function refresh(): Promise<void> {
    // With 200 tracks or fewer the first page replaces the list whole; with 201 the later pages
    // would be lost.
    if (!loading.value && tracks.value.length <= pageSize) await fetchFirst({ isAgain: true })
  }
  onSessionRenewed(() => error.value && refresh())

  async function fetchFirst(options?: { isAgain: boolean }): Promise<void> {
    const org = orgId.value
    // Not awaited: the tracks need not wait for the providers, and if these fail the earlier ones
    // stay.
    if (org && loadedFor !== org) void loadProviders(org)
    await fetchPage(options)
  }

  async function loadProviders(org: string): Promise<void> {
    const { data } = await ContentApi.listMusicProviders(org).catch(() => ({ data: undefined }))
    if (data) providers.value = data
  }

  async function loadMore(): Promise<void> {
    if (cursor.value && !loading.value && !loadingMore.value) await fetchPage({ isMore: true })
  }

  // The cursor goes at once, so no further page of the old filter can be asked for during the
  // pause. Each call restarts the timer, and the request reads the filters when it fires.
  const setter = (filter: Ref<string>) => (value: string) => {
    filter.value = value
    cursor.value = null
    if (!hasAsked) return
    clearTimeout(filterTimer)
    filterTimer = setTimeout(() => void fetchPage(), filterPauseMs)
  }

  // All filters must hold, and an empty one lets everything through. The search looks for part of
  // the name, the artist or a tag.
  function passes(track: MusicTrack): boolean {
    const wanted = search.value.trim().toLowerCase()
    const words = [track.name, track.artist ?? '', ...(track.tags ?? [])]
    return (
      (!mood.value || (track.moods ?? []).includes(mood.value)) &&
      (!provider.value || (track.provider ?? '') === provider.value) &&
      (!wanted || words.some(word => word.toLowerCase().includes(wanted)))
    )
  }

  const providerOf = (track: MusicTrack) =>
    (track.provider && providers.value.find(({ key }) => key === track.provider)) || null

  async function resolveTrackUrl(trackId: string): Promise<string | null> {
    const org = orgId.value
    if (!org) return null
    const known = urls.get(trackId)
    if (known) return known
    const path = index.get(trackId)?.streamUrl || musicStreamPath(org, trackId)
    const url = await useEditorMedia().streamToBlob(path)
    // A failure is not remembered, so the next call tries again.
    if (url) urls.set(trackId, url)
    return url
  }

  return {
    providers,
    tracks,
    search,
    mood,
    provider,
    loading,
    loadingMore,
    error,
    visible: computed(() => (isServerFiltered.value ? tracks.value : tracks.value.filter(passes))),
    moods: computed(() => [...new Set(tracks.value.flatMap(track => track.moods ?? []))].sort()),
    hasMore: computed(() => cursor.value !== null),
    load,
    refresh,
    loadMore,
    providerOf,
    resolveTrackUrl,
    setSearch: setter(search),
    setMood: setter(mood),
    setProvider: setter(provider),
    trackById: (trackId: string) => index.get(trackId) ?? null,

    licenceOf(track: MusicTrack): MusicLicence | null {
      const source = providerOf(track)
      // The track's own licence comes before that of its provider; without either there is none to
      // show.
      const label = track.license || source?.license
      if (!label) return null
      const url = track.licenseUrl || source?.licenseUrl || null
      return { label, url, credit: track.attribution || null }
    },

    /** The editor has closed, and its media with it. The next project may find new tracks. */
    reset(): void {
      urls.clear()
      loadedFor = null
    },
  } satisfies MusicLibrary & Record<string, unknown>
}
