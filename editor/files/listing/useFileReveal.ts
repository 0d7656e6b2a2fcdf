import { shallowRef } from 'vue'

export interface FileRevealRequest {
  fileId: string
  seq: number
}

const pending = shallowRef<FileRevealRequest | null>(null)
let seq = 0

/** Asks the files screen to show a file. The page has one request; it waits until that screen has shown it. */
export function useFileReveal() {
  return {
    pending,
    requestReveal(fileId: string): void {
      pending.value = { fileId, seq: ++seq }
    },
    /** A newer request than the one that was answered stays. */
    clearReveal(request: FileRevealRequest): void {
      if (pending.value?.seq === request.seq) pending.value = null
    },
  }
}
