import { computed, shallowRef, type ComputedRef, type Ref } from 'vue'
import { currentEditorShell } from '../../editorShell'
import { markOf, signedInPerson } from '../keptKeys'
import { StoredList } from '../storedList'
import type { UploadFailure } from './uploadFailure'

/** One file that is kept on this device and owed to the cloud. */
export interface UploadJournalEntry {
  /** The stashed file's grant; no two entries share one. */
  grantId: string
  /** Inside the stash: `<folder>/<file name>`. */
  relPath: string
  name: string
  mimeType: string
  sizeBytes: number
  /** The mark of whose it is; absent where the host signs people in, and in what earlier versions kept. */
  person?: string
  /** Empty while not known. */
  orgId: string
  status: 'pending' | 'uploaded' | 'keep-local' | 'needs-attention'
  /** Failed uploads since the entry was last queued. */
  attempts: number
  lastError: string | null
  failure?: UploadFailure
  addedAtMs: number
  /** The cloud file, once uploaded. */
  realId?: string
}

export const MAX_UPLOAD_ATTEMPTS = 6
const stored = new StoredList('tovu-mallo-upload-journal-v1', isEntry)
const prunedAfterMs = 720 * 60 * 60 * 1000

const journal = shallowRef<readonly UploadJournalEntry[]>([])
/** The stored list that `journal` already holds. */
let seen: readonly UploadJournalEntry[] | null = null
const atRiskIds = shallowRef<ReadonlySet<string>>(new Set())

interface UploadJournal {
  journal: Ref<readonly UploadJournalEntry[]>
  pendingUploads: ComputedRef<UploadJournalEntry[]>
  /** Those that need a person. */
  stuckUploads: ComputedRef<UploadJournalEntry[]>
  /** Media ids that are not yet safe in the cloud. */
  atRiskIds: Ref<ReadonlySet<string>>
}

export function useUploadJournal(): UploadJournal {
  journalEntries()
  const withStatus = (status: UploadJournalEntry['status']) =>
    computed(() => journal.value.filter(entry => entry.status === status && isOwnEntry(entry)))
  return {
    journal,
    pendingUploads: withStatus('pending'),
    stuckUploads: withStatus('needs-attention'),
    atRiskIds,
  }
}

export function markAtRisk(mediaId: string): void {
  atRiskIds.value = new Set([...atRiskIds.value, mediaId])
}

/** The journal as all windows know it. */
export function journalEntries(): readonly UploadJournalEntry[] {
  const list = stored.read()
  if (list !== seen) {
    const merged = mergeJournals(journal.value, list)
    if (JSON.stringify(merged) === JSON.stringify(list)) journal.value = seen = list
    else keep(merged)
  }
  return journal.value
}

/**
 * Windows write the whole list, so one can overwrite what another has just added. What this window knows and
 * the stored list lacks is therefore put back, unless it is old enough to have been pruned.
 */
function mergeJournals(own: readonly UploadJournalEntry[], others: readonly UploadJournalEntry[]) {
  const ownById = new Map(own.map(entry => [entry.grantId, entry]))
  const storedIds = new Set(others.map(entry => entry.grantId))
  const lost = own.filter(entry => !storedIds.has(entry.grantId) && !isOld(entry))
  const current = others.map(entry => {
    const mine = ownById.get(entry.grantId)
    return mine?.status === 'uploaded' ? mine : entry // an upload can't be undone
  })
  return [...current, ...lost]
}

/** Null drops the entry. Answers how many changed. */
export function changeEntries(change: (entry: UploadJournalEntry) => UploadJournalEntry | null): number {
  const before = journalEntries()
  const after = before.map(change)
  const changed = after.filter((entry, index) => entry !== before[index]).length
  if (changed) keep(after.filter(entry => entry !== null))
  return changed
}

/** For the person who is signed in. */
export function addEntry(entry: UploadJournalEntry): void {
  const entries = journalEntries()
  if (!entries.some(known => known.grantId === entry.grantId))
    keep([...entries, { person: signedInMark(), ...entry }])
}

function signedInMark(): string | undefined {
  const person = signedInPerson()
  return person === null ? undefined : markOf(person)
}

