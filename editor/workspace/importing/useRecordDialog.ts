import { ref } from 'vue'
import type { RecordedMedia } from '../../media-tools/recording/recordedMedia'

/** The record dialog's place in the editor. Its settings last from its first opening until the project closes. */
export function useRecordDialog(addRecordedMedia: (take: RecordedMedia) => Promise<void>) {
  const isWanted = ref(false)
  const isOpen = ref(false)
  return {
    isWanted,
    isOpen,
    open() {
      isWanted.value = isOpen.value = true
    },
    forget() {
      isWanted.value = isOpen.value = false
    },
    async addTake(take: RecordedMedia) {
      await addRecordedMedia(take)
      isOpen.value = false
    },
  }
}
