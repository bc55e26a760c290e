export type Alignment = 'left' | 'center' | 'right' | null

/** What a pipe table says. Its cells hold Markdown as it stands in the file; every row has a cell for each column. */
export interface TableModel {
  readonly header: readonly string[]
  readonly aligns: readonly Alignment[]
  readonly rows: readonly (readonly string[])[]
  /** How wide each column is written, in characters. */
  readonly widths: readonly number[]
}

const MIN_WIDTH = 3

/** A line of the table. The parts make the same line again, whatever stands around its cells. */
interface WrittenRow {
  /** The indentation and the first pipe. */
  readonly start: string
  /** All that stands between the pipes. */
  readonly cells: readonly string[]
  readonly end: string
}

/** A pipe behind a backslash belongs to its cell. */
function readRow(line: string): WrittenRow {
  const start = /^\s*\|?/.exec(line)?.[0] ?? ''
  const cells: string[] = []
  let from = start.length
  for (let at = from; at < line.length; at++) {
    if (line[at] === '\\') at++
    else if (line[at] === '|') {
      cells.push(line.slice(from, at))
      from = at + 1
    }
  }
  const rest = line.slice(from)
  return rest.trim() || !cells.length ? { start, cells: [...cells, rest], end: '' } : { start, cells, end: `|${rest}` }
}

const writeRow = ({ start, cells, end }: WrittenRow) => start + cells.join('|') + end

/** The cells of one row, with the width between their pipes. */
export function splitTableRow(row: string): readonly { readonly text: string; readonly rawWidth: number }[] {
  return readRow(row).cells.map((cell) => ({ text: cell.trim(), rawWidth: cell.length }))
}

/** Null for what is no table: it needs a row that separates the header, and two columns. */
export function parseTableModel(source: string): TableModel | null {
  const [first, second, ...others] = source.split('\n').map(splitTableRow)
  if (!first || !second || first.length < 2 || second.length < 2) return null
  if (!second.every(({ text }) => /^:?-+:?$/.test(text))) return null
  const count = Math.max(first.length, second.length)
  const columns = Array.from({ length: count }, (_, column) => column)
  const padded = (cells: typeof first) => columns.map((column) => cells[column]?.text ?? '')
  return {
    header: padded(first),
    aligns: columns.map((column) => alignmentOf(second[column]?.text ?? '')),
    rows: others.map(padded),
    widths: columns.map((column) =>
      Math.max(
        MIN_WIDTH,
        (second[column]?.rawWidth ?? 0) - 2,
        ...[first, ...others].map((cells) => widthOf(cells[column]?.text ?? '')),
      ),
    ),
  }
}

function alignmentOf(cell: string): Alignment {
  if (cell.endsWith(':')) return cell.startsWith(':') ? 'center' : 'right'
  return cell.startsWith(':') ? 'left' : null
}

const widthOf = (text: string) => [...text].length
const blank = (width: number) => ' '.repeat(Math.max(0, width))

export interface CellPlace {
  /** 0 is the header. */
  readonly row: number
  readonly column: number
}

const DIVIDER = 1
const lineOf = (row: number) => (row === 0 ? 0 : row + DIVIDER)

// Changes are made in the text of the table, so that a line that has none stays as somebody has written it.

type Edit = (cells: readonly string[], line: number) => readonly string[]

function editRows(source: string, edit: Edit): string {
  const lines = source.split('\n').map((text, line) => {
    const row = readRow(text)
    return writeRow({ ...row, cells: edit(row.cells, line) })
  })
  return lines.join('\n')
}

/** A row may end before its last columns. */
const filledUpTo = (cells: readonly string[], count: number) => [
  ...cells,
  ...Array.from({ length: Math.max(0, count - cells.length) }, () => blank(MIN_WIDTH)),
]

/** What stands between the pipes of a cell, with the blanks around it. */
export const writtenCell = (source: string, { row, column }: CellPlace): string =>
  readRow(source.split('\n')[lineOf(row)] ?? '').cells[column] ?? ''

/** Puts a text into a cell. It fills the place that it had when it was `written` so, and more when it needs more. */
export function withCell(source: string, place: CellPlace, text: string, written = writtenCell(source, place)): string {
  const { column } = place
  const before = written.trim() ? (/^\s*/.exec(written)?.[0] ?? '') : ' '
  const after = written.trim() && !/\s$/.test(written) ? 0 : 1
  const content = before + safeCell(text)
  const cell = content + blank(Math.max(after, widthOf(written) - widthOf(content)))
  return editRows(source, (cells, line) =>
    line === lineOf(place.row) ? filledUpTo(cells, column + 1).with(column, cell) : cells,
  )
}

/** A pipe or a line break of its own would cut the row. */
function safeCell(text: string): string {
  return text
    .trim()
    .replace(/\\[\s\S]|\|/g, (found) => (found === '|' ? '\\|' : found))
    .replace(/\r?\n/g, '<br>')
}

/** Writes a column with another width, in characters, and its cells in line. */
export function withWidth(source: string, column: number, width: number): string {
  const texts = source
    .split('\n')
    .flatMap((text, line) => (line === DIVIDER ? [] : (splitTableRow(text)[column]?.text ?? '')))
  const wanted = Math.max(MIN_WIDTH, Math.round(width), ...texts.map(widthOf))
  return editRows(source, (cells, line) => {
    const text = cells[column]?.trim()
    if (text === undefined) return cells
    const [start, end] = [text.startsWith(':') ? ':' : '', text.endsWith(':') ? ':' : '']
    const written =
      line === DIVIDER
        ? start + '-'.repeat(wanted - start.length - end.length) + end
        : text + blank(wanted - widthOf(text))
    return cells.with(column, ` ${written} `)
  })
}

export type TableAction =
  'add-row-above' | 'add-row-below' | 'delete-row' | 'add-column-left' | 'add-column-right' | 'delete-column'

/** What the action makes of the table, and the cell that comes next. */
export function applyTableAction(
  source: string,
  action: TableAction,
  { row, column }: CellPlace,
): { readonly source: string; readonly cell: CellPlace } {
  const lines = source.split('\n')
  const withRow = (wanted: number) => {
    // Nothing stands above the header.
    const at = Math.max(wanted, 1)
    const divider = readRow(lines[DIVIDER] ?? '')
    const emptyRow = writeRow({ ...divider, cells: divider.cells.map((cell) => blank(cell.length)), end: '|' })
    return { source: lines.toSpliced(lineOf(at), 0, emptyRow).join('\n'), cell: { row: at, column } }
  }
  const insertAt = (at: number) => ({
    source: editRows(source, (cells, line) => {
      if (line > DIVIDER && cells.length < at) return cells
      return filledUpTo(cells, at).toSpliced(
        at,
        0,
        line === DIVIDER ? ` ${'-'.repeat(MIN_WIDTH)} ` : blank(MIN_WIDTH + 2),
      )
    }),
    cell: { row, column: at },
  })
  switch (action) {
    case 'add-row-above':
      return withRow(row)
    case 'add-row-below':
      return withRow(row + 1)
    case 'delete-row':
      return { source: lines.toSpliced(lineOf(row), 1).join('\n'), cell: { row: row - 1, column } }
    case 'add-column-left':
      return insertAt(column)
    case 'add-column-right':
      return insertAt(column + 1)
    case 'delete-column':
      return {
        source: editRows(source, (cells) => cells.toSpliced(column, 1)),
        cell: { row, column: Math.max(column - 1, 0) },
      }
  }
}
