/*
 * Runs one download at a time and turns its events into the text of a toast. `downloadingId` is
 * the lock, held from the start until the result is in. `download` outlives it: a finished or
 * failed toast stays until its timer runs out or the file is revealed, while a cancelled one goes
 * at once. Revealing uses the shell for files on this device and an event for cloud files.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { localMediaUrl } from '../../model/media'
import type { ShelfItem } from '../../model/types'
import { formatByteCount } from '../../preview/controls/device/byteCount'
import { currentEditorShell } from '../../services/editorShell'
import type { EditorContext } from '../editorContext'
import { downloadMediaItem } from '../media/downloadMedia'

export interface DownloadToast {
  phase: 'preparing' | 'downloading' | 'done' | 'failed'
  text: string
  detail: string
  /** Null while not known. */
  percent: number | null
  path: string | null
}

const SHOWN_MS = 6000

/** Saves media on this device, one at a time, and shows where files are. */
export function useMediaDownload({ props, emit, showToast }: EditorContext) {
  const download = shallowRef<DownloadToast | null>(null)
  const downloadingId = shallowRef<string | null>(null)
  let hiding: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(hiding))

  // Merges a change into the toast on show, so fields that are left out keep their value; the
  // defaults apply when there is no toast.
  function show(change: Partial<DownloadToast>): void {
    const shown = download.value ?? { phase: 'preparing', text: '', detail: '', percent: null, path: null }
    download.value = { ...shown, ...change }
  }

  async function startMediaDownload(item: ShelfItem): Promise<void> {
    if (downloadingId.value) return showToast('A download is already running — one at a time.', 'warning')
    const name = item.label || 'media'
    const asksWhere = Boolean(currentEditorShell()?.downloadToDevice)
    // The timer of the previous toast would otherwise clear the new one in the middle of its
    // download.
    clearTimeout(hiding)
    downloadingId.value = item.orgFileId
    download.value = {
      phase: 'preparing',
      text: `Preparing download — ${name}`,
      detail: asksWhere ? 'Asking where to save it…' : 'Fetching the file…',
      percent: null,
      path: null,
    }
    // Only `choosing` and `downloading` are used here. The end is drawn from the result instead,
    // which also carries the path and the error.
    const result = await downloadMediaItem(item, props.orgId, ({ phase, received, total }) => {
      if (phase === 'choosing') show({ detail: 'Choose where to save it' })
      if (phase !== 'downloading') return
      // Missing or zero amounts drop out, so with an unknown total the detail shows the received
      // amount alone.
      const amounts = [received, total].flatMap(bytes => (bytes ? formatByteCount(bytes) : []))
      // With 50 of 200 bytes received the percentage is 25; without a total it is null, which
      // stands for unknown.
      show({
        phase,
        text: `Downloading ${name}`,
        percent: received && total ? Math.round((received / total) * 100) : null,
        detail: received ? amounts.join(' of ') : '',
      })
    })
    // Failures get here too, because `downloadMediaItem` returns them as a result. If it rejected,
    // the lock would stay set and block later downloads.
    downloadingId.value = null
    if (result.outcome === 'cancelled') return void (download.value = null)
    if (result.outcome === 'failed') {
      const detail = result.error ?? ''
      show({ phase: 'failed', text: `Could not download ${name}`, detail, percent: null })
    } else {
      // The first group is greedy and splits at the last slash or backslash: `/films/trip/sea.mp4`
      // gives `/films/trip` and `sea.mp4`. Without a separator both stay empty and the text shows
      // the whole path.
      const [, folder = '', fileName = ''] = /^(.*)[/\\](.*)$/.exec(result.path ?? '') ?? []
      // No path means that the page handed the file to the browser, whose saving can't be followed
      // from here, hence the wording `Downloading` in a finished toast.
      show({
        phase: 'done',
        percent: 100,
        path: result.path ?? null,
        text: result.path ? `Saved ${fileName || result.path}` : `Downloading ${name}`,
        detail: result.path ? folder : 'Your browser is saving it',
      })
    }
    hiding = setTimeout(() => (download.value = null), SHOWN_MS)
  }

  function revealDownloadedFile(): void {
    const path = download.value?.path
    if (path) void currentEditorShell()?.revealInFolder?.({ path })
    download.value = null
  }

  async function revealMediaItem({ orgFileId }: ShelfItem): Promise<void> {
    const url = localMediaUrl(orgFileId)
    if (url) {
      const isThere = await currentEditorShell()?.revealInFolder?.({ url })
      // Compared with `false` exactly, since without a shell the answer is undefined and no
      // warning is due.
      if (isThere === false) showToast('That file is not where it was.', 'warning')
    } else if (!orgFileId.includes(':')) emit('reveal-cloud-file', orgFileId)
  }

  const canReveal = computed(() => Boolean(download.value?.path && currentEditorShell()?.revealInFolder))
  return { download, downloadingId, canReveal, startMediaDownload, revealDownloadedFile, revealMediaItem }
}
