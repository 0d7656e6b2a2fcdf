import { readFile } from 'node:fs/promises'
import type { Cloud } from '../cloud'
import { documentHtml, workbookSheets } from './office'
import type { FileRow } from './records'

const mostRows = 500
const largestBytes = 25 * 1024 ** 2

/** What the file preview can't make of the bytes itself: documents, sheets and tables; null for other kinds. */
export async function previewOf(cloud: Cloud, file: FileRow) {
  const extension = file.displayName.split('.').pop()?.toLowerCase()
  if (extension === 'zip') return { kind: 'zip' }
  if (file.size > largestBytes || !extension || !['csv', 'tsv', 'docx', 'xlsx'].includes(extension))
    return null
  const bytes = await readFile(cloud.blobs.pathOf(file.blob))
  if (extension === 'docx') return { kind: 'html', html: documentHtml(bytes) }
  if (extension === 'xlsx') return { kind: 'sheets', sheets: workbookSheets(bytes, mostRows) }
  const rows = tableRows(
    bytes.toString('utf8').replace(/^\uFEFF/, ''),
    extension === 'tsv' ? '\t' : ',',
    mostRows + 2,
  )
  const [columns = [], ...data] = rows
  return { kind: 'table', columns, rows: data.slice(0, mostRows), truncated: data.length > mostRows }
}

/** Delimited text as rows of cells; quotes may hold separators, line breaks and doubled quotes. */
function tableRows(text: string, separator: string, most: number): string[][] {
  const rows: string[][] = []
  let row: string[] = []
  let cell = ''
  let isQuoted = false
  const endRow = () => {
    rows.push([...row, cell])
    row = []
    cell = ''
  }
  for (let at = 0; at < text.length && rows.length < most; at++) {
    const letter = text.charAt(at)
    if (isQuoted) {
      if (letter !== '"') cell += letter
      else if (text[at + 1] === '"') cell += text.charAt(at++)
      else isQuoted = false
    } else if (letter === '"' && cell === '') isQuoted = true
    else if (letter === separator) {
      row.push(cell)
      cell = ''
    } else if (letter === '\n') endRow()
    else if (letter !== '\r') cell += letter
  }
  if ((cell || row.length > 0) && rows.length < most) endRow()
  return rows
}
