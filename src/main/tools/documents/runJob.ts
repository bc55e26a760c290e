import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { DocumentAnswer, DocumentJob } from './build/thread'

const TIME_LIMIT_MS = 120_000
const MAX_HEAP_MB = 1024

/** Builds or reads a document in a thread of its own, with little memory: a small file can unfold into a huge one. */
export function runDocumentJob(
  workersDir: string,
  job: DocumentJob,
): Promise<Exclude<DocumentAnswer, { error: string }>> {
  const worker = new Worker(path.join(workersDir, 'documents.js'), {
    workerData: job,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  })
  let timer: NodeJS.Timeout | undefined
  return new Promise<Exclude<DocumentAnswer, { error: string }>>((resolve, reject) => {
    timer = setTimeout(() => reject(new Error('The document takes too long. Make it smaller.')), TIME_LIMIT_MS)
    worker.on('message', (answer: DocumentAnswer) =>
      'error' in answer ? reject(new Error(answer.error)) : resolve(answer),
    )
    worker.on('error', (error) =>
      reject(/memory/i.test(error.message) ? new Error('The document is too large to be worked on.') : error),
    )
    worker.on('exit', () => reject(new Error('The document could not be worked on.')))
  }).finally(() => {
    clearTimeout(timer)
    void worker.terminate()
  })
}
