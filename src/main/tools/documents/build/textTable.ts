/*
 * Cuts a window of rows and columns out of comma- or tab-separated text. The bytes are decoded
 * strictly, then a generator walks the text once and yields row after row. Rows outside the window
 * are counted but not kept, so the totals hold for the whole file. Columns are cut last, when the
 * widest row is known.
 */
import type { ReadTextTableJob, TablePart } from './types'

/** Reads a part of a file of separated values. Quoted fields may hold separators, line breaks and doubled quotes. */
export function readTextTable({
  data,
  delimiter,
  startRow,
  maxRows,
  startColumn,
  maxColumns,
}: ReadTextTableJob): TablePart {
  const text = decode(data)
  const rows: string[][] = []
  let totalRows = 0
  let totalColumns = 0
  for (const row of splitRows(text, delimiter)) {
    totalRows++
    totalColumns = Math.max(totalColumns, row.length)
    if (totalRows >= startRow && rows.length < maxRows) rows.push(row)
  }
  // With 4 columns in all, a start at 3 and 5 wanted, this is min(4, 7) = 4. A start at 10 gives
  // 9, one before the start, and the rows come out empty.
  const endColumn = Math.max(startColumn - 1, Math.min(totalColumns, startColumn + maxColumns - 1))
  return {
    rows: rows.map((row) => row.slice(startColumn - 1, endColumn)),
    totalRows,
    totalColumns,
    startColumn,
    endColumn,
  }
}

function decode(data: Uint8Array): string {
  const [first, second] = data
  const encoding =
    first === 0xff && second === 0xfe ? 'utf-16le' : first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8'
  try {
    // Without fatal, wrong bytes would silently become replacement characters.
    return new TextDecoder(encoding, { fatal: true }).decode(data)
  } catch {
    throw new Error('The text table is no Unicode text. Convert it to UTF-8 first.')
  }
}

function* splitRows(text: string, delimiter: string): Generator<string[]> {
  let row: string[] = []
  let place = 0
  while (place < text.length) {
    let field = ''
    if (text[place] === '"') {
      place++
      // Each round takes the text up to the next quote. A doubled quote adds one and goes on, so
      // "a""b" becomes a"b. A field that is never closed runs to the end of the text.
      for (;;) {
        const end = text.indexOf('"', place)
        field += text.slice(place, end < 0 ? text.length : end)
        place = end < 0 ? text.length : end + 1
        if (text[place] !== '"') break
        field += '"'
        place++
      }
    }
    const next = /[\n\r]/.exec(text.slice(place, place + 1)) ? place : nextEnd(text, place, delimiter)
    field += text.slice(place, next)
    row.push(field)
    place = next
    if (text[place] === delimiter) {
      place++
      // A separator at the very end still opens a last, empty field: 'a,' has two.
      if (place === text.length) row.push('')
      continue
    }
    if (text[place] === '\r' && text[place + 1] === '\n') place++
    place++
    yield row
    row = []
  }
  // Only a text that ends in a separator gets here with a filled row. The others have yielded
  // theirs in the loop.
  if (row.length) yield row
}

function nextEnd(text: string, from: number, delimiter: string): number {
  let at = from
  while (at < text.length && text[at] !== delimiter && text[at] !== '\n' && text[at] !== '\r') at++
  return at
}
