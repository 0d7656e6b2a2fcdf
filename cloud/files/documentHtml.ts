/*
 * Turns the tags of the main document part into HTML in one pass. Text gathers in the current run,
 * a finished run goes into the current paragraph with its emphasis, and a finished paragraph is
 * written out. Style and list marks only choose the tag that the paragraph gets when it ends.
 */
import { officeParts } from './officeParts'
import { attributeOf, type XmlTag, xmlTags } from './xmlTags'

/** Nobody reads more in a preview. */
const mostLetters = 2_000_000

const tableTags: Record<string, string> = { 'w:tbl': 'table', 'w:tr': 'tr', 'w:tc': 'td' }

/** The text of a word-processor document with its headings, emphasis, lists and tables, as plain HTML. */
export function documentHtml(bytes: Uint8Array): string {
  const html: string[] = []
  // Counts the HTML that was written, tags included; an unfinished paragraph isn't in it yet.
  let letters = 0
  let paragraph = { tag: 'p', html: '' }
  let run = { isOpen: false, isBold: false, isItalic: false, html: '' }
  const write = (piece: string) => {
    html.push(piece)
    letters += piece.length
  }
  const endParagraph = () => {
    write(`<${paragraph.tag}>${paragraph.html}</${paragraph.tag}>`)
    paragraph = { tag: 'p', html: '' }
  }

  for (const tag of xmlTags(officeParts(bytes, 'word/document.xml')('word/document.xml'))) {
    const { name, isEnd, isEmpty, text } = tag
    const tableTag = tableTags[name]
    if (tableTag && !isEmpty) write(`<${isEnd ? '/' : ''}${tableTag}>`)
    else if (name === 'w:p' && isEnd) endParagraph()
    else if (name === 'w:p') {
      // What the outer paragraph holds so far is written first, so that the inner text doesn't run
      // into it.
      if (paragraph.html) endParagraph() // this one is in a text box of that one
    } else if (name === 'w:numPr' && paragraph.tag === 'p') paragraph.tag = 'li'
    else if (name === 'w:pStyle') paragraph.tag = headingOf(tag) ?? paragraph.tag
    else if (name === 'w:r' && !isEnd) run = { isOpen: true, isBold: false, isItalic: false, html: '' }
    else if (name === 'w:r') {
      const strong = run.isBold ? `<strong>${run.html}</strong>` : run.html
      paragraph.html += run.isItalic ? `<em>${strong}</em>` : strong
      run.isOpen = false
    } else if (!run.isOpen || isEnd) continue
    else if (name === 'w:b') run.isBold = isOn(tag)
    else if (name === 'w:i') run.isItalic = isOn(tag)
    else if (name === 'w:t') run.html += text
    else if (name === 'w:br') run.html += '<br>'
    else if (name === 'w:tab') run.html += ' '
    if (letters > mostLetters) return `${html.join('')}<p>…</p>`
  }
  return html.join('')
}

function headingOf(style: XmlTag): string | null {
  // HTML has six heading levels: 'Heading2' gives 'h2', while 'Heading7' gives null and the
  // paragraph keeps its tag.
  const level = /^Heading([1-6])$/.exec(attributeOf(style, 'w:val'))?.[1]
  return level ? `h${level}` : null
}

/**
 * A mark can also switch emphasis off: a value of '0' or 'false' isn't listed and gives false.
 */
const isOn = (mark: XmlTag): boolean => ['', '1', 'true', 'on'].includes(attributeOf(mark, 'w:val'))
