import { ref, watch } from 'vue'
import { useAppDialogs } from '../account/useAppDialogs'
import { useFileReveal } from '../files/listing/useFileReveal'

export type HomeTab = 'projects' | 'files'

/** Requests for the cloud files that this screen has answered; the next may come while it isn't shown. */
let answeredRequests = 0

/** Projects first, until the person or another part of the application wants the cloud files. */
export function useHomeTab() {
  const tab = ref<HomeTab>('projects')
  const { pending } = useFileReveal()
  const { filesRequested } = useAppDialogs()

  watch(pending, request => request && (tab.value = 'files'), { immediate: true })
  watch(
    filesRequested,
    requests => {
      if (requests !== answeredRequests) tab.value = 'files'
      answeredRequests = requests
    },
    { immediate: true },
  )
  return tab
}
