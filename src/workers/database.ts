import { parentPort, workerData } from 'node:worker_threads'
import { createDatabaseWorker, type DatabaseWorkerData } from '../main/localDb/databaseWorker'

// The thread that owns the connection to the active owner's database.
const port = parentPort
if (!port) throw new Error('the database worker runs in a worker thread')
port.on(
  'message',
  createDatabaseWorker(workerData as DatabaseWorkerData, (message) => port.postMessage(message)),
)
