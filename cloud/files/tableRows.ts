/** Delimited text as rows of cells; quotes may hold separators, line breaks and doubled quotes. */
export function tableRows(text: string, separator: string, most: number): string[][] {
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

/** What separates the cells: spreadsheets write a semicolon wherever the comma is needed in numbers. */
export function separatorOf(text: string): string {
  const start = text.slice(0, 20_000)
  let likeliest = ','
  let mostEvenRows = 0
  for (const separator of [';', '\t', ',']) {
    const rows = tableRows(start, separator, 20)
    const columns = rows[0]?.length ?? 0
    const evenRows = columns > 1 ? rows.filter(row => row.length === columns).length : 0
    if (evenRows <= mostEvenRows) continue
    likeliest = separator
    mostEvenRows = evenRows
  }
  return likeliest
}
