/*
 * Reads a file from its path and turns it into HTML, sheets or a table, depending on the
 * extension. Callers narrow the extension with isReadable first, and the task is plain data, so it
 * can be passed to a worker thread.
 */
import { readFile } from 'node:fs/promises'
import { plainText } from '../../media/plainText'
import { documentHtml } from './documentHtml'
import { separatorOf, tableRows } from './tableRows'
import { workbookSheets } from './workbookSheets'

const extensions = ['csv', 'tsv', 'docx', 'xlsx'] as const
type Extension = (typeof extensions)[number]

export interface PreviewTask {
  path: string
  extension: Extension
}

export type Preview =
  | { kind: 'html'; html: string }
  | { kind: 'sheets'; sheets: ReturnType<typeof workbookSheets> }
  | { kind: 'table'; columns: string[]; rows: string[][]; truncated: boolean }

const mostRows = 500

export const isReadable = (extension: string): extension is Extension =>
  extensions.some(known => known === extension)

export async function readPreview({ path, extension }: PreviewTask): Promise<Preview> {
  const bytes = await readFile(path)
  if (extension === 'docx') return { kind: 'html', html: documentHtml(bytes) }
  if (extension === 'xlsx') return { kind: 'sheets', sheets: workbookSheets(bytes, mostRows) }
  const text = plainText(bytes)
  const separator = extension === 'tsv' ? '\t' : separatorOf(text)
  // Two rows beyond the limit: one is the header, the other only shows that more follow. At 502
  // rows read, 501 remain after the header, so truncated is true.
  const [columns = [], ...rows] = tableRows(text, separator, mostRows + 2)
  return { kind: 'table', columns, rows: rows.slice(0, mostRows), truncated: rows.length > mostRows }
}
