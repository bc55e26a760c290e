export type Alignment = 'left' | 'center' | 'right' | null

/** A pipe table. Its cells hold Markdown as it stands in the file; every row has a cell for each column. */
export interface TableModel {
  readonly header: readonly string[]
  readonly aligns: readonly Alignment[]
  readonly rows: readonly (readonly string[])[]
  /** How wide each column is written, in characters. */
  readonly widths: readonly number[]
}

const MIN_WIDTH = 3

/** The cells of one row, with the width between their pipes. A pipe behind a backslash belongs to its cell. */
export function splitTableRow(row: string): readonly { readonly text: string; readonly rawWidth: number }[] {
  const line = row.trim().replace(/^\|/, '')
  const cells: string[] = []
  let cell = ''
  for (let at = 0; at < line.length; at++) {
    if (line[at] === '\\') cell += line.slice(at, ++at + 1)
    else if (line[at] === '|') {
      cells.push(cell)
      cell = ''
    } else cell += line[at]
  }
  if (cell.trim() || !line.endsWith('|')) cells.push(cell)
  return cells.map((text) => ({ text: text.trim(), rawWidth: text.length }))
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
        ...[first, ...others].map((cells) => [...(cells[column]?.text ?? '')].length),
      ),
    ),
  }
}

function alignmentOf(cell: string): Alignment {
  if (cell.endsWith(':')) return cell.startsWith(':') ? 'center' : 'right'
  return cell.startsWith(':') ? 'left' : null
}

/** The table as the file holds it, with its columns in line. */
export function writeTable({ header, aligns, rows, widths }: TableModel): string {
  const all = [header, ...rows].map((row) => row.map(safeCell))
  const widest = header.map((_, column) =>
    Math.max(widths[column] ?? MIN_WIDTH, ...all.map((row) => [...(row[column] ?? '')].length)),
  )
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  const written = all.map((row) =>
    line(row.map((cell, column) => cell + ' '.repeat(Math.max(0, (widest[column] ?? 0) - [...cell].length)))),
  )
  const divider = line(
    aligns.map((align, column) => {
      const [start, end] = [
        align === 'left' || align === 'center' ? ':' : '',
        align === 'right' || align === 'center' ? ':' : '',
      ]
      return start + '-'.repeat((widest[column] ?? MIN_WIDTH) - start.length - end.length) + end
    }),
  )
  return [written[0], divider, ...written.slice(1)].join('\n')
}

/** A pipe or a line break of its own would cut the row. */
function safeCell(text: string): string {
  return text
    .trim()
    .replace(/\\[\s\S]|\|/g, (found) => (found === '|' ? '\\|' : found))
    .replace(/\r?\n/g, '<br>')
}

export interface CellPlace {
  /** 0 is the header. */
  readonly row: number
  readonly column: number
}

export function withCell(model: TableModel, { row, column }: CellPlace, text: string): TableModel {
  const edit = (cells: readonly string[]) => cells.map((cell, at) => (at === column ? text : cell))
  if (row === 0) return { ...model, header: edit(model.header) }
  return { ...model, rows: model.rows.map((cells, at) => (at === row - 1 ? edit(cells) : cells)) }
}

/** Another width for a column, in characters. */
export const withWidth = (model: TableModel, column: number, width: number): TableModel => ({
  ...model,
  widths: model.widths.map((present, at) => (at === column ? Math.max(MIN_WIDTH, Math.round(width)) : present)),
})

export type TableAction =
  'add-row-above' | 'add-row-below' | 'delete-row' | 'add-column-left' | 'add-column-right' | 'delete-column'

/** What the action makes of the table, and the cell that comes next. */
export function applyTableAction(
  model: TableModel,
  action: TableAction,
  { row, column }: CellPlace,
): { readonly model: TableModel; readonly cell: CellPlace } {
  const emptyRow = model.header.map(() => '')
  const withRow = (at: number) => ({
    // Nothing stands above the header.
    model: { ...model, rows: model.rows.toSpliced(Math.max(at - 1, 0), 0, emptyRow) },
    cell: { row: Math.max(at, 1), column },
  })
  const withColumns = (change: <T>(cells: readonly T[], empty: T) => T[], next: number) => ({
    model: {
      header: change(model.header, ''),
      aligns: change<Alignment>(model.aligns, null),
      rows: model.rows.map((cells) => change(cells, '')),
      widths: change(model.widths, MIN_WIDTH),
    },
    cell: { row, column: next },
  })
  const insertAt = (at: number) => withColumns((cells, empty) => cells.toSpliced(at, 0, empty), at)
  switch (action) {
    case 'add-row-above':
      return withRow(row)
    case 'add-row-below':
      return withRow(row + 1)
    case 'delete-row':
      return { model: { ...model, rows: model.rows.toSpliced(row - 1, 1) }, cell: { row: row - 1, column } }
    case 'add-column-left':
      return insertAt(column)
    case 'add-column-right':
      return insertAt(column + 1)
    case 'delete-column':
      return withColumns((cells) => cells.toSpliced(column, 1), Math.max(column - 1, 0))
  }
}
