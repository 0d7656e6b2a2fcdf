/*
 * Turns the uploads that gave up into one notice with an icon, a text and at most one remedy. A
 * cause shared by all of them picks the wording; otherwise a general text is used.
 */
import { countText } from '../../model/countText'
import type { UploadJournalEntry } from '../../services/project/journal/uploadJournal'

interface StuckNotice {
  icon: string
  text: string
  /** What may help first. */
  fix: { label: string; opens: 'storage' | 'account' } | null
}

const TAIL = 'kept safe on this device.'

/** What to tell about uploads that have given up; null when there are none. */
export function stuckNoticeOf(stuck: readonly UploadJournalEntry[]): StuckNotice | null {
  const [first] = stuck
  if (!first) return null
  const files = countText(stuck.length, 'file')
  const kinds = new Set(stuck.map(({ failure }) => failure?.kind ?? 'unknown'))
  // Names a kind only when all entries agree. Three times `quota` gives `quota`; `quota` beside an
  // entry without a failure gives undefined and falls through to the general notice.
  const [kind] = kinds.size === 1 ? kinds : []
  if (kind === 'quota') {
    return {
      icon: 'mdi-cloud-alert',
      text: `Your cloud storage is full, so ${files} couldn't upload — ${TAIL}`,
      fix: { label: 'Free up space', opens: 'storage' },
    }
  }
  if (kind === 'auth') {
    return {
      icon: 'mdi-account-alert-outline',
      text: `${files} couldn't upload because this workspace is signed out — ${TAIL}`,
      fix: { label: 'My account', opens: 'account' },
    }
  }
  if (kind === 'offline') {
    return {
      icon: 'mdi-wifi-off',
      text: `No connection to TOVU, so ${files} couldn't upload — ${TAIL}`,
      fix: null,
    }
  }
  // Quoted from the first entry, and only when the kinds agree: with mixed causes it would explain
  // just some of the files.
  const reason = kind && first.failure?.message ? ` (${first.failure.message})` : ''
  return {
    icon: 'mdi-cloud-alert-outline',
    text: `${files} couldn't upload — ${TAIL}${reason}`,
    fix: { label: 'Check storage', opens: 'storage' },
  }
}