/** Others, even in the same workspace, neither see nor send it. */
const isOwnEntry = ({ person }: UploadJournalEntry) => !person || person === signedInMark()

function keep(entries: readonly UploadJournalEntry[]): void {
  journal.value = entries
  stored.write(entries)
  seen = stored.read()
}

function patchEntry(
  grantId: string,
  patch: (entry: UploadJournalEntry) => Partial<UploadJournalEntry> | null,
): void {
  changeEntries(entry => {
    const fields = entry.grantId === grantId ? patch(entry) : null
    return fields ? { ...entry, ...fields } : entry
  })
}

/**
 * The bytes on this device stay: clips of open projects, and their undo steps, still play them. They go at the
 * next start of the application (`releaseUploadedStash`).
 */
export function markJournalUploaded(grantId: string, realId: string): void {
  patchEntry(grantId, () => ({ status: 'uploaded', realId }))
}

export function keepJournalLocal(grantId: string): void {
  patchEntry(grantId, entry => (entry.status === 'uploaded' ? null : { status: 'keep-local' }))
}

export function markUploadFailed(grantId: string, reason: UploadFailure | string): void {
  const failure: UploadFailure =
    typeof reason === 'string' ? { kind: 'unknown', message: reason, retryable: true } : reason
  patchEntry(grantId, entry => {
    if (entry.status === 'uploaded') return null
    const attempts = entry.attempts + 1
    const givesUp = !failure.retryable || attempts >= MAX_UPLOAD_ATTEMPTS
    return {
      attempts,
      failure,
      lastError: failure.message.slice(0, 300),
      status: givesUp && entry.status === 'pending' ? 'needs-attention' : entry.status,
    }
  })
}

const queuedAgain = { status: 'pending', attempts: 0, lastError: null } as const

export function retryJournalEntry(grantId: string): void {
  patchEntry(grantId, entry => (entry.status === 'needs-attention' ? queuedAgain : null))
}

/** After a sign-in: files that were refused for want of one may try again. */
export function requeueAuthFailures(orgId?: string): number {
  return changeEntries(entry => {
    const isOther = Boolean(orgId && entry.orgId && entry.orgId !== orgId)
    const waitsForSignIn = entry.status === 'needs-attention' && entry.failure?.kind === 'auth'
    return waitsForSignIn && !isOther && isOwnEntry(entry) ? { ...entry, ...queuedAgain } : entry
  })
}

export function adoptOrglessEntries(orgId: string): number {
  const isOrgless = (entry: UploadJournalEntry) =>
    entry.status === 'pending' && !entry.orgId && isOwnEntry(entry)
  return changeEntries(entry => (isOrgless(entry) ? { ...entry, orgId } : entry))
}

export function pendingJournalEntries(orgId?: string): UploadJournalEntry[] {
  const isOwed = (entry: UploadJournalEntry) => entry.status === 'pending' && isOwnEntry(entry)
  return journalEntries().filter(entry => isOwed(entry) && (!orgId || entry.orgId === orgId))
}

export function journalRealId(grantId: string): string | undefined {
  return journalEntries().find(entry => entry.grantId === grantId && entry.status === 'uploaded')?.realId
}

/**
 * Drops old entries whose file is gone from this device. Entries of uploaded files stay for good: projects not
 * opened since know their footage only by the device's id.
 */
export async function pruneUploadJournal(): Promise<void> {
  const stash = await currentEditorShell()
    ?.stashList?.()
    .catch(() => null)
  if (!stash) return
  const kept = new Set(stash.map(file => file.relPath))
  changeEntries(entry => {
    const isSettled = entry.status === 'keep-local' || entry.status === 'needs-attention'
    return isSettled && isOld(entry) && !kept.has(entry.relPath) ? null : entry
  })
}

function isOld(entry: UploadJournalEntry): boolean {
  return Date.now() - entry.addedAtMs > prunedAfterMs
}

function isEntry(value: Partial<UploadJournalEntry>): value is UploadJournalEntry {
  return (
    typeof value.grantId === 'string' && typeof value.relPath === 'string' && typeof value.status === 'string'
  )
}
