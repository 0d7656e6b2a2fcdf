/*
 * Fetches the current notice for the shell's surface, repeats that every five minutes between
 * `start` and `stop`, and hides notices the person dismissed. The state belongs to the module, so
 * all users share one notice, one timer and one list of dismissals. Without a surface in the
 * shell, nothing is fetched.
 */
import { computed, ref, shallowRef } from 'vue'
import { ApiHandler } from '../services/apiHandler'
import { currentEditorShell } from '../services/editorShell'
import { storedJson } from '../services/storage'

/** A notice of the maker, such as planned maintenance. */
export interface ServiceBanner {
  id: string
  /** "error" or "warning"; anything else informs. */
  level: string
  title?: string
  message: string
  linkUrl?: string
  linkLabel?: string
  dismissible: boolean
}

const storageKey = 'tovu-mallo-dismissed-banners'
const keptDismissals = 20
const pollMs = 300_000

const current = shallowRef<ServiceBanner | null>(null)
const dismissed = ref<string[]>([])
let areDismissedRead = false
let poll: ReturnType<typeof setInterval> | undefined

const surfaceOf = () => currentEditorShell()?.serviceBanner?.surface

/** Asks for the notice of this place. A failure keeps what is shown. */
export async function fetchServiceBanner(): Promise<void> {
  const surface = surfaceOf()
  if (!surface) return
  const shell = currentEditorShell()
  const version = shell?.serviceBanner?.version ?? shell?.app?.version
  const query = `?surface=${encodeURIComponent(surface)}${version ? `&version=${encodeURIComponent(version)}` : ''}`
  const { data } = await ApiHandler.get<{ data?: ServiceBanner | null }>(`/app/banner${query}`)
  // Only a body with a `data` field counts: null in it clears the notice, while a failed request
  // leaves it standing.
  if (typeof data === 'object' && data !== null && 'data' in data) current.value = data.data ?? null
}

function readDismissed(): void {
  if (areDismissedRead) return
  areDismissedRead = true
  const stored = storedJson(currentEditorShell()?.storage, storageKey)
  // Ids are compared as strings, so stored numbers are converted; anything but an array means no
  // dismissals.
  dismissed.value = Array.isArray(stored) ? stored.map(String) : []
}

function dismiss(): void {
  const banner = current.value
  if (!banner?.dismissible) return
  readDismissed()
  // Keeps the newest 20: a 21st id pushes out the oldest.
  dismissed.value = [...dismissed.value, banner.id].slice(-keptDismissals)
  currentEditorShell()?.storage?.set(storageKey, JSON.stringify(dismissed.value))
}

function start(): void {
  // A second start adds no timer.
  if (poll !== undefined || !surfaceOf()) return
  readDismissed()
  void fetchServiceBanner()
  poll = setInterval(() => void fetchServiceBanner(), pollMs)
}

/**
 * Ends polling for all users, however many called `start`; clearing `poll` lets it start again.
 */
function stop(): void {
  clearInterval(poll)
  poll = undefined
}

const banner = computed(() =>
  current.value && !dismissed.value.includes(String(current.value.id)) ? current.value : null,
)

export function useServiceBanner() {
  return {
    /** Null when there is none, or the person dismissed it. */
    banner,
    enabled: computed(() => Boolean(surfaceOf())),
    start,
    stop,
    dismiss,
    refresh: fetchServiceBanner,
  }
}
