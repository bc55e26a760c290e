/*
 * Registers the four tools that write a document: Word, PowerPoint, Excel and PDF. Each handler
 * measures its input first and then gives `write` a function that makes the bytes. `write` settles
 * the root and the target, runs that function and publishes the result as a whole. The Office
 * formats are built by a document job, while for a PDF the HTML becomes a self-contained report
 * that the shell prints.
 */
import path from 'node:path'
import * as z from 'zod'
import { okPayload, type ToolCaller } from '../framework'
import { DOCS_THEME_NAMES } from './build/documentThemes'
import type { BuildJob, Sheet, Slide } from './build/types'
import { DocsPathError } from './documentErrors'
import { prepareOutputPath, readInput, resolveSessionRoot } from './documentPaths'
import type { DocsToolRegistry, DocumentToolsOptions } from './index'
import { publishDocument } from './publish'
import { prepareReport } from './report'
import { runDocumentJob } from './runJob'

const MAX_TEXT_BYTES = 8 * 1024 * 1024
/**
 * For the whole workbook, header cells included.
 */
const MAX_CELLS = 500_000
const MAX_SLIDES = 200
/**
 * For one file; `prepareReport` limits the sum of them.
 */
const MAX_RESOURCE_BYTES = 20 * 1024 * 1024

/**
 * Spread into the input of each writing tool; the handlers gather both fields again as `...file`.
 * Case doesn't matter, so Report.DOCX passes for .docx.
 */
const output = (extension: string) => ({
  path: z
    .string()
    .min(1)
    .refine((file) => path.extname(file).toLowerCase() === extension, `the name must end in ${extension}`)
    .describe(`Where the file goes, ending in ${extension}.`),
  overwrite: z.boolean().default(false).describe('Replace a file that is there already.'),
})
const theme = z.enum(DOCS_THEME_NAMES).default('light').describe('The colours.')
const text = z.string()
const texts = z.array(text).max(50)

const cellValue = z.union([z.string(), z.number(), z.boolean(), z.null()])
const cell = z.union([
  cellValue,
  z.strictObject({
    formula: z.string().min(1).describe('As in a spreadsheet, without "=".'),
    result: z.union([z.string(), z.number(), z.boolean()]).optional().describe('Shown until it is calculated.'),
  }),
])

/**
 * Strict, so a misspelt field is refused and doesn't silently vanish from the slide.
 */
const slide = z.strictObject({
  title: text.min(1),
  subtitle: text.optional(),
  body: text.optional(),
  bullets: texts.optional(),
  notes: text.optional().describe('For the speaker.'),
  columns: z
    .array(z.strictObject({ title: text, bullets: texts.optional(), body: text.optional() }))
    .max(4)
    .optional(),
  metrics: z
    .array(z.strictObject({ value: z.union([text, z.number()]), label: text, detail: text.optional() }))
    .max(6)
    .optional()
    .describe('Large numbers.'),
})

