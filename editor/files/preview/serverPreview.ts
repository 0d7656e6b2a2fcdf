/** What the cloud makes of documents, sheets and tables. */
export type FilePreviewData =
  | { kind: 'html'; html: string }
  | { kind: 'sheets'; sheets: PreviewSheet[] }
  | { kind: 'table'; columns: string[]; rows: unknown[][]; truncated?: boolean }
  | { kind: 'zip' }

export interface PreviewSheet {
  name: string
  rows: unknown[][]
  /** The cloud sent only the first rows. */
  truncated?: boolean
}

const kinds = ['html', 'sheets', 'table', 'zip']

export const isServerPreview = (preview: { kind?: unknown } | null | undefined): preview is FilePreviewData =>
  kinds.includes(String(preview?.kind))
