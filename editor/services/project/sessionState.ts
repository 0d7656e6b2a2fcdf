import type { Ref } from 'vue'
import { useSharedState } from '../sharedState'
import type { LeaseHolder } from '../videoEditorRecords'

/** An upload of media that the project's clips know by a placeholder id until it ends. */
export interface MediaTransfer {
  /** "pending-…" for uploads, "local:…" for media that is safe on this device meanwhile. */
  id: string
  name: string
  percent: number
  status: 'uploading' | 'done' | 'failed'
  error: string | null
  orgFileId?: string
}

interface HeldElsewhere {
  fileId: string
  name: string | null
  holder: LeaseHolder
}

/** A project of which the cloud has only a damaged copy, and this device a good one. */
interface DamagedInCloud {
  fileId: string
  name: string
  savedAtMs: number
}

/** What the page shares whichever project is open: opens under way, uploads, and its counters. */
export interface PageState {
  openStatus: Ref<string | null>
  openProgress: Ref<{ done: number; total: number } | null>
  openingName: Ref<string | null>
  mediaTransfers: Ref<MediaTransfer[]>
  /** The last finished upload; `mediaTransfers` holds them all. */
  mediaIdSwap: Ref<{ from: string; to: string } | null>
  mediaBroken: Ref<{ placeholderId: string; fileName: string; reason: string } | null>
  heldElsewhere: Ref<HeldElsewhere | null>
  damagedInCloud: Ref<DamagedInCloud | null>
  /** The editor runs on behind the home screen. */
  minimized: Ref<boolean>
  filesChangedSignal: Ref<number>
  sessionEpoch: Ref<number>
}

export function pageState(): PageState {
  const shared = <T>(key: string, initial: T): Ref<T> => useSharedState<T>(`tovu-ve-${key}`, () => initial)
  return {
    openStatus: shared<string | null>('open-status', null),
    openProgress: shared<{ done: number; total: number } | null>('open-progress', null),
    openingName: shared<string | null>('opening-name', null),
    mediaTransfers: shared<MediaTransfer[]>('media-transfers', []),
    mediaIdSwap: shared<{ from: string; to: string } | null>('media-swap', null),
    mediaBroken: shared<{ placeholderId: string; fileName: string; reason: string } | null>(
      'media-broken',
      null,
    ),
    heldElsewhere: shared<HeldElsewhere | null>('heldelsewhere', null),
    damagedInCloud: shared<DamagedInCloud | null>('damaged-in-cloud', null),
    minimized: shared('minimized', false),
    filesChangedSignal: shared('fileschanged', 0),
    sessionEpoch: shared('session-epoch', 0),
  }
}
