/*
 * Turns a CSV text into distinct dictionary terms, or says why it can't. The text is first cut
 * into rows of cells, then the one filled cell of a row is normalised and compared by key with
 * those before it. A malformed place or a second filled cell rejects the whole file, whereas an
 * overlong or repeated term is only counted.
 */
import { dictionaryTermKey, normalizeDictionaryTermText } from './entries'

export type DictionaryCsvTerms =
  | {
      readonly ok: true
      /** Each once, in the order of the file. */
      readonly terms: readonly string[]
      readonly duplicateRowCount: number
      readonly skippedTooLongCount: number
    }
  | { readonly ok: false; readonly reason: 'invalidCsv' | 'empty' }

/** The terms of a file with one in each row. */
export function readDictionaryCsv(file: string): DictionaryCsvTerms {
  const rows = parseCsvRows(file.replace(/^\uFEFF/, ''))
  if (!rows) return { ok: false, reason: 'invalidCsv' }
  const terms = new Map<string, string>()
  let [duplicateRowCount, skippedTooLongCount] = [0, 0]
  for (const row of rows) {
    const cells = row.map((cell) => cell.trim()).filter(Boolean)
    // The zero character must be looked for before normalising, which would remove it.
    if (cells.length > 1 || cells[0]?.includes('\0')) return { ok: false, reason: 'invalidCsv' }
    if (cells[0] === undefined) continue
    const term = normalizeDictionaryTermText(cells[0])
    const key = dictionaryTermKey(term)
    // An overlong cell comes back from normalising as an empty text, which must not become a term.
    if (!term) skippedTooLongCount++
    else if (terms.has(key)) duplicateRowCount++
    else terms.set(key, term)
  }
  if (!terms.size) return { ok: false, reason: 'empty' }
  return { ok: true, terms: [...terms.values()], duplicateRowCount, skippedTooLongCount }
}

const LINE_END = /\r\n?|\n/y
const PLAIN = /[^",\r\n]*(?=[,\r\n]|$)/y
/** What may stand between a closing quote and the end of its field. */
const BLANKS = /[^\S\r\n]*(?=[,\r\n]|$)/y

/** Undefined for a text that no program would read in one way only. */
function parseCsvRows(text: string): readonly (readonly string[])[] | undefined {
  const rows: string[][] = []
  let row: string[] = []
  let at = 0
  const take = (pattern: RegExp): string | undefined => {
    // The patterns are shared and sticky, so each match has to be told where to begin. An empty
    // match is an empty field; undefined is a malformed one.
    pattern.lastIndex = at
    const found = pattern.exec(text)?.[0]
    at += found?.length ?? 0
    return found
  }
  const takeQuoted = (): string | undefined => {
    const start = at + 1
    let end = text.indexOf('"', start)
    // Two quotes in a row stand for one, so the search goes on behind them.
    while (end >= 0 && text[end + 1] === '"') end = text.indexOf('"', end + 2)
    if (end < 0) return undefined
    at = end + 1
    const blanks = take(BLANKS)
    return blanks === undefined ? undefined : text.slice(start, end).replaceAll('""', '"') + blanks
  }
  while (at < text.length) {
    const field = text[at] === '"' ? takeQuoted() : take(PLAIN)
    if (field === undefined) return undefined
    row.push(field)
    if (text[at] === ',') at++
    else {
      take(LINE_END)
      rows.push(row)
      row = []
    }
  }
  // When the text ends in a comma, the loop stops with the row still open; without this, the term
  // in "a," would be lost.
  return row.length ? [...rows, row] : rows
}
