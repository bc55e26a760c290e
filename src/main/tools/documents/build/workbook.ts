/*
 * Turns lists of cells into the bytes of an xlsx workbook, and such bytes back into plain cells.
 * Writing goes sheet by sheet: a styled header if there is one, then the rows, then column widths
 * measured on the same data. Reading cuts one window out of one sheet and adds the full size and
 * all sheet names, so that a caller can ask for the next part.
 */
import ExcelJS from 'exceljs'
import { DOCS_THEMES } from './documentThemes'
import type { Cell, CellValue, ReadWorkbookJob, TablePart, WorkbookJob } from './types'

const MAX_COLUMN_WIDTH = 60

export async function buildWorkbook({ sheets, theme: name }: WorkbookJob): Promise<Uint8Array> {
  const theme = DOCS_THEMES[name]
  const workbook = new ExcelJS.Workbook()
  workbook.creator = 'Marnu'
  for (const { name: sheetName, header, rows } of sheets) {
    const sheet = workbook.addWorksheet(sheetName, { views: [{ state: 'frozen', ySplit: header.length ? 1 : 0 }] })
    if (header.length) {
      const row = sheet.addRow(header.map(toCell))
      row.font = { bold: true, color: { argb: `FF${theme.accentOn}` } }
      row.eachCell((cell) => {
        cell.fill = { type: 'pattern', pattern: 'solid', fgColor: { argb: `FF${theme.accent}` } }
      })
      sheet.autoFilter = { from: { row: 1, column: 1 }, to: { row: 1, column: header.length } }
    }
    for (const row of rows) sheet.addRow(row.map(toCell))
    // There are none, not even an empty list, where nothing stands in the sheet.
    sheet.columns?.forEach((column, index) => {
      // Only the header and the first 200 rows count for the width. A widest text of 6 characters
      // gives 8 and is raised to 10, one of 70 gives 72 and is held at 60.
      const cells = [header[index], ...rows.slice(0, 200).map((row) => row[index])]
      const widest = Math.max(...cells.map((cell) => String(shownOf(cell) ?? '').length))
      column.width = Math.min(MAX_COLUMN_WIDTH, Math.max(10, widest + 2))
    })
  }
  return new Uint8Array(await workbook.xlsx.writeBuffer())
}

const shownOf = (cell: Cell | undefined): CellValue | undefined =>
  typeof cell === 'object' && cell !== null ? (cell.result ?? cell.formula) : cell

/**
 * A leading = is dropped, so "=B2*2" and "B2*2" are stored alike.
 */
const toCell = (cell: Cell) =>
  typeof cell === 'object' && cell !== null ? { formula: cell.formula.replace(/^=/, ''), result: cell.result } : cell

export async function readWorkbook(job: ReadWorkbookJob): Promise<TablePart> {
  const workbook = new ExcelJS.Workbook()
  const { data } = job
  // The bytes may be a view into a larger buffer, so just their own stretch is copied out.
  await workbook.xlsx.load(data.buffer.slice(data.byteOffset, data.byteOffset + data.byteLength) as ArrayBuffer)
  const sheets = workbook.worksheets.map(({ name }) => name)
  // A number counts from 1, so 0 finds no sheet and ends in the error below.
  const sheet =
    typeof job.sheet === 'number'
      ? workbook.worksheets[job.sheet - 1]
      : job.sheet === undefined
        ? workbook.worksheets[0]
        : workbook.getWorksheet(job.sheet)
  if (!sheet) throw new Error(`There is no such sheet. The workbook has: ${sheets.join(', ')}`)
  const { rowCount: totalRows, columnCount: totalColumns } = sheet
  const endColumn = Math.min(totalColumns, job.startColumn + job.maxColumns - 1)
  const rows: CellValue[][] = []
  // With startRow 2 and maxRows 3 this reads rows 2 to 4, or fewer if the sheet ends sooner.
  for (let row = job.startRow; row <= Math.min(totalRows, job.startRow + job.maxRows - 1); row++) {
    const cells: CellValue[] = []
    for (let column = job.startColumn; column <= endColumn; column++) {
      cells.push(readCell(sheet.getRow(row).getCell(column).value))
    }
    rows.push(cells)
  }
  return { rows, totalRows, totalColumns, startColumn: job.startColumn, endColumn, sheet: sheet.name, sheets }
}

/**
 * The text of a link and the result of a formula can be objects themselves, hence the calls to
 * itself. A formula without a stored result reads as null.
 */
function readCell(value: ExcelJS.CellValue): CellValue {
  if (value === undefined || value === null) return null
  if (value instanceof Date) return value.toISOString()
  if (typeof value !== 'object') return value
  if ('richText' in value) return value.richText.map(({ text }) => text).join('')
  if ('text' in value) return readCell(value.text as ExcelJS.CellValue)
  if ('error' in value) return value.error
  return 'result' in value ? readCell(value.result as ExcelJS.CellValue) : null
}
