import { onScopeDispose, reactive, ref } from 'vue'
import type { UploadResult } from '../../services/project/uploads/uploadResult'
import type { UploadEntry } from './uploadEntry'

export type UploadHandler = (
  file: File,
  folder: string | null,
  onProgress: (percent: number) => void,
) => Promise<UploadResult | { success: false; error?: string; retryable?: boolean }>

const DONE_SHOWN_MS = 800
const REFUSAL_SHOWN_MS = 3000

interface Place {
  /** Path text of the folder on view. */
  folder: () => string | null
  /** Shows the person where the new file is. */
  select: (fileId: string) => void
}

/** The files that one browser is uploading, each a tile until it is done. */
export function useUploads({ folder, select }: Place) {
  const uploads = ref<UploadEntry[]>([])
  const timers = new Set<ReturnType<typeof setTimeout>>()

  const dismiss = (id: string) => void (uploads.value = uploads.value.filter(upload => upload.id !== id))

  function dismissAfter(id: string, delayMs: number): void {
    const timer = setTimeout(() => {
      timers.delete(timer)
      dismiss(id)
    }, delayMs)
    timers.add(timer)
  }
  onScopeDispose(() => timers.forEach(clearTimeout))

  async function run(upload: UploadEntry, handler: UploadHandler): Promise<void> {
    const { id, file } = upload
    const result = await handler(file, folder(), percent => {
      upload.progress = Math.min(percent, 99) // the cloud still has to take the file in
    }).catch(() => ({ success: false as const, error: 'Network error', retryable: true }))
    if (result.success) {
      upload.progress = 100
      upload.status = 'success'
      if (result.fileId) select(result.fileId)
      return dismissAfter(id, DONE_SHOWN_MS)
    }
    upload.status = 'error'
    upload.errorMessage = result.error || 'Upload failed'
    upload.retryable = result.retryable ?? false
    if (!upload.retryable) dismissAfter(id, REFUSAL_SHOWN_MS)
  }

  return {
    uploads,
    dismiss,
    start(files: readonly File[], handler: UploadHandler): void {
      for (const file of files) {
        const upload = reactive<UploadEntry>({
          id: `upload-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
          file,
          fileName: file.name,
          fileSize: file.size,
          status: 'uploading',
          progress: 0,
        })
        uploads.value.push(upload)
        void run(upload, handler)
      }
    },
    retry(id: string, handler: UploadHandler): void {
      const upload = uploads.value.find(candidate => candidate.id === id)
      if (!upload) return
      Object.assign(upload, { status: 'uploading', progress: 0, errorMessage: undefined })
      void run(upload, handler)
    },
  }
}