export function addWritingTools(registry: DocsToolRegistry, { workersDir, shell }: DocumentToolsOptions): void {
  interface Output {
    readonly path: string
    readonly overwrite: boolean
  }

  async function write(
    caller: ToolCaller,
    { path: file, overwrite }: Output,
    make: (root: string) => Promise<Uint8Array>,
  ) {
    const root = resolveSessionRoot(caller)
    // Comes before the making, so that a target refused here costs no work.
    const target = await prepareOutputPath(root, file, overwrite)
    const bytes = await make(root)
    // `overwrite` is needed once more: a file may have appeared under this name while the document
    // was made, and then publishing fails unless it may be replaced.
    await publishDocument(root, target, bytes, overwrite)
    return okPayload({ path: target, bytes: bytes.length })
  }

  async function build(job: BuildJob): Promise<Uint8Array> {
    const answer = await runDocumentJob(workersDir, job)
    // Jobs that read answer with a table, so the type has to be narrowed.
    if (!('bytes' in answer)) throw new Error('no document was built')
    return answer.bytes
  }

  registry.register({
    name: 'make_docx',
    category: 'documents',
    description: 'Writes a Word document with a cover from Markdown: headings, lists, tables, quotes, code and links.',
    inputShape: {
      ...output('.docx'),
      title: text.min(1),
      subtitle: text.optional(),
      date: text.optional().describe('On the cover; today when it is missing.'),
      content: text.describe('Markdown, without the title.'),
      theme,
    },
    handler: ({ content, title, subtitle, date, theme: colours, ...file }, caller) => {
      // Bytes, not characters: a Chinese character mostly takes three in UTF-8.
      requireTextWithin(Buffer.byteLength(content))
      return write(caller, file, () =>
        build({ kind: 'docx', title, subtitle, date, markdown: content, theme: colours }),
      )
    },
  })

  registry.register({
    name: 'make_pptx',
    category: 'documents',
    description:
      'Writes a PowerPoint deck. The first slide is a cover when it has only a title and a subtitle. Keep slides short: what is too long gets smaller.',
    inputShape: { ...output('.pptx'), title: text.min(1), slides: z.array(slide).min(1).max(MAX_SLIDES), theme },
    handler: ({ title, slides, theme: colours, ...file }, caller) => {
      // The slides share one limit; it doesn't apply to each alone.
      requireTextWithin(slides.reduce((sum, one) => sum + slideTextBytes(one), 0))
      return write(caller, file, () => build({ kind: 'pptx', title, slides, theme: colours }))
    },
  })

  // Excel takes at most 31 characters for the name of a sheet, forbids the signs in the pattern
  // and treats "Sales" and "sales" as the same. The schema refuses such names before a workbook is
  // begun.
  registry.register({
    name: 'make_xlsx',
    category: 'documents',
    description: 'Writes an Excel workbook. Each sheet has a header row, which stays in view, and rows of cells.',
    inputShape: {
      ...output('.xlsx'),
      sheets: z
        .array(
          z.strictObject({
            name: text
              .min(1)
              .max(31)
              .regex(/^[^\\/?*[\]:]+$/),
            header: z.array(cell).default([]),
            rows: z.array(z.array(cell)),
          }),
        )
        .min(1)
        .refine((sheets) => new Set(sheets.map(({ name }) => name.toLowerCase())).size === sheets.length, {
          message: 'two sheets have the same name',
        }),
      theme,
    },
    handler: ({ sheets, theme: colours, ...file }, caller) => {
      assertXlsxAggregateBounds(sheets)
      return write(caller, file, () => build({ kind: 'xlsx', sheets, theme: colours }))
    },
  })

  registry.register({
    name: 'render_pdf',
    category: 'documents',
    description:
      'Prints an HTML report as a PDF on A4 pages, with a style of its own. Pictures, fonts and style sheets come from files of the session or data URIs, never from the internet. Scripts do not run.',
    inputShape: {
      ...output('.pdf'),
      html: text.min(1).describe('The whole page. Its title and body are used.'),
      theme,
    },
    handler: ({ html, theme: colours, ...file }, caller) => {
      requireTextWithin(Buffer.byteLength(html))
      return write(caller, file, async (root) => {
        // Reads each resource under the root of the session, just as the reading tools do with
        // their input.
        const read = async (resource: string) => {
          const tooLarge = () =>
            new DocsPathError('FILE_TOO_LARGE', `Too large: ${resource}`, 'Make the picture smaller and try again.')
          return (await readInput(root, resource, MAX_RESOURCE_BYTES, tooLarge)).data
        }
        // No report.html has to exist. The name only gives relative addresses a folder to start
        // from: with the root /work, `img/a.png` is /work/img/a.png.
        const report = await prepareReport(html, { theme: colours, baseFile: path.join(root, 'report.html'), read })
        return shell.printPdf(report)
      })
    },
  })
}

function requireTextWithin(bytes: number): void {
  // Exactly 8,388,608 bytes still pass.
  if (bytes <= MAX_TEXT_BYTES) return
  throw new DocsPathError('FILE_TOO_LARGE', 'The text has more than 8 MB.', 'Shorten it, or make several documents.')
}

/**
 * Missing fields count nothing, and numbers count as they are written. A slide titled "Q1" with
 * one metric of value 42 and label "new" has 2 + 2 + 3 = 7 bytes.
 */
function slideTextBytes({ title, subtitle, body, notes, bullets = [], columns = [], metrics = [] }: Slide): number {
  const all = [
    ...[title, subtitle, body, notes, ...bullets],
    ...columns.flatMap((column) => [column.title, column.body, ...(column.bullets ?? [])]),
    ...metrics.flatMap(({ value, label, detail }) => [String(value), label, detail]),
  ]
  return all.reduce((sum, one) => sum + Buffer.byteLength(one ?? ''), 0)
}

/**
 * Both sums run on over all sheets and are checked after each, so the count stops at the sheet
 * that goes too far. Three sheets of 200,000 cells fail at the third, with 600,000.
 */
function assertXlsxAggregateBounds(sheets: readonly Sheet[]): void {
  let cells = 0
  let bytes = 0
  for (const { header, rows } of sheets) {
    for (const row of [header, ...rows]) {
      cells += row.length
      for (const one of row) {
        // `typeof null` is "object" too, hence the second test. A formula counts with its stored
        // result; numbers, booleans and empty cells count as cells but add no bytes.
        const said = typeof one === 'object' && one !== null ? [one.formula, one.result] : [one]
        for (const part of said) if (typeof part === 'string') bytes += Buffer.byteLength(part)
      }
    }
    if (cells > MAX_CELLS) {
      const hint = `Make several workbooks with at most ${MAX_CELLS} cells each.`
      throw new DocsPathError('FILE_TOO_LARGE', `The workbook has more than ${MAX_CELLS} cells.`, hint)
    }
    if (bytes > MAX_TEXT_BYTES) {
      throw new DocsPathError(
        'FILE_TOO_LARGE',
        'The text of the workbook has more than 8 MB.',
        'Shorten it, or make several workbooks.',
      )
    }
  }
}
