const BYTE_ORDER_MARK = '\uFEFF'

/** A spreadsheet would run a text that begins so as a formula. */
const DANGEROUS_CSV_FORMULA_PREFIX = /^[=+\-@]/

function csvCell(value: string | number): string {
  const text = typeof value === 'string' && DANGEROUS_CSV_FORMULA_PREFIX.test(value) ? `'${value}` : String(value)
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Spreadsheets take the file for UTF-8 only with a byte-order mark. */
export function csvText(rows: readonly (string | number)[][]): string {
  return BYTE_ORDER_MARK + rows.map((row) => `${row.map(csvCell).join(',')}\r\n`).join('')
}

/** Rows of cells as they stand, without the blank rows. A quotation that never closes runs to the end. */
export function parseCsvRows(text: string, separator = ','): string[][] {
  const rows: string[][] = []
  let row: string[] = []
  let cell = ''
  let quoted = false
  const endCell = () => {
    row.push(cell)
    cell = ''
  }
  const endRow = () => {
    endCell()
    if (row.some((each) => each.trim() !== '')) rows.push(row)
    row = []
  }

  for (let position = text.startsWith(BYTE_ORDER_MARK) ? 1 : 0; position < text.length; position++) {
    const character = text[position]
    const next = text[position + 1]
    if (quoted) {
      if (character !== '"') cell += character
      else if (next !== '"') quoted = false
      else {
        cell += '"'
        position++
      }
    } else if (character === '"') quoted = true
    else if (character === separator) endCell()
    else if (character === '\r' || character === '\n') {
      if (character === '\r' && next === '\n') position++
      endRow()
    } else cell += character
  }
  endRow()
  return rows
}
