/*
 * Does one document job from the worker data; the buffer behind any bytes is listed for
 * answerOnce.
 */
import { workerData } from 'node:worker_threads'
import { answerOnce } from '../main/foundation/threads'
import { performDocumentJob } from '../main/tools/documents/build/documentJobs'

void answerOnce(
  () => performDocumentJob(workerData),
  (answer) => ('bytes' in answer ? [answer.bytes.buffer as ArrayBuffer] : []),
)
