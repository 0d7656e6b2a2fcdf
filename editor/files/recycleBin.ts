import { onMounted, ref, watch, type Ref } from 'vue'
import { FilesApi } from '../services/filesApi'
import { onSessionRenewed } from '../services/project/onSessionRenewed'
import { totalBytes } from './totalBytes'

interface BinSummary {
  count: number
  /** In GB, with two decimals. */
  size: string
  ids: string[]
}

const GIB = 1024 ** 3

/** What lies in a workspace's recycle bin, and the two ways to get it out. Null while there is nothing to say. */
export function useRecycleBin(orgId: Readonly<Ref<string | null>>, listAgain: () => Promise<void>) {
  const summary = ref<BinSummary | null>(null)
  const busy = ref<'restore' | 'empty' | null>(null)
  /** Of the files being restored, the one whose turn it is. */
  const restoring = ref(0)

  async function look(): Promise<void> {
    const org = orgId.value
    if (!org) return void (summary.value = null)
    const { data } = await FilesApi.listRecycleBin(org)
    if (org !== orgId.value || !data) return // a bin that can't be seen is not an empty one
    const { files } = data
    summary.value = {
      count: files.length,
      size: (totalBytes(files) / GIB).toFixed(2),
      ids: files.map(({ id }) => id),
    }
  }
  onMounted(look)
  onSessionRenewed(look)
  watch(orgId, () => {
    summary.value = null
    void look()
  })

  return {
    summary,
    busy,
    restoring,
    look,
    async restoreAll(): Promise<void> {
      const org = orgId.value
      if (!org || busy.value || !summary.value) return
      busy.value = 'restore'
      for (const [index, id] of summary.value.ids.entries()) {
        restoring.value = index + 1
        await FilesApi.restoreFile(org, id)
      }
      await Promise.all([listAgain(), look()])
      busy.value = null
    },
    async empty(): Promise<void> {
      if (!orgId.value || busy.value) return
      busy.value = 'empty'
      await FilesApi.emptyRecycleBin(orgId.value)
      await look()
      busy.value = null
    },
  }
}
