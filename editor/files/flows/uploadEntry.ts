import { MULTIPART_THRESHOLD_BYTES } from '../../services/project/uploads/uploadOrgFile'

/** A file on its way into the workspace, or one that didn't get there. */
export interface UploadEntry {
  id: string
  /** Kept for another try. */
  file: File
  fileName: string
  fileSize: number
  status: 'uploading' | 'success' | 'error'
  /** In whole percent. */
  progress: number
  errorMessage?: string
  retryable?: boolean
}

/** Takes long enough that people want to read how far it is. */
export const isLargeUpload = ({ fileSize }: UploadEntry) => fileSize > MULTIPART_THRESHOLD_BYTES
