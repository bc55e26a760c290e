/*
 * Checks the table functions on Markdown text: splitting rows, typing into cells, setting widths,
 * and adding or deleting rows and columns. Many cases compare whole lines, because an edit must
 * leave the other lines exactly as they were written.
 */
import { expect, test } from 'vitest'
import {
  applyTableAction,
  parseTableModel,
  splitTableRow,
  type TableAction,
  withCell,
  withWidth,
  writtenCell,
} from './tableModel'

// A backslash takes the next character with it, so `\|` stays in its cell, while the pipe behind
// `\\` separates.
test.each([
  ['| a | b |', ['a', 'b']],
  ['| a | b', ['a', 'b']],
  ['a | b |', ['a', 'b']],
  ['| a \\| b | c\\\\|', ['a \\| b', 'c\\\\']],
  ['|  | b |  |', ['', 'b', '']],
])('%j has the cells %j', (row, cells) => expect(splitTableRow(row).map(({ text }) => text)).toEqual(cells))

const source = '| Place | High  |\n| :---- | ----: |\n| Brest | 04:12 |\n| Kiel  |       |'
const read = (text: string) => {
  const model = parseTableModel(text)
  if (!model) throw new Error('it is a table')
  return model
}
const cells = (text: string) =>
  text.split('\n').map((row) =>
    splitTableRow(row)
      .map((cell) => cell.text)
      .join(' '),
  )

test('a table stays one whatever is typed into a cell', () => {
  const typed = withCell(source, { row: 1, column: 0 }, 'a|b \\| `c|d`\nnext')
  expect(typed.split('\n')[2]).toBe('| a\\|b \\| `c\\|d`<br>next | 04:12 |')
  expect(read(typed).rows[0]).toEqual(['a\\|b \\| `c\\|d`<br>next', '04:12'])
  // Width 1 is raised to 5, the length of `04:12`, which the source already has.
  const [wide, narrow] = [20, 1].map((width) => withWidth(source, 1, width).split('\n').slice(0, 2))
  expect(wide).toEqual(['| Place | High                 |', '| :---- | -------------------: |'])
  expect(narrow).toEqual(source.split('\n').slice(0, 2))
  for (const none of ['| a |\n| - |', '| a | b |', '| a | b |\n| c | d |']) expect(parseTableModel(none)).toBeNull()
})

test.each([
  ['columns that are not in line', '| a | b |\n|---|:-:|\n|cc|  d|\n| long text | e |', '|x |  d|'],
  [
    'a row with more cells than the header',
    '  | a | b |\n  | - | - |\n  | `a|b` | either one |',
    '  | x |b` | either one |',
  ],
  ['a row with fewer cells', '\t| a | b |\n\t| - | - |\n\t||', '\t| x |'],
])('%s: only the cell that is typed into changes', (_, text, expected) => {
  const place = { row: 1, column: 0 }
  // Taken before any edit, so the cell can shrink back after the longer text: `cc` leaves two
  // characters, and `x` becomes `x `.
  const written = writtenCell(text, place)
  const longer = withCell(text, place, 'longer than before', written)
  const typed = withCell(longer, place, 'x', written)
  expect(typed.split('\n')).toEqual(text.split('\n').with(2, expected))
  // A cell with nothing between its pipes gets blanks when it is written, so it can't return
  // exactly.
  if (written) expect(withCell(typed, place, written, written)).toBe(text)
})

test.each<[TableAction, number, number, string[]]>([
  ['add-row-above', 0, 0, ['Place High', ' ', 'Brest 04:12', 'Kiel ']],
  ['add-row-below', 1, 0, ['Place High', 'Brest 04:12', ' ', 'Kiel ']],
  ['delete-row', 1, 0, ['Place High', 'Kiel ']],
  ['add-column-left', 1, 1, ['Place  High', 'Brest  04:12', 'Kiel  ']],
  ['add-column-right', 1, 1, ['Place High ', 'Brest 04:12 ', 'Kiel  ']],
  ['delete-column', 1, 0, ['High', '04:12', '']],
])('%s at row %i, column %i', (action, row, column, expected) => {
  // Drops the divider line, which the expected rows leave out.
  expect(cells(applyTableAction(source, action, { row, column }).source).toSpliced(1, 1)).toEqual(expected)
})
