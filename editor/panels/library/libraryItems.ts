import type { ShelfItem } from '../../model/types'
import type { MusicTrack } from '../../services/contentApi'
import type { MediaTransfer } from '../../services/project/sessionState'

/** An entry of the project's media, with what the open editor knows of it. */
export interface LibraryItem extends ShelfItem {
  /** The file is no longer where it was. */
  missing?: boolean
  sizeBytes?: number
}

/** A file that is still being added. */
export interface PendingMediaEntry {
  key: string
  name: string
}

export type MediaUploadState = Pick<MediaTransfer, 'percent' | 'status' | 'error'>

/** What a dragged library item carries, as JSON text. */
export type LibraryDragData =
  | { kind: 'file'; media: LibraryItem }
  | { kind: 'music'; track: MusicTrack }
  | { kind: 'ai'; aiKind: 'video' | 'image' | 'voice' }

let dragged: LibraryDragData | null = null
/** What is being dragged out of the library; the browser tells that only once it is dropped. */
export const draggedLibraryItem = () => dragged

export function startLibraryDrag({ dataTransfer, target }: DragEvent, data: LibraryDragData): void {
  if (!dataTransfer) return
  dragged = data
  target?.addEventListener('dragend', () => (dragged = null), { once: true })
  dataTransfer.setData('application/x-tovu-editor', JSON.stringify(data))
  dataTransfer.effectAllowed = 'copy'
}

/** Footage on this device that the server has never seen. */
export const isLocalMedia = ({ orgFileId }: LibraryItem) => orgFileId.startsWith('local:')

export interface MediaBadge {
  text: string
  icon: string
  hint?: string
  tone?: 'warning' | 'danger'
  /** True of most files: the text shows while the pointer is on the card. */
  quiet?: boolean
  /** Fills a bar. */
  percent?: number
}

/** The one thing to know about where a file is; nothing for a file in the cloud. */
export function mediaBadge(
  item: LibraryItem,
  upload: MediaUploadState | undefined,
  { canPickLocal, canUpload }: { canPickLocal: boolean; canUpload: boolean },
): MediaBadge | null {
  const isLocal = isLocalMedia(item)
  if (item.missing && isLocal && !canPickLocal) {
    return {
      text: 'Other device',
      icon: 'mdi-laptop-off',
      hint: 'Added from a computer that kept the footage local. Open the project there to upload it.',
    }
  }
  if (item.missing) return { text: 'Missing', icon: 'mdi-file-alert-outline', tone: 'danger' }
  if (upload?.status === 'uploading') {
    const percent = Math.round(upload.percent)
    return {
      text: `${percent}%`,
      icon: 'mdi-cloud-upload-outline',
      hint: `Uploading to the cloud — ${percent}%`,
      percent,
    }
  }
  if (upload?.status === 'failed') {
    return {
      text: 'Not uploaded',
      icon: 'mdi-cloud-alert-outline',
      hint: `Didn’t upload — ${upload.error || 'try again from the status menu'}`,
      tone: 'warning',
    }
  }
  if (!isLocal) return null
  return {
    text: 'This device',
    icon: 'mdi-laptop',
    quiet: true,
    hint: `On this device only — never uploaded. Not available on other devices or cloud renders.${canUpload ? ' Right-click to upload.' : ''}`,
  }
}

export function missingHint(item: LibraryItem, canPickLocal: boolean): string {
  return isLocalMedia(item) && !canPickLocal
    ? 'This file lives on another computer. Open the project there and make it a cloud project.'
    : 'This file isn’t where it was. Put it back, or reconnect the drive it lives on.'
}

/** As the system calls its own file browser. */
export function libraryRevealLabel(platform: string): string {
  if (/mac/i.test(platform)) return 'Show in Finder'
  return /win/i.test(platform) ? 'Show in Explorer' : 'Show in file manager'
}
