import { ApiHandler } from './apiHandler'
import { apiPath } from './apiPath'
import type { ApiResponse } from './apiResponse'
import { unwrapped } from './unwrapped'

/** A social account that the workspace can publish to. */
export interface ContentDestination {
  id: string
  /** "youtube", "instagram", … */
  platform: string
  name: string
  healthStatus?: string
  lastError?: string | null
  capabilities?: unknown
}

export interface MusicProvider {
  key: string
  label: string
  license?: string
  licenseUrl?: string
  attributionRequired?: boolean
  trackCount?: number
}

export interface MusicTrack {
  trackId: string
  name: string
  artist?: string
  moods?: string[]
  tags?: string[]
  provider?: string
  durationSeconds?: number
  bpm?: number
  license?: string
  licenseUrl?: string
  /** The credit text that must accompany the track. */
  attribution?: string
  streamUrl?: string
}

interface MusicTrackPage {
  tracks: MusicTrack[]
  /** Asks for the next page; null on the last. */
  nextCursor: string | null
  /** False when the caller has to apply search, mood and provider itself. */
  serverFiltered: boolean
}

interface MusicQuery {
  q?: string
  mood?: string
  provider?: string
  limit?: number
  cursor?: string | null
}

type Answer<T> = Promise<ApiResponse<T>>
type TrackListBody = MusicTrack[] | { tracks?: MusicTrack[]; nextCursor?: string | null }

const root = (org: string) => apiPath`/organizations/${org}/content`

/** Where a track without a `streamUrl` is fetched from. */
export const musicStreamPath = (org: string, trackId: string) =>
  apiPath`/organizations/${org}/content/music-tracks/${trackId}/stream`

/** Publishing destinations, the music library and the media of posts. */
export const ContentApi = {
  listDestinations: (org: string): Answer<ContentDestination[]> =>
    unwrapped(ApiHandler.get(`${root(org)}/destinations`)),

  /** The person is sent to `authorizeUrl`, and from there back to `returnTo`. */
  startOAuth: (org: string, platform: string, returnTo?: string): Answer<{ authorizeUrl: string }> => {
    const query = returnTo ? `?returnTo=${encodeURIComponent(returnTo)}` : ''
    return unwrapped(ApiHandler.get(root(org) + apiPath`/destinations/${platform}/oauth/start` + query))
  },

  disconnectDestination: (org: string, destinationId: string): Answer<unknown> =>
    unwrapped(ApiHandler.delete(root(org) + apiPath`/destinations/${destinationId}`)),

  listMusicProviders: (org: string): Answer<MusicProvider[]> =>
    unwrapped(ApiHandler.get(`${root(org)}/music-providers`)),

  /** A text is taken as the mood. */
  async listMusicTracks(org: string, options: string | MusicQuery = {}): Answer<MusicTrackPage> {
    const query: MusicQuery = typeof options === 'string' ? { mood: options } : options
    const parameters = new URLSearchParams({ v: '2' })
    for (const key of ['q', 'mood', 'provider', 'limit', 'cursor'] as const) {
      const value = query[key]
      if (value) parameters.append(key, String(value))
    }
    const answer = await unwrapped<TrackListBody>(ApiHandler.get(`${root(org)}/music-tracks?${parameters}`))
    return { ...answer, data: answer.data && asPage(answer.data) }
  },

  getMusicTrack: (org: string, trackId: string): Answer<MusicTrack> =>
    unwrapped(ApiHandler.get(root(org) + apiPath`/music-tracks/${trackId}`)),

  musicStreamPath,

  replaceVariantMedia: (
    org: string,
    variantId: string,
    body: { oldOrgFileId: string; newOrgFileId: string },
  ): Answer<unknown> =>
    unwrapped(ApiHandler.put(root(org) + apiPath`/variants/${variantId}/media/replace`, body)),
}

/** Some servers answer their whole library as a bare list. */
function asPage(body: TrackListBody): MusicTrackPage {
  if (Array.isArray(body)) return { tracks: body, nextCursor: null, serverFiltered: false }
  return { tracks: body.tracks ?? [], nextCursor: body.nextCursor ?? null, serverFiltered: true }
}
