import { computed, onScopeDispose, reactive, ref, shallowReactive } from 'vue'
import { useEditorAuth } from '../../services/accountSession'
import type { UploadResult } from '../../services/project/uploads/uploadResult'
import { useActiveOrg } from '../../services/sharedState'
import type { UploadEntry } from './uploadEntry'

export type UploadHandler = (
  file: File,
  folder: string | null,
  onProgress: (percent: number) => void,
) => Promise<UploadResult | { success: false; error?: string; retryable?: boolean }>

const DONE_SHOWN_MS = 800
const REFUSAL_SHOWN_MS = 3000

interface Browser {
  /** Path text of the folder on view. */
  folder: () => string | null
  /** Shows the person where the new file is. */
  select: (fileId: string) => void
  /** Lists the files again. */
  refresh: () => unknown
}

interface OwnedUpload extends UploadEntry {
  owner: string
  folder: string | null
  handler: UploadHandler
  /** It has no tile any more, and its person hasn't said yet that they know. */
  isOver: boolean
}

/** Of the whole page: uploads go on while their person looks at something else. */
const entries = ref<OwnedUpload[]>([])
const browsers = shallowReactive(new Set<Browser>())

/** The uploads of whoever is signed in, in their workspace. */
function useOwnUploads() {
  const { user } = useEditorAuth()
  const { orgId } = useActiveOrg()
  const owner = computed(() => `${user.value?.email ?? ''} ${orgId.value ?? ''}`)
  return { owner, own: computed(() => entries.value.filter(upload => upload.owner === owner.value)) }
}

const dismiss = (id: string) => void (entries.value = entries.value.filter(upload => upload.id !== id))

async function run(upload: OwnedUpload, starter?: Browser): Promise<void> {
  const { id, file, folder, handler } = upload
  Object.assign(upload, { status: 'uploading', progress: 0, errorMessage: undefined, isOver: false })
  const result = await handler(file, folder, percent => {
    upload.progress = Math.min(percent, 99) // the cloud still has to take the file in
  }).catch(() => ({ success: false as const, error: 'Network error', retryable: true }))
  if (result.success) {
    upload.progress = 100
    upload.status = 'success'
    for (const browser of browsers) if (browser !== starter) void browser.refresh()
    if (result.fileId && starter && browsers.has(starter)) starter.select(result.fileId)
    setTimeout(() => dismiss(id), DONE_SHOWN_MS)
    return
  }
  upload.status = 'error'
  upload.errorMessage = result.error || 'Upload failed'
  upload.retryable = result.retryable ?? false
  if (!upload.retryable) setTimeout(() => (upload.isOver = true), REFUSAL_SHOWN_MS)
}

/** The files that are being uploaded, each a tile in the browsers on view until it is done. */
export function useUploads(browser: Browser) {
  const { owner, own } = useOwnUploads()
  browsers.add(browser)
  onScopeDispose(() => browsers.delete(browser))

  return {
    uploads: computed(() => own.value.filter(upload => !upload.isOver)),
    dismiss,
    start(files: readonly File[], handler: UploadHandler): void {
      for (const file of files) {
        const upload = reactive<OwnedUpload>({
          id: `upload-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
          file,
          fileName: file.name,
          fileSize: file.size,
          status: 'uploading',
          progress: 0,
          owner: owner.value,
          folder: browser.folder(),
          handler,
          isOver: false,
        })
        entries.value.push(upload)
        void run(upload, browser)
      }
    },
    retry(id: string): void {
      const upload = entries.value.find(candidate => candidate.id === id)
      if (!upload) return
      upload.folder = browser.folder()
      void run(upload, browser)
    },
  }
}

/** Failed uploads that no tile tells of: it is gone, or its person is somewhere else. */
export function useFailedUploads() {
  const { own } = useOwnUploads()
  const failed = computed(() =>
    own.value.filter(({ status, isOver }) => status === 'error' && (isOver || browsers.size === 0)),
  )
  return {
    failed,
    dismiss: () => failed.value.forEach(({ id }) => dismiss(id)),
    /** Into the folders that they were meant for. */
    retry: () => failed.value.filter(({ retryable }) => retryable).forEach(upload => void run(upload)),
  }
}
