/*
 * Picks the builder or reader by the kind of the job and wraps its result: bytes for a built
 * document, a table for a read one. Each module is imported only in its own case, so reading plain
 * text never loads the library for slides.
 */
import type { BuildJob, ReadJob, TablePart } from './types'

export type DocumentJob = BuildJob | ReadJob

export type DocumentAnswer = { readonly bytes: Uint8Array } | { readonly table: TablePart }

/** Does one job. What a hostile file has filled goes with the thread. */
export async function performDocumentJob(job: DocumentJob): Promise<DocumentAnswer> {
  switch (job.kind) {
    case 'docx':
      return { bytes: await (await import('./word')).buildWord(job) }
    case 'pptx':
      return { bytes: await (await import('./slides')).buildSlides(job) }
    case 'xlsx':
      return { bytes: await (await import('./workbook')).buildWorkbook(job) }
    case 'read-xlsx':
      return { table: await (await import('./workbook')).readWorkbook(job) }
    case 'read-text':
      return { table: (await import('./textTable')).readTextTable(job) }
  }
}
