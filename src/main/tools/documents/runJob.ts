import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { askThread } from '../../foundation/threads'
import type { DocumentAnswer, DocumentJob } from './build/documentJobs'

const LIMITS = { limitMs: 120_000, maxHeapMb: 1024 }

/** Builds or reads a document in a thread of its own, with little memory: a small file can unfold into a huge one. */
export async function runDocumentJob(workersDir: string, job: DocumentJob): Promise<DocumentAnswer> {
  try {
    return await askThread(path.join(workersDir, 'documents.js'), job, LIMITS)
  } catch (cause) {
    if (cause instanceof Error && cause.name === 'TimeoutError') {
      throw new Error('The document takes too long. Make it smaller.', { cause })
    }
    if (errorCode(cause) === 'ERR_WORKER_OUT_OF_MEMORY') {
      throw new Error('The document is too large to be worked on.', { cause })
    }
    throw cause
  }
}
