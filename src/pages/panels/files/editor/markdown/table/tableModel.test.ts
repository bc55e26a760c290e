import { expect, test } from 'vitest'
import {
  applyTableAction,
  parseTableModel,
  splitTableRow,
  type TableAction,
  withCell,
  withWidth,
  writeTable,
} from './tableModel'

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

test('a table is written as it was read, and stays one whatever is typed into a cell', () => {
  expect(writeTable(read(source))).toBe(source)
  const typed = withCell(read(source), { row: 1, column: 0 }, 'a|b \\| `c|d`\nnext')
  const [, , row] = writeTable(typed).split('\n')
  expect(row).toBe('| a\\|b \\| `c\\|d`<br>next | 04:12 |')
  expect(read(writeTable(typed)).rows[0]).toEqual(['a\\|b \\| `c\\|d`<br>next', '04:12'])
  const [wide, narrow] = [20, 1].map((width) => writeTable(withWidth(read(source), 1, width)).split('\n')[0])
  expect([wide, narrow]).toEqual(['| Place | High                 |', '| Place | High  |'])
  for (const none of ['| a |\n| - |', '| a | b |', '| a | b |\n| c | d |']) expect(parseTableModel(none)).toBeNull()
})

test.each<[TableAction, number, number, string[]]>([
  ['add-row-above', 0, 0, ['Place High', ' ', 'Brest 04:12', 'Kiel ']],
  ['add-row-below', 1, 0, ['Place High', 'Brest 04:12', ' ', 'Kiel ']],
  ['delete-row', 1, 0, ['Place High', 'Kiel ']],
  ['add-column-left', 1, 1, ['Place  High', 'Brest  04:12', 'Kiel  ']],
  ['add-column-right', 1, 1, ['Place High ', 'Brest 04:12 ', 'Kiel  ']],
  ['delete-column', 1, 0, ['High', '04:12', '']],
])('%s at row %i, column %i', (action, row, column, expected) => {
  const { header, rows } = applyTableAction(read(source), action, { row, column }).model
  expect([header, ...rows].map((cells) => cells.join(' '))).toEqual(expected)
})
