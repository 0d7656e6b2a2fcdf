/*
 * Reads a workbook into sheets of text rows in a single pass over the tags of each part. The tab
 * list gives names and order, the relationships give each sheet's part, and rowsOf yields its rows
 * one at a time, looking up shared texts by index. All sheets draw on one allowance of letters, so
 * an early large sheet can leave later ones empty and marked as truncated.
 */
import { officeParts } from './officeParts'
import { attributeOf, unescaped, type XmlTag, xmlTags } from './xmlTags'

interface Sheet {
  name: string
  rows: string[][]
  truncated: boolean
}

/** For all sheets together, counting each cell as one letter more. */
const mostLetters = 2_000_000

/** The cells of a workbook's sheets as text, in the order of their tabs. */
export function workbookSheets(bytes: Uint8Array, mostRows: number): Sheet[] {
  const part = officeParts(bytes, 'xl/')
  const shared = sharedTexts(part('xl/sharedStrings.xml'))
  const targets = new Map(
    tagsNamed(part('xl/_rels/workbook.xml.rels'), 'Relationship').map(link => [
      attributeOf(link, 'Id'),
      attributeOf(link, 'Target'),
    ]),
  )
  let room = mostLetters
  return tagsNamed(part('xl/workbook.xml'), 'sheet').map(sheet => {
    const target = targets.get(attributeOf(sheet, 'r:id')) ?? ''
    const name = attributeOf(sheet, 'name')
    const rows: string[][] = []
    if (room < 0) return { name, rows, truncated: true }
    for (const row of rowsOf(part(target.startsWith('/') ? target.slice(1) : `xl/${target}`), shared)) {
      // The row Tripod, empty, 49.5 costs 7 + 1 + 5 = 13. Counting empty cells keeps wide padding
      // from being free.
      room -= row.reduce((sum, cell) => sum + cell.length + 1, 0)
      // The row after the last allowed one is read only to learn that it exists. Returning here
      // also stops the generator, so the rest of the sheet isn't read.
      if (rows.length === mostRows || room < 0) return { name, rows, truncated: true }
      rows.push(row)
    }
    return { name, rows, truncated: false }
  })
}

const tagsNamed = (xml: string, name: string): XmlTag[] =>
  [...xmlTags(xml)].filter(tag => tag.name === name && !tag.isEnd)

function sharedTexts(xml: string): string[] {
  const texts: string[] = []
  for (const { name, isEnd, text } of xmlTags(xml)) {
    if (isEnd) continue
    // Each si opens an entry, even an empty one, so that the indexes in cells stay right; its t
    // runs are appended, as Tri and pod become Tripod.
    if (name === 'si') texts.push('')
    else if (name === 't') texts.push((texts.pop() ?? '') + unescaped(text))
  }
  return texts
}

function* rowsOf(xml: string, shared: readonly string[]): Generator<string[]> {
  let row: string[] = []
  let isShared = false
  for (const tag of xmlTags(xml)) {
    const { name, isEnd, isEmpty, text } = tag
    if (name === 'row') {
      if (isEnd || isEmpty) yield row
      row = []
    } else if (isEnd) continue
    else if (name === 'c') {
      const column = columnOf(attributeOf(tag, 'r')) ?? row.length
      while (row.length < column) row.push('')
      // Every cell starts as an empty text, which the v or t tags after it pop and extend.
      row.push('')
      isShared = attributeOf(tag, 't') === 's'
    } else if (name === 'v' || name === 't') {
      row.push((row.pop() ?? '') + (isShared ? (shared[Number(text)] ?? '') : unescaped(text)))
    }
  }
}

/** The column of a cell such as B7, from 0. */
function columnOf(cell: string): number | null {
  const letters = /^[A-Z]{1,3}/.exec(cell)?.[0]
  return letters ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1 : null
}
