import type { Ref } from 'vue'
import type { MusicProvider, MusicTrack } from '../../../services/contentApi'

export interface MusicLicence {
  label: string
  url: string | null
  /** The text that must accompany the track. */
  credit: string | null
}

/** The host's tracks: fetched in pages, searched by the server where it can. */
export interface MusicLibrary {
  providers: Readonly<Ref<readonly MusicProvider[]>>
  /** Every track loaded so far. */
  tracks: Readonly<Ref<readonly MusicTrack[]>>
  /** Those that pass the search and the filters. */
  visible: Readonly<Ref<readonly MusicTrack[]>>
  search: Readonly<Ref<string>>
  mood: Readonly<Ref<string>>
  loading: Readonly<Ref<boolean>>
  loadingMore: Readonly<Ref<boolean>>
  hasMore: Readonly<Ref<boolean>>
  error: Readonly<Ref<string | null>>
  setSearch(text: string): void
  setMood(mood: string): void
  loadMore(): Promise<void>
  /** For when somebody looks at the music again. */
  refresh?(): Promise<void>
  licenceOf(track: MusicTrack): MusicLicence | null
}
