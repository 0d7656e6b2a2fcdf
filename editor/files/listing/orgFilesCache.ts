import { placeKey } from '../../services/project/keptKeys'
import type { OrgListing } from './orgFileRows'

const MAX_AGE_MS = 600_000
const MAX_LISTINGS = 100

/** From the least to the most recently used. */
const entries = new Map<string, OrgListing & { storedAt: number }>()

/** The last listings of the page, so that a screen that opens again has something to show at once. */
export const orgFilesCache = {
  get(key: string): OrgListing | undefined {
    const entry = entries.get(key)
    if (!entry) return undefined
    entries.delete(key)
    if (Date.now() - entry.storedAt > MAX_AGE_MS) return undefined
    entries.set(key, entry)
    return { files: entry.files, folders: entry.folders }
  },
  set(key: string, { files, folders }: OrgListing): void {
    entries.delete(key)
    entries.set(key, { files, folders, storedAt: Date.now() })
    for (const oldest of entries.keys()) {
      if (entries.size <= MAX_LISTINGS) return
      entries.delete(oldest)
    }
  },
  /** Answers how many listings went. */
  invalidate(prefix: string): number {
    const gone = [...entries.keys()].filter(key => key.startsWith(prefix))
    gone.forEach(key => entries.delete(key))
    return gone.length
  },
}

export function orgFilesCacheKey(
  orgId: string | null,
  scope: string,
  scopeId: string | null,
  extraReadScopes: readonly string[] = [],
): string {
  return `${prefixOf(orgId)}${scope}:${scopeId || '-'}:${extraReadScopes.join(',')}`
}

/** Every screen lists the workspace afresh the next time, whatever part of it has changed. */
export const invalidateOrgFiles = (orgId: string) => orgFilesCache.invalidate(prefixOf(orgId))

const prefixOf = (orgId: string | null) => `s:${orgId ? placeKey(orgId) : '-'}:`
