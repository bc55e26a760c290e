import type { DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import type { ListRow } from '../model/listRows'

export const HEADER_HEIGHT = 32

/** The lines in a row. */
export function linesOf(row: ListRow): readonly DiffLine[] {
  if (row.kind !== 'diff' || row.row.type === 'separator') return []
  return [row.row.type === 'line' ? row.row.line : row.row.left, row.row.type === 'line' ? null : row.row.right].filter(
    (line) => line !== null,
  )
}

/** The same for all lines of a hunk. */
export function hunkKey(row: ListRow | null | undefined): string | null {
  return row?.kind === 'diff' ? `${row.file.key} ${row.row.hunk.index}` : null
}

/** The last of these ascending numbers that is not above the given one; -1 without any. */
export function lastUpTo(numbers: readonly number[], limit: number): number {
  let low = 0
  let high = numbers.length
  while (low < high) {
    const middle = (low + high) >> 1
    if ((numbers[middle] ?? 0) <= limit) low = middle + 1
    else high = middle
  }
  return numbers[low - 1] ?? -1
}

/** The row at this place, or the one behind it where only a count of hidden lines stands there. */
export function nextRow(rows: readonly ListRow[], place: number, by: 1 | -1): number {
  const next = Math.max(0, Math.min(rows.length - 1, place))
  const row = rows[next]
  return row?.kind === 'diff' && row.row.type === 'separator' ? next + by : next
}

/** The next section, file or hunk. */
export function nextStop(rows: readonly ListRow[], place: number, by: 1 | -1): number {
  for (let next = place + by; next >= 0 && next < rows.length; next += by) {
    const row = rows[next]
    if (row && (row.kind !== 'diff' || (row.row.type !== 'separator' && row.row.startsHunk))) return next
  }
  return by > 0 ? rows.length - 1 : 0
}

/** How wide the line numbers of a file are. */
export function digitsOf(row: Extract<ListRow, { kind: 'diff' }>): number {
  const last = row.diff.hunks.at(-1)
  return String(last ? Math.max(last.oldStart + last.oldLines, last.newStart + last.newLines) : 0).length
}

export function estimateHeight(row: ListRow | undefined, lineHeight: number): number {
  if (row?.kind === 'diff') return lineHeight
  return row?.kind === 'instead' ? 56 : HEADER_HEIGHT
}

/** How wide the longest line is, in characters. Wide ones count twice. */
export function widestLine(rows: readonly ListRow[]): number {
  let widest = 0
  for (const row of rows) {
    for (const { content } of linesOf(row)) {
      if (content.length * 2 > widest) widest = Math.max(widest, columnsOf(content))
    }
  }
  return Math.min(widest, 3000)
}

function columnsOf(text: string): number {
  let columns = 0
  for (let i = 0; i < text.length && i < 3000; i++) {
    const code = text.charCodeAt(i)
    columns += code === 9 ? 4 : code > 0x2e80 ? 2 : 1
  }
  return columns
}
