import { computed, onScopeDispose, reactive, ref, shallowReactive, shallowRef } from 'vue'
import { useEditorAuth } from '../../services/accountSession'
import type { UploadResult } from '../../services/project/uploads/uploadResult'
import { useActiveOrg } from '../../services/sharedState'
import { forgetUnfinished, leftUnfinished, noteUnfinished, type UnfinishedUpload } from './unfinishedUploads'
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
/** Of the run before this one, and copies. */
const others = shallowRef<readonly UnfinishedUpload[]>([])
let search: Promise<void> | null = null

async function findLeft(): Promise<void> {
  const found = await leftUnfinished()
  const isNew = ({ id }: UnfinishedUpload) => !entries.value.some(upload => upload.id === id)
  others.value = [...others.value, ...found.filter(isNew)]
}

/** Whoever is signed in, in their workspace. */
function useOwner() {
  const { user } = useEditorAuth()
  const { orgId } = useActiveOrg()
  const owner = computed(() => `${user.value?.id ?? ''} ${orgId.value ?? ''}`)
  return { owner, isOwn: (upload: { owner: string }) => upload.owner === owner.value }
}

function dismiss(id: string): void {
  entries.value = entries.value.filter(upload => upload.id !== id)
  others.value = others.value.filter(upload => upload.id !== id)
  forgetUnfinished(id)
}

const sourceGone = { error: 'It was moved, changed or deleted on this device.', retryable: false }

/** Sending such a file fails like a cut line, but no other try can help. */
async function isSourceGone(file: File): Promise<boolean> {
  try {
    await file.slice(0, 1).arrayBuffer()
    return false
  } catch {
    return true
  }
}

async function run(upload: OwnedUpload, starter?: Browser): Promise<void> {
  const { id, file, folder, handler } = upload
  Object.assign(upload, { status: 'uploading', progress: 0, errorMessage: undefined, isOver: false })
  noteUnfinished(upload)
  const result = await handler(file, folder, percent => {
    upload.progress = Math.min(percent, 99) // the cloud still has to take the file in
  }).catch(() => ({ success: false as const, error: 'Network error', retryable: true }))
  if (result.success) {
    forgetUnfinished(id)
    upload.progress = 100
    upload.status = 'success'
    for (const browser of browsers) if (browser !== starter) void browser.refresh()
    if (result.fileId && starter && browsers.has(starter)) starter.select(result.fileId)
    setTimeout(() => dismiss(id), DONE_SHOWN_MS)
    return
  }
  const failure = (await isSourceGone(file)) ? sourceGone : result
  upload.status = 'error'
  upload.errorMessage = failure.error || 'Upload failed'
  upload.retryable = failure.retryable ?? false
  noteUnfinished(upload, upload.errorMessage)
  if (!upload.retryable) setTimeout(() => (upload.isOver = true), REFUSAL_SHOWN_MS)
}

/** The files that are being uploaded, each a tile in the browsers on view until it is done. */
export function useUploads(browser: Browser) {
  const { owner, isOwn } = useOwner()
  browsers.add(browser)
  onScopeDispose(() => browsers.delete(browser))

  return {
    uploads: computed(() => entries.value.filter(upload => isOwn(upload) && !upload.isOver)),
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
  search ??= findLeft()
  const { owner, isOwn } = useOwner()
  const untold = computed(() =>
    entries.value.filter(({ status, isOver }) => status === 'error' && (isOver || browsers.size === 0)),
  )
  const failed = computed(() => [...others.value, ...untold.value].filter(isOwn))
  const retryable = computed(() => untold.value.filter(upload => isOwn(upload) && upload.retryable))
  return {
    failed,
    isBrowsing: computed(() => browsers.size > 0),
    canRetry: computed(() => retryable.value.length > 0),
    /** Into the folders that they were meant for. */
    retry: () => retryable.value.forEach(upload => void run(upload)),
    dismiss: () => failed.value.forEach(({ id }) => dismiss(id)),
    /** Adds one that had no tile. */
    tell(fileName: string, errorMessage: string): void {
      others.value = [
        ...others.value,
        { id: crypto.randomUUID(), owner: owner.value, fileName, errorMessage },
      ]
    },
  }
}
