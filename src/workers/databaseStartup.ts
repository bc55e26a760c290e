import { parentPort, workerData } from 'node:worker_threads'
import { runDatabaseStartup, type StartupOptions } from '../main/localDb/startup'
import type { StartupMessage } from '../main/localDb/startupThread'

// The thread in which a database is migrated, backed up and repaired before anybody uses it.
const port = parentPort
if (!port) throw new Error('the start-up of the database runs in a worker thread')
const post = (message: StartupMessage) => port.postMessage(message)
const outcome = await runDatabaseStartup(workerData as StartupOptions, (level, payload) =>
  post({ kind: 'log', level, payload }),
)
post({ kind: 'outcome', outcome })
