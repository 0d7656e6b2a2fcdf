/** One line of what became of a finished video. */
export interface ExportResult {
  key: string
  /** A save that the user cancelled is no failure. */
  ok: boolean
  label: string
  error?: string
  open?: { kind: 'cloud-file'; orgFileId: string } | { kind: 'path'; path: string }
  /** The address of a published post. */
  url?: string | null
}

/** Marks the files of further versions: "9:16" gives "9x16". */
export const aspectSuffix = (aspectKey: string) => aspectKey.replace(':', 'x')
