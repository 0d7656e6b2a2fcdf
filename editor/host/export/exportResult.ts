/** One line of what became of a finished video. */
export interface ExportResult {
  key: string
  ok: boolean
  /** The user cancelled this save; the file can still be had. */
  isCancelled?: boolean
  /** Trying again can't help. */
  isFinal?: boolean
  label: string
  error?: string
  open?: { kind: 'cloud-file'; orgFileId: string } | { kind: 'path'; path: string }
  /** The address of a published post. */
  url?: string | null
}

/** Marks the files of further versions: "9:16" gives "9x16". */
export const aspectSuffix = (aspectKey: string) => aspectKey.replace(':', 'x')

/** What a list of results comes to; "nothing" when the video reached no place at all. */
export function deliveryOutcome(results: readonly ExportResult[]): 'none' | 'all' | 'partly' | 'nothing' {
  if (results.length === 0) return 'none'
  if (!results.some(({ ok }) => ok)) return 'nothing'
  return results.every(({ ok }) => ok) ? 'all' : 'partly'
}

/** The places that a second try may still reach. */
export const canBeRetried = (results: readonly ExportResult[]) =>
  results.some(({ ok, isFinal }) => !ok && !isFinal)

/** Everything that could be sent is where the user wanted it. */
export const isComplete = (results: readonly ExportResult[]) =>
  results.length > 0 && results.every(({ ok, isFinal }) => isFinal || ok)
