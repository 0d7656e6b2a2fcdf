import { computed, nextTick, type ComputedRef } from 'vue'
import { journalRealId } from './journal/uploadJournal'
import type { MediaTransfer, PageState } from './sessionState'
import { StoredList } from './storedList'

/** The file that a placeholder became. A project whose page died before the next save still names the placeholder. */
interface SettledPlaceholder {
  placeholderId: string
  orgFileId: string
}

const settled = new StoredList<SettledPlaceholder>(
  'tovu-mallo-settled-media-v1',
  (value): value is SettledPlaceholder =>
    typeof value.placeholderId === 'string' && typeof value.orgFileId === 'string',
)
const settledKept = 500

/** Uploads of media that clips already use, and the ids they end with. */
export class MediaTransfers {
  readonly uploadsInFlight: ComputedRef<MediaTransfer[]>
  readonly uploadsFailed: ComputedRef<MediaTransfer[]>
  private readonly realIds = new Map<string, string>()
  private readonly retries = new Map<string, () => void>()

  constructor(
    private readonly state: PageState,
    /** Saves wait for uploads, so that they name the real files. */
    private readonly onSettled: () => void,
  ) {
    const transfers = state.mediaTransfers
    this.uploadsInFlight = computed(() =>
      transfers.value.filter(({ id, status }) => status === 'uploading' && !isOnDevice(id)),
    )
    this.uploadsFailed = computed(() => transfers.value.filter(transfer => transfer.status === 'failed'))
  }

  begin({ placeholderId, name }: { placeholderId: string; name: string }): void {
    this.state.mediaTransfers.value = [
      ...this.others(placeholderId),
      { id: placeholderId, name, percent: 0, status: 'uploading', error: null },
    ]
  }

  report(id: string, percent: number): void {
    this.patch(id, { percent })
  }

  complete(id: string, orgFileId: string): void {
    this.realIds.set(id, orgFileId)
    if (!isOnDevice(id))
      settled.write([...settled.read(), { placeholderId: id, orgFileId }].slice(-settledKept))
    if (!this.unfinished(id)) return
    this.patch(id, { status: 'done', percent: 100, error: null, orgFileId })
    this.retries.delete(id)
    this.state.mediaIdSwap.value = { from: id, to: orgFileId }
    void nextTick(this.onSettled) // the editor puts the real id into its clips first
  }

  fail(id: string, reason: string): void {
    const transfer = this.unfinished(id)
    if (!transfer) return
    this.patch(id, { status: 'failed', error: reason })
    this.state.mediaBroken.value = { placeholderId: id, fileName: transfer.name, reason }
    this.onSettled()
  }

  /** Restarts that failed upload, or every one. */
  retry(id?: string): void {
    for (const transfer of this.uploadsFailed.value) {
      const restart = this.retries.get(transfer.id)
      if (!restart || (id !== undefined && transfer.id !== id)) continue
      this.patch(transfer.id, { status: 'uploading', percent: 0, error: null })
      restart()
    }
  }

  onRetry(id: string, restart: (() => void) | null): void {
    if (restart) this.retries.set(id, restart)
    else this.retries.delete(id)
  }

  /** The cloud file that a placeholder became, in this page or an earlier one. */
  realIdFor(id: string): string | undefined {
    return (
      this.realIds.get(id) ??
      (isOnDevice(id) ? journalRealId(id.slice('local:'.length)) : undefined) ??
      settled.read().find(known => known.placeholderId === id)?.orgFileId
    )
  }

  dismiss(id: string): void {
    this.state.mediaTransfers.value = this.others(id)
    this.retries.delete(id)
  }

  /** Media on this device belongs to the project that used it; uploads go on whatever is open. */
  forgetDeviceMedia(): void {
    this.state.mediaTransfers.value = this.state.mediaTransfers.value.filter(({ id }) => !isOnDevice(id))
    for (const known of [this.realIds, this.retries]) {
      for (const id of [...known.keys()].filter(isOnDevice)) known.delete(id)
    }
  }

  private unfinished(id: string): MediaTransfer | undefined {
    return this.state.mediaTransfers.value.find(transfer => transfer.id === id && transfer.status !== 'done')
  }

  private others(id: string): MediaTransfer[] {
    return this.state.mediaTransfers.value.filter(transfer => transfer.id !== id)
  }

  private patch(id: string, fields: Partial<MediaTransfer>): void {
    this.state.mediaTransfers.value = this.state.mediaTransfers.value.map(transfer =>
      transfer.id === id ? { ...transfer, ...fields } : transfer,
    )
  }
}

function isOnDevice(id: string): boolean {
  return id.startsWith('local:')
}
