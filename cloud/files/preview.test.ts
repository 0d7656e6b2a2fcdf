/*
 * Uploads files to a test cloud and checks what the preview route answers. The office files are
 * built here from just the XML that the readers look at. The first table of cases compares whole
 * previews by kind of file; the second feeds in long runs of tags that are never closed and limits
 * the processor time spent on them.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { testCloud } from '../testing/testCloud'

const zipped = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])))

/**
 * Covers an escaped sheet name, a shared text split into two runs that must join as Tripod, and a
 * row without B2, which must come back as an empty cell.
 */
const workbook = zipped({
  'xl/workbook.xml': '<sheets><sheet name="Costs &amp; dates" sheetId="1" r:id="rId7"/></sheets>',
  'xl/_rels/workbook.xml.rels': '<Relationship Id="rId7" Target="worksheets/sheet1.xml"/>',
  'xl/sharedStrings.xml': '<sst><si><t>Item</t></si><si><r><t>Tri</t></r><r><t>pod</t></r></si></sst>',
  'xl/worksheets/sheet1.xml':
    '<row r="1"><c r="A1" t="s"><v>0</v></c></row><row r="2"><c r="A2" t="s"><v>1</v></c><c r="C2"><v>49.5</v></c></row>',
})
/**
 * The second paragraph has an attribute on its tag, and its escaped angle brackets must stay
 * escaped in the HTML.
 */
const letter = zipped({
  'word/document.xml':
    '<w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Plan</w:t></w:r></w:p>' +
    '<w:p w:x="1"><w:r><w:rPr><w:b/></w:rPr><w:t>a &lt;b&gt;</w:t></w:r></w:p></w:body>',
})

// The CSV cases also cover quoting, Latin-1 and UTF-16 bytes, and the choice of separator. The
// same bytes serve as letter.docx and things.zip, since the extension decides the kind.
test.each([
  [
    'table.csv',
    'a,b\r\n"1, ""x""",2',
    { kind: 'table', columns: ['a', 'b'], rows: [['1, "x"', '2']], truncated: false },
  ],
  [
    'german.csv',
    Buffer.from('Größe;Preis\n1,5;"2;5"\n2,5;3,5', 'latin1'),
    {
      kind: 'table',
      columns: ['Größe', 'Preis'],
      rows: [
        ['1,5', '2;5'],
        ['2,5', '3,5'],
      ],
      truncated: false,
    },
  ],
  [
    'tabs.csv',
    Buffer.from('\uFEFFa, b\tc\n1\t2', 'utf16le'),
    { kind: 'table', columns: ['a, b', 'c'], rows: [['1', '2']], truncated: false },
  ],
  ['table.tsv', 'a\tb\n1\t', { kind: 'table', columns: ['a', 'b'], rows: [['1', '']], truncated: false }],
  [
    'book.xlsx',
    workbook,
    {
      kind: 'sheets',
      sheets: [{ name: 'Costs & dates', rows: [['Item'], ['Tripod', '', '49.5']], truncated: false }],
    },
  ],
  ['letter.docx', letter, { kind: 'html', html: '<h1>Plan</h1><p><strong>a &lt;b&gt;</strong></p>' }],
  ['things.zip', letter, { kind: 'zip' }],
  ['notes.txt', 'plain', null],
])('the preview of %s', async (name, content, expected) => {
  const { send, upload } = await (await testCloud()).person('ann')
  const file = await upload(name, content)
  expect((await send('GET', `~/files/${file.id}/preview`)).body.data.preview).toEqual(expected)
})

// Repeated tags compress to very little but unpack to millions of characters. A search for the
// missing end tag from every start tag would take time that grows with the square of the length.
test.each([
  ['letter.docx', { 'word/document.xml': '<w:p >'.repeat(1_500_000) }],
  ['runs.docx', { 'word/document.xml': `<w:p >${'<w:r >'.repeat(1_500_000)}</w:p>` }],
  [
    'rows.xlsx',
    {
      'xl/workbook.xml': '<sheet name="a" r:id="b"/>',
      'xl/_rels/workbook.xml.rels': '<Relationship Id="b" Target="a.xml"/>',
      'xl/a.xml': '<row >'.repeat(1_500_000),
    },
  ],
  ['texts.xlsx', { 'xl/sharedStrings.xml': '<si>'.repeat(2_000_000) }],
])('a small file that unpacks to a hostile %s is shown without delay', async (name, parts) => {
  const { send, upload } = await (await testCloud()).person('ann')
  const file = await upload(name, zipped(parts))
  const before = process.cpuUsage()
  expect((await send('GET', `~/files/${file.id}/preview`)).status).toBe(200)
  const { user: workedUs } = process.cpuUsage(before) // unlike the time, the same on a busy machine
  // The unit is microseconds, so the limit is 20 seconds.
  expect(workedUs).toBeLessThan(20e6) // minutes, when the whole rest is searched for each end
})
