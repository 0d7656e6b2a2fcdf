import { watch } from 'vue'
import { FilesApi } from '../services/filesApi'
import type { ProjectLibrary } from '../services/project/library/useProjectLibrary'
import { useActiveOrg } from '../services/sharedState'

const askAgainMs = 5000

/** While the cloud can't be reached it is asked now and then, so that its projects show again by themselves. */
export function useReconnection({ offline, refresh }: Pick<ProjectLibrary, 'offline' | 'refresh'>): void {
  const { orgId } = useActiveOrg()
  let isAsking = false

  async function ask(): Promise<void> {
    if (isAsking || !orgId.value) return
    isAsking = true
    const { status } = await FilesApi.listFolders(orgId.value, { scope: 'org', parentFolderId: null })
    if (status > 0 && status < 500) await refresh() // not while the server is only starting
    isAsking = false
  }

  watch(
    offline,
    (isOffline, _, onCleanup) => {
      if (!isOffline) return
      const timer = setInterval(ask, askAgainMs)
      window.addEventListener('online', ask)
      onCleanup(() => {
        clearInterval(timer)
        window.removeEventListener('online', ask)
      })
    },
    { immediate: true },
  )
}
