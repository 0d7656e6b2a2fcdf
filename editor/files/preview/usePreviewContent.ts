/*
 * Fills a set of refs with what the preview of the shown file needs: text, a media address, the
 * cloud's preview or the entries of an archive. A watcher on the file's id clears most of them and
 * starts the loads that fit, side by side. Each run has its own abort signal, which the loads
 * check after waiting and before they write. The object URLs made on the way are revoked when the
 * file changes or the watcher stops. Pictures get no media address here.
 */
import { ref, shallowRef, watch, type Ref } from 'vue'
import { plainText } from '../../../media/plainText'
import { FilesApi } from '../../services/filesApi'
import { useSecureMedia } from '../../services/secureMedia'
import { useActiveOrg } from '../../services/sharedState'
import type { FileManagerFile } from '../fileRecords'
import {
  MAX_MEDIA_PREVIEW_BYTES,
  MAX_TEXT_PREVIEW_BYTES,
  previewExtension,
  previewKind,
  SERVER_PREVIEW_EXTENSIONS,
} from './previewKind'
import { fetchProtected, partReader } from './protectedFile'
import { isServerPreview, type FilePreviewData } from './serverPreview'
import { zipEntries, type ArchiveEntry } from './zipEntries'

/**
 * Applied after sorting, so the first 500 names in order remain, not the first 500 in the archive.
 */
export const MAX_ARCHIVE_ENTRIES = 500

/**
 * Keeps ids of another form from being sent to `getPreview`.
 */
const isUuid = (id: string) => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id)

/** Fetches what the preview of a file needs, each time another file is shown. What comes too late is dropped. */
export function usePreviewContent(shown: Readonly<Ref<FileManagerFile | null>>) {
  const { orgId } = useActiveOrg()
  const { fetchObjectUrl, revokeObjectUrl } = useSecureMedia()

  const serverPreview = shallowRef<FilePreviewData | null>(null)
  /** Null while the archive is being read. */
  const archiveEntries = shallowRef<ArchiveEntry[] | null>(null)
  const text = ref('')
  const textLoading = ref(false)
  const mediaUrl = ref('')
  const mediaLoading = ref(false)

  async function loadServerPreview(file: FileManagerFile, signal: AbortSignal): Promise<void> {
    const hasPreview = SERVER_PREVIEW_EXTENSIONS.has(previewExtension(file.fileName)) && isUuid(file.id)
    if (!hasPreview || !orgId.value) return
    const { data } = await FilesApi.getPreview(orgId.value, file.id)
    const preview = data?.preview
    // `getPreview` is not given the signal, so its answer may come after another file was opened.
    if (signal.aborted || !isServerPreview(preview)) return
    serverPreview.value = preview
    if (preview.kind !== 'zip') return
    // A failure gives an empty list, because null would look as if the archive were still being
    // read.
    const entries = await zipEntries(partReader(file.fileUrl, signal), file.fileSize ?? 0).catch(() => [])
    if (signal.aborted) return
    archiveEntries.value = entries
      .toSorted((first, second) => first.name.localeCompare(second.name))
      .slice(0, MAX_ARCHIVE_ENTRIES)
  }

  async function loadText(file: FileManagerFile, signal: AbortSignal): Promise<void> {
    // An unknown size counts as 0 and is fetched; exactly 1,048,576 bytes still pass.
    if ((file.fileSize ?? 0) > MAX_TEXT_PREVIEW_BYTES) {
      text.value = 'File too large to preview (>1MB). Download to view.'
      return
    }
    textLoading.value = true
    const content = await fetchProtected(file.fileUrl, { signal })
      .then(async answer => (answer.ok ? plainText(new Uint8Array(await answer.arrayBuffer())) : null))
      .catch(() => null)
    // The loading flag may belong to the next file by now, so it is left alone.
    if (signal.aborted) return
    // With `??`, an empty text stays empty instead of being reported as a failure.
    text.value = content ?? 'Unable to load file content.'
    textLoading.value = false
  }

  async function loadMedia(file: FileManagerFile, signal: AbortSignal): Promise<void> {
    const isPdf = previewKind(file) === 'pdf'
    // A PDF is fetched whatever its size. Other media above the limit leave the address empty and
    // the loading flag off.
    if (!isPdf && (file.fileSize ?? 0) > MAX_MEDIA_PREVIEW_BYTES) return
    mediaLoading.value = true
    const fetched = await fetchObjectUrl(file.fileUrl)
    const url = isPdf && fetched ? await asPdf(fetched) : fetched
    // `fetchObjectUrl` can't be aborted from here. A late URL was never stored, so `clear`
    // wouldn't find it and it has to be revoked now.
    if (signal.aborted) return revokeObjectUrl(url)
    mediaUrl.value = url
    mediaLoading.value = false
  }

  /** In a frame, only its type keeps something else that is named ".pdf" from running as a page of ours. */
  async function asPdf(url: string): Promise<string> {
    // Reads the blob back from its own URL; the slice spans all its bytes and changes just the
    // type.
    const bytes = await fetch(url).then(answer => answer.blob())
    revokeObjectUrl(url)
    return URL.createObjectURL(bytes.slice(0, bytes.size, 'application/pdf'))
  }

  function clear(): void {
    revokeObjectUrl(mediaUrl.value)
    mediaUrl.value = ''
    mediaLoading.value = false
    textLoading.value = false
    serverPreview.value = null
    archiveEntries.value = null
  }

  // A new record of the same file, as every listing makes, starts nothing again.
  watch(
    () => shown.value?.id,
    (_, __, onCleanup) => {
      clear()
      const file = shown.value
      if (!file) return
      const request = new AbortController()
      // Runs before the next file's turn and when the watcher stops, so the last object URL is
      // released too.
      onCleanup(() => {
        request.abort()
        clear()
      })
      // Not awaited, so that a slow cloud preview doesn't hold up the text or media below.
      void loadServerPreview(file, request.signal)
      const kind = previewKind(file)
      if (kind === 'markdown' || kind === 'text') void loadText(file, request.signal)
      if (kind === 'pdf' || kind === 'video' || kind === 'audio') void loadMedia(file, request.signal)
    },
    { immediate: true },
  )

  return { serverPreview, archiveEntries, text, textLoading, mediaUrl, mediaLoading }
}
