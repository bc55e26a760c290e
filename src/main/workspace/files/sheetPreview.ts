import fs from 'node:fs/promises'
import { MAX_SHEET_BYTES } from './limits'

const FIRST_CELLS = { startRow: 1, maxRows: 4, startColumn: 1, maxColumns: 3 } as const

/** The first cells of a spreadsheet as texts; null for what is none, is empty, or is too large to be read for a glance. */
export async function readSheetPreview(
  file: string,
  workersDir: string,
): Promise<readonly (readonly string[])[] | null> {
  const [extension] = /\.(?:xlsx|csv|tsv)$/i.exec(file) ?? []
  const status = await fs.stat(file)
  if (!extension || !status.isFile() || status.size > MAX_SHEET_BYTES) return null
  const data = await fs.readFile(file)
  const { runDocumentJob } = await import('../../tools/documents')
  const answer = await runDocumentJob(
    workersDir,
    extension.toLowerCase() === '.xlsx'
      ? { kind: 'read-xlsx', data, ...FIRST_CELLS }
      : { kind: 'read-text', data, delimiter: extension.toLowerCase() === '.tsv' ? '\t' : ',', ...FIRST_CELLS },
  )
  const rows = 'table' in answer ? answer.table.rows : []
  return rows.length ? rows.map((row) => row.map((cell) => String(cell ?? ''))) : null
}
