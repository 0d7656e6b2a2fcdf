/*
 * Walks the journal's pending entries for the open workspace, sends those whose waiting time is
 * over, and passes new cloud ids to `adoptFileId`. Runs never overlap, and it sets no timer of its
 * own: a run starts when a caller asks or the session changes.
 */
import { computed, watch } from 'vue'
import { isAudioMime } from '../../model/media'
import { currentEditorShell } from '../../services/editorShell'
import { backoffDelay } from '../../services/project/backoff'
import { uploadStashed } from '../../services/project/journal/uploadStashed'
import {
  pendingJournalEntries,
  requeueAuthFailures,
  retryJournalEntry,
  useUploadJournal,
} from '../../services/project/journal/uploadJournal'
import type { EditorContext } from '../editorContext'

/** Sends the files that this device still owes to the cloud, one after another. */
export function useUploadRetries(editor: EditorContext, adoptFileId: (from: string, to: string) => void) {
  const { props } = editor
  const journal = useUploadJournal()
  /** The device keeps those of other workspaces too. */
  const stuckUploads = computed(() => journal.stuckUploads.value.filter(({ orgId }) => orgId === props.orgId))
  const lastAttempts = new Map<string, number>()
  let isRunning = false

  async function retryPendingUploads(): Promise<void> {
    if (isRunning || !props.orgId || !props.uploadRecording || !navigator.onLine) return
    // Set before the first await, so a call made meanwhile returns at once; `finally` frees it
    // even when sending throws.
    isRunning = true
    try {
      if (await isSignedIn()) await sendAll(props.orgId, props.uploadRecording)
    } finally {
      isRunning = false
    }
  }

  async function sendAll(orgId: string, upload: NonNullable<typeof props.uploadRecording>): Promise<void> {
    for (const { grantId, mimeType, attempts } of pendingJournalEntries(orgId)) {
      // An entry not yet tried here counts as infinitely long ago, so it is due at once, whatever
      // its `attempts`.
      const sinceMs = Date.now() - (lastAttempts.get(grantId) ?? -Infinity)
      if (sinceMs < backoffDelay(attempts)) continue
      lastAttempts.set(grantId, Date.now())
      const kind = isAudioMime(mimeType) ? 'audio' : 'video'
      const outcome = await uploadStashed(grantId, file => upload(file, kind))
      if ('orgFileId' in outcome) adoptFileId(`local:${grantId}`, outcome.orgFileId)
    }
  }

  function retryStuckUploads(): void {
    for (const { grantId } of stuckUploads.value) {
      retryJournalEntry(grantId)
      // Forgetting the last attempt lets a retry asked for by hand go out without the wait.
      lastAttempts.delete(grantId)
    }
    void retryPendingUploads()
  }

  watch(
    () => props.sessionEpoch,
    () => {
      if (!props.orgId) return
      // Must come before the retry, which picks up pending entries only.
      requeueAuthFailures(props.orgId)
      void retryPendingUploads()
    },
  )

  return { stuckUploads, retryPendingUploads, retryStuckUploads }
}

/**
 * Only an empty set of headers counts as signed out. Where the shell can't be asked, or asking
 * fails, sending is still tried.
 */
async function isSignedIn(): Promise<boolean> {
  const ask = currentEditorShell()?.connection.getAuthHeaders
  if (!ask) return true
  try {
    return Object.keys((await ask()) ?? {}).length > 0
  } catch {
    return true
  }
}
