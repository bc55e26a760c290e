/*
 * Runs one document job in a worker thread and posts the outcome to the given port. The module for
 * the kind of job is imported only when needed, and its result is wrapped as bytes or as a table.
 * A failure travels as plain text under its own key, so the receiver tells the three outcomes
 * apart by which key is there.
 */
import type { MessagePort } from 'node:worker_threads'
import { errorText } from '../../../foundation/errorCode'
import type { BuildJob, ReadJob, TablePart } from './types'

export type DocumentJob = BuildJob | ReadJob

export type DocumentAnswer = { readonly bytes: Uint8Array } | { readonly table: TablePart } | { readonly error: string }

/** Does one job and ends: what a hostile file has filled goes with the thread. */
export function serveDocumentJob(port: MessagePort, job: DocumentJob): void {
  // The buffer of a built document is transferred, not copied, and can't be used here afterwards.
  // A table is cloned.
  perform(job).then(
    (answer) => port.postMessage(answer, 'bytes' in answer ? [answer.bytes.buffer as ArrayBuffer] : []),
    (error) => port.postMessage({ error: errorText(error) } satisfies DocumentAnswer),
  )
}

async function perform(job: DocumentJob): Promise<DocumentAnswer> {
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
