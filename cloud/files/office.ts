/*
 * Turns the bytes of word-processor documents and workbooks into HTML or rows of text, with
 * regular expressions in place of an XML parser. Both exported functions start at partsOf, which
 * unzips the wanted parts once and hands back a lookup from part name to text. A document then
 * passes through paragraph piece by piece, while a workbook is followed from its tab list through
 * the relationships to the sheets, whose cells may point into the shared strings.
 */
import { unzipSync } from 'fflate'
import { Refusal } from '../refusal'

const largestPart = 50 * 1024 ** 2

/** The text of a word-processor document with its headings, emphasis, lists and tables, as plain HTML. */
export function documentHtml(bytes: Uint8Array): string {
  const body = partsOf(bytes, ['word/document.xml'])('word/document.xml')
  // Table tags match singly and a paragraph matches whole, so the pieces keep document order and
  // paragraphs land inside their cells.
  const html = [...body.matchAll(/<w:(?:tbl|tr|tc)[ >]|<\/w:(?:tbl|tr|tc)>|<w:p[ >].*?<\/w:p>/gs)].map(
    ([found]) => {
      if (found.startsWith('<w:p')) return paragraph(found)
      const close = found.startsWith('</') ? '/' : ''
      const tag = found.includes('w:tbl') ? 'table' : found.includes('w:tr') ? 'tr' : 'td'
      return `<${close}${tag}>`
    },
  )
  return html.join('')
}

function paragraph(xml: string): string {
  const runs = [...xml.matchAll(/<w:r[ >].*?<\/w:r>/gs)].map(([run]) => {
    // The words keep their XML entities, so &lt;b&gt; in a document is still text in the HTML. For
    // a break or tab, words is undefined and mark decides.
    const pieces = [...run.matchAll(/<w:t(?: [^>]*)?>([^<]*)<\/w:t>|<w:(br|tab)\b/g)]
    const text = pieces.map(([, words, mark]) => words ?? (mark === 'br' ? '<br>' : ' ')).join('')
    const strong = isOn(run, 'b') ? `<strong>${text}</strong>` : text
    return isOn(run, 'i') ? `<em>${strong}</em>` : strong
  })
  const level = /<w:pStyle w:val="Heading([1-6])"/.exec(xml)?.[1]
  const tag = level ? `h${level}` : xml.includes('<w:numPr>') ? 'li' : 'p'
  return `<${tag}>${runs.join('')}</${tag}>`
}

/**
 * A mark counts when its tag is bare or its value says so: w:val="0" leaves it off, and a longer
 * name such as w:bCs doesn't match.
 */
const isOn = (run: string, mark: string): boolean =>
  new RegExp(`<w:${mark}(?:/>| w:val="(?:1|true|on)")`).test(run)

/** The cells of a workbook's sheets as text, in the order of their tabs. */
export function workbookSheets(bytes: Uint8Array, mostRows: number) {
  const part = partsOf(bytes, ['xl/'])
  const shared = [...part('xl/sharedStrings.xml').matchAll(/<si>(.*?)<\/si>/gs)].map(([, item]) =>
    plainText(item),
  )
  const targets = new Map(
    elements(part('xl/_rels/workbook.xml.rels'), 'Relationship').map(link => [
      attribute(link, 'Id'),
      attribute(link, 'Target'),
    ]),
  )
  return elements(part('xl/workbook.xml'), 'sheet').map(sheet => {
    const target = targets.get(attribute(sheet, 'r:id')) ?? ''
    const xml = part(target.startsWith('/') ? target.slice(1) : `xl/${target}`)
    const rows = [...xml.matchAll(/<row[ >].*?<\/row>/gs)]
      .slice(0, mostRows + 1)
      .map(([row]) => cells(row, shared))
    return {
      name: unescaped(attribute(sheet, 'name')),
      rows: rows.slice(0, mostRows),
      truncated: rows.length > mostRows,
    }
  })
}

function cells(row: string, shared: string[]): string[] {
  const found: string[] = []
  for (const [, attributes = '', content = ''] of row.matchAll(/<c([^>]*?)(?:\/>|>(.*?)<\/c>)/gs)) {
    const column = columnOf(attribute(attributes, 'r')) ?? found.length
    // Sheets may leave out empty cells: with A2 followed by C2, column is 2 and one empty text is
    // added for B2.
    while (found.length < column) found.push('')
    const value = /<v>([^<]*)<\/v>/.exec(content)?.[1] ?? ''
    found.push(
      attribute(attributes, 't') === 's'
        ? (shared[Number(value)] ?? '')
        : unescaped(value) || plainText(content),
    )
  }
  return found
}

/** The column of a cell such as B7, from 0. */
function columnOf(cell: string): number | null {
  const letters = /^[A-Z]{1,3}/.exec(cell)?.[0]
  // Letters are digits in base 26 that start at 1: B gives 2 - 1 = 1, AA gives 26 + 1 - 1 = 26.
  return letters ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1 : null
}

const elements = (xml: string, name: string): string[] =>
  [...xml.matchAll(new RegExp(`<${name} [^>]*>`, 'g'))].map(([element]) => element)

const attribute = (element: string, name: string): string =>
  new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(element)?.[1] ?? ''

const plainText = (xml = ''): string =>
  unescaped([...xml.matchAll(/<t(?: [^>]*)?>([^<]*)<\/t>/g)].map(([, words]) => words).join(''))

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }
/**
 * One pass, so &amp;lt; becomes &lt; and is not decoded a second time.
 */
const unescaped = (text: string): string =>
  text.replace(/&(lt|gt|quot|apos|amp);/g, (_, name: string) => entities[name] ?? '')

/** Unpacks only the wanted parts, and none that would swell beyond reason. */
function partsOf(bytes: Uint8Array, wanted: string[]): (name: string) => string {
  try {
    const parts = unzipSync(bytes, {
      filter: ({ name, originalSize }) =>
        originalSize < largestPart &&
        /\.(xml|rels)$/.test(name) &&
        wanted.some(start => name.startsWith(start)),
    })
    // A part that is absent or was filtered out reads as empty text, because decoding undefined
    // gives ''.
    return name => new TextDecoder().decode(parts[name])
  } catch {
    throw new Refusal(422, 'That document is damaged and can’t be shown.')
  }
}
