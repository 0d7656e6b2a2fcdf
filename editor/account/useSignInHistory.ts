import { ref } from 'vue'
import { AccountApi, type LoginHistoryEntry } from './accountApi'

export type SignInHistory = ReturnType<typeof useSignInHistory>

/** Who signed in or tried to, newest first, ten at a time. */
export function useSignInHistory() {
  const entries = ref<LoginHistoryEntry[] | null>(null)
  const hasMore = ref(false)
  const isLoading = ref(false)
  let page = 1

  async function load(wanted = 1) {
    isLoading.value = wanted === 1
    const { data } = await AccountApi.getLoginHistory(wanted, 10)
    isLoading.value = false
    if (!data) return // "Show more" stays, to try again
    entries.value = wanted === 1 ? data.data : [...(entries.value ?? []), ...data.data]
    page = wanted
    hasMore.value = entries.value.length < (data.meta?.total ?? 0)
  }

  return { entries, hasMore, isLoading, load, loadMore: () => load(page + 1) }
}
