import { computed, readonly, ref } from 'vue'
import { currentEditorShell } from './editorShell'
import { fieldsOf } from './fieldsOf'

/** What the server said about the versions it serves. */
const minVersion = ref<string | null>(null)
const latestVersion = ref<string | null>(null)
const apiVersion = ref<string | null>(null)
const releaseNotes = ref<string | null>(null)
const downloadUrl = ref<string | null>(null)
const isBlocked = ref(false)
const skippedVersion = ref<string | null>()

const skipKey = 'tovu-mallo-skip-version'
const failuresBeforeCheck = 3
const checkIntervalMs = 10 * 60_000

let failures = 0
let checkedAt = 0

const ownVersion = () => currentEditorShell()?.app?.version ?? null

const isBelow = (version: string, other: string | null) =>
  other !== null && compareVersions(version, other) < 0

/** Negative when `a` is older than `b`; 0 when they are equal or one can't be read. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [parseVersion(a), parseVersion(b)]
  if (!left || !right) return 0
  for (let i = 0; i < Math.max(left.numbers.length, right.numbers.length); i++) {
    const difference = (left.numbers[i] ?? 0) - (right.numbers[i] ?? 0)
    if (difference) return difference
  }
  // A release is newer than its own previews.
  if (!left.label || !right.label) return Number(!left.label) - Number(!right.label)
  return left.label.localeCompare(right.label)
}

function parseVersion(text: string): { numbers: number[]; label: string } | null {
  const [numeric = '', label = ''] = text.trim().split('-')
  const numbers = numeric.split('.').map(piece => parseInt(piece, 10))
  return numbers.some(Number.isNaN) ? null : { numbers, label }
}

const status = computed<'ok' | 'outdated' | 'blocked'>(() => {
  // Read first: the shell is not reactive, and a value computed before it is installed must not stay.
  const [blocked, min, latest] = [isBlocked.value, minVersion.value, latestVersion.value]
  const version = ownVersion()
  if (!version) return 'ok'
  if (blocked || isBelow(version, min)) return 'blocked'
  return isBelow(version, latest) ? 'outdated' : 'ok'
})

const nudgeVisible = computed(
  () =>
    status.value === 'outdated' &&
    latestVersion.value !== null &&
    latestVersion.value !== skippedVersion.value,
)

function skipThisVersion(): void {
  if (!latestVersion.value) return
  skippedVersion.value = latestVersion.value
  try {
    currentEditorShell()?.storage?.set(skipKey, latestVersion.value)
  } catch {
    // skipped for this page at least
  }
}

/** Whether this application is still served, and what to say about a newer one. */
export function useAppVersion() {
  skippedVersion.value ??= currentEditorShell()?.storage?.get(skipKey) ?? null
  return {
    status,
    minVersion: readonly(minVersion),
    latestVersion: readonly(latestVersion),
    apiVersion: readonly(apiVersion),
    releaseNotes: readonly(releaseNotes),
    downloadUrl: readonly(downloadUrl),
    nudgeVisible,
    skipThisVersion,
  }
}

export function noteVersionHeaders(answer: Response): void {
  const min = answer.headers.get('x-tovu-app-min')
  apiVersion.value = answer.headers.get('x-tovu-api-version') || apiVersion.value
  latestVersion.value = answer.headers.get('x-tovu-app-latest') || latestVersion.value
  if (!min) return
  minVersion.value = min
  const version = ownVersion()
  if (version && compareVersions(version, min) >= 0) isBlocked.value = false
}

/** The body of a 426 answer; any member may be missing. */
export function markUpdateRequired(body: unknown): void {
  const update = fieldsOf(body) as Record<string, string | null | undefined>
  isBlocked.value = true
  minVersion.value = update.minVersion || minVersion.value
  latestVersion.value = update.latestVersion || latestVersion.value
  if (update.releaseNotes !== undefined) releaseNotes.value = update.releaseNotes
  if (update.downloadUrl !== undefined) downloadUrl.value = update.downloadUrl
}

/** A server that keeps out of reach may have moved with a newer version, so ask for one now and then. */
export function noteNetworkOutcome(ok: boolean): void {
  failures = ok ? 0 : failures + 1
  if (failures < failuresBeforeCheck || Date.now() - checkedAt < checkIntervalMs) return
  checkedAt = Date.now()
  failures = 0
  currentEditorShell()
    ?.checkForUpdates?.()
    .catch(() => undefined)
}
