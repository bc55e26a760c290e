import { parentPort, workerData } from 'node:worker_threads'
import { serveDocumentJob } from '../main/tools/documents/build/thread'

if (!parentPort) throw new Error('documents are built in a thread')
serveDocumentJob(parentPort, workerData)
