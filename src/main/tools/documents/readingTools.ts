/*
 * Registers two tools that only read: one answers a window of rows and columns of a table, the
 * other describes chosen pages of a PDF. Both take the root from the caller's session and read the
 * file under a size limit before anything is parsed. A table is then parsed by a document job and
 * cut to what fits into an answer; a PDF goes to an inspection with limits on time, pages and
 * size.
 */
import * as z from 'zod'
import { inspectPdfPagesInChild } from '../../foundation/pdf'
import { errorPayload, okPayload } from '../framework'
import type { TablePart } from './build/types'
import { DocsPathError } from './documentErrors'
import { readInput, resolveSessionRoot } from './documentPaths'
import type { DocsToolRegistry, DocumentToolsOptions } from './index'
import { runDocumentJob } from './runJob'

const MB = 1024 * 1024
const MAX_TABLE_BYTES = 32 * MB
const MAX_WORKBOOK_BYTES = 64 * MB
/** A single cell can hold a book. */
const MAX_TABLE_CHARS = 200_000
const MAX_PDF_BYTES = 64 * MB
const MAX_PDF_PAGES = 50
const PREVIEW_CHARS = 2000
const PDF_TIME_LIMIT_MS = 30_000

/**
 * The outer call fixes the kind and the limit, the inner one takes the size once it is known. A
 * text table of 41,943,040 bytes is told as 40.0 MB, with at most 32 MB allowed.
 */
const tooLarge = (what: string, limit: number) => (size: number) =>
  new DocsPathError(
    'FILE_TOO_LARGE',
    `The ${what} is too large: ${size} bytes`,
    `It has ${(size / MB).toFixed(1)} MB, and at most ${limit / MB} MB can be read at once. Ask the user to split it, or use a program of the command line.`,
  )

export function addReadingTools(registry: DocsToolRegistry, { workersDir, shell }: DocumentToolsOptions): void {
  registry.register({
    name: 'read_sheet',
    category: 'documents',
    description:
      'Reads a part of a spreadsheet (.xlsx) or of a text table (.csv, .tsv). The answer tells how many rows and columns there are.',
    inputShape: {
      path: z.string().min(1),
      sheet: z
        .union([z.string(), z.number().int().min(1)])
        .optional()
        .describe('A name, or a number from 1.'),
      start_row: z.number().int().min(1).default(1),
      max_rows: z.number().int().min(1).max(1000).default(100),
      start_column: z.number().int().min(1).default(1),
      max_columns: z.number().int().min(1).max(200).default(50),
    },
    handler: async (args, caller) => {
      const { path: file, sheet, start_row: startRow, max_rows: maxRows } = args
      const part = { startRow, maxRows, startColumn: args.start_column, maxColumns: args.max_columns }
      const root = resolveSessionRoot(caller)
      // The name alone decides the kind, and with it the limit, so this comes before the file is
      // read.
      const isWorkbook = /\.xlsx$/i.test(file)
      if (!isWorkbook && !/\.(?:csv|tsv|txt)$/i.test(file)) {
        return errorPayload('UNSUPPORTED_TYPE', 'Only .xlsx, .csv and .tsv files can be read.')
      }
      const [what, limit] = isWorkbook ? ['workbook', MAX_WORKBOOK_BYTES] : ['text table', MAX_TABLE_BYTES]
      const { data, extension } = await readInput(
        root,
        file,
        limit as number,
        tooLarge(what as string, limit as number),
      )
      // Text is split at commas unless the file is a .tsv, so a .txt counts as comma-separated.
      const answer = await runDocumentJob(
        workersDir,
        isWorkbook
          ? { kind: 'read-xlsx', data, sheet, ...part }
          : { kind: 'read-text', data, delimiter: extension === '.tsv' ? '\t' : ',', ...part },
      )
      // The jobs share one type of answer, and some carry no table.
      return 'table' in answer ? okPayload(withinLimit(answer.table)) : errorPayload('INTERNAL', 'nothing was read')
    },
  })

  registry.register({
    name: 'inspect_pdf',
    category: 'documents',
    description:
      'Tells the number of pages of a PDF, and of chosen pages their size, their text and whether they are blank.',
    inputShape: {
      path: z.string().min(1),
      pages: z.array(z.number().int().min(1)).min(1).max(MAX_PDF_PAGES).default([1, 2, 3]),
    },
    handler: async ({ path: file, pages }, caller) => {
      const root = resolveSessionRoot(caller)
      const { data } = await readInput(root, file, MAX_PDF_BYTES, tooLarge('PDF', MAX_PDF_BYTES))
      const inspection = await inspectPdfPagesInChild(shell.startHelper, data, {
        pages,
        previewChars: PREVIEW_CHARS,
        timeoutMs: PDF_TIME_LIMIT_MS,
        maxPages: MAX_PDF_PAGES,
        maxInputBytes: MAX_PDF_BYTES,
      })
      return okPayload({ ...inspection })
    },
  })
}

/** As many of the rows as an agent can read at once. */
function withinLimit({ rows, ...about }: TablePart) {
  // Counted in characters of each row's JSON. With rows of 90,000 characters the room goes to
  // 110,000, 20,000 and then -70,000: the third row, at index 2, is the first that doesn't fit, so
  // `end` is 2 and two rows stay.
  let room = MAX_TABLE_CHARS
  const end = rows.findIndex((row) => {
    room -= JSON.stringify(row).length
    return room < 0
  })
  // -1 means that every row fits. If the first row alone is too long, `end` is 0 and no row is
  // answered, only the hint.
  if (end < 0) return { ...about, rows }
  const hint = `Only the first ${end} of these rows fit into the answer. Ask for the others by start_row, or for fewer columns.`
  return { ...about, rows: rows.slice(0, end), hint }
}
