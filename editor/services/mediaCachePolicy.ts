/*
 * Stores the person's choice of how much media may stay cached and turns it into a byte budget.
 * `readMediaCachePolicy` checks each stored field, so unusable data still comes out as a complete
 * policy. `mediaCacheBudget` combines a policy with a quota that its caller supplies; removing
 * files to fit is left to that caller.
 */
import { fieldsOf } from './fieldsOf'
import { editorStorage, storedJson } from './storage'

export interface MediaCachePolicy {
  mode: 'off' | 'unlimited' | 'capped'
  /** Rules only in mode "capped". */
  capBytes: number
}

const gib = 1024 ** 3
const storageKey = 'tovu-media-cache-policy-v1'

export const DEFAULT_MEDIA_CACHE_POLICY: Readonly<MediaCachePolicy> = { mode: 'unlimited', capBytes: 0 }
export const MEDIA_CACHE_CAP_CHOICES: readonly number[] = [5, 10, 20, 50, 100, 250].map(size => size * gib)

export function readMediaCachePolicy(): MediaCachePolicy {
  const stored = fieldsOf(storedJson(editorStorage(), storageKey)) as Partial<MediaCachePolicy>
  const capBytes = typeof stored.capBytes === 'number' && stored.capBytes > 0 ? stored.capBytes : 0
  if (stored.mode === 'off' || stored.mode === 'unlimited') return { mode: stored.mode, capBytes }
  // "capped" without a usable cap falls through to the default, since a cap of 0 would otherwise
  // give a budget of 0 and empty the cache.
  if (stored.mode === 'capped' && capBytes > 0) return { mode: 'capped', capBytes }
  return { ...DEFAULT_MEDIA_CACHE_POLICY }
}

export function writeMediaCachePolicy(policy: MediaCachePolicy): void {
  try {
    editorStorage().set(storageKey, JSON.stringify(policy))
  } catch {
    // the next start uses the earlier one
  }
}

/** How many bytes the cache may hold, given the storage that the platform grants the page. */
export function mediaCacheBudget(policy: MediaCachePolicy, quota: number, fraction: number): number {
  if (policy.mode === 'off' || !(quota > 0)) return 0
  const share = Math.floor(quota * fraction)
  // With a quota of 100 GiB and a fraction of 0.5, a cap of 10 GiB gives 10 GiB, but one of 250
  // GiB gives 50 GiB.
  return policy.mode === 'capped' ? Math.max(0, Math.min(share, policy.capBytes)) : share
}

/** "0 MB", "1 KB", "2 MB", "2.5 GB", "12 GB". */
export function formatStorageBytes(bytes?: number | null): string {
  if (!bytes) return '0 MB'
  if (bytes >= gib) {
    const size = bytes / gib
    return `${size < 10 ? (Math.round(size * 10) / 10).toFixed(1) : Math.round(size)} GB`
  }
  if (bytes >= 1024 ** 2) return `${Math.round(bytes / 1024 ** 2)} MB`
  return `${Math.max(1, Math.round(bytes / 1024))} KB`
}
