/*
 * Keeps a list of the workspace's render jobs fresh by polling. Opening or closing the list, or
 * switching workspace, restarts the timer and asks at once; cancelling or retrying a job asks
 * again after the call. Every lookup goes through `refresh`, which does nothing without a
 * workspace or while rendering is blocked.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useMissingServices } from '../../services/missingServices'
import { useActiveOrg } from '../../services/sharedState'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { RenderJob } from '../../services/videoEditorRecords'
import { isActive } from './jobLine'

const MOST_JOBS = 20
const OPEN_MS = 8_000
const CLOSED_MS = 30_000

/** The workspace's latest cloud renders, looked up more often while the list is open. */
export function useCloudQueue() {
  const { orgId } = useActiveOrg()
  const missing = useMissingServices()
  const isOpen = ref(false)
  const jobs = shallowRef<readonly RenderJob[]>([])
  const isLoading = ref(false)
  const runningCount = computed(() => jobs.value.filter(isActive).length)
  /** Why this cloud has none; empty when it can render. */
  const blockedReason = computed(() => missing.value['POST /video-editor/render-jobs'] ?? '')
  // Number of the latest lookup; an answer that carries an older number is dropped.
  let request = 0

  async function refresh(): Promise<void> {
    const org = orgId.value
    if (!org || blockedReason.value) return
    const mine = ++request
    isLoading.value = true
    const { data } = await VideoEditorApi.listRenderJobs(org)
    if (mine !== request) return // a newer answer is on its way
    // An answer without a list leaves the previous jobs on display.
    if (Array.isArray(data)) jobs.value = data.slice(0, MOST_JOBS)
    isLoading.value = false
  }

  /** What came of it shows in the list. */
  async function ask(job: RenderJob, what: 'cancelRenderJob' | 'retryRenderJob'): Promise<void> {
    if (!orgId.value) return
    await VideoEditorApi[what](orgId.value, job.id)
    await refresh()
  }

  let timer: ReturnType<typeof setInterval> | undefined
  watch(
    [isOpen, orgId],
    () => {
      // The old timer has to go first, or each opening and closing would add another one that
      // keeps polling.
      clearInterval(timer)
      timer = setInterval(() => void refresh(), isOpen.value ? OPEN_MS : CLOSED_MS)
      void refresh()
    },
    { immediate: true },
  )
  // The interval would otherwise outlive the component that uses the queue.
  onScopeDispose(() => clearInterval(timer))

  return {
    isOpen,
    jobs,
    isLoading,
    runningCount,
    blockedReason,
    refresh,
    cancel: (job: RenderJob) => ask(job, 'cancelRenderJob'),
    retry: (job: RenderJob) => ask(job, 'retryRenderJob'),
  }
}
