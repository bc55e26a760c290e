/*
 * Runs the database start-up in a worker thread and turns its messages into one promise. Log
 * messages go to the caller's report and the outcome settles the promise. A thread that ends
 * without an outcome has its leases released by their token and resolves as a failure instead of
 * rejecting.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { errorText } from '../foundation/errorCode'
import type { Report } from './databaseFiles'
import { releaseLeasesOf } from './schemaLease'
import type { StartupOptions, StartupOutcome } from './startup'

export type StartupMessage =
  | { readonly kind: 'log'; readonly level: Parameters<Report>[0]; readonly payload: Parameters<Report>[1] }
  | { readonly kind: 'outcome'; readonly outcome: StartupOutcome }

/** Runs the start-up away from the host's event loop. */
export function runStartupThread(
  workersDir: string,
  options: Omit<StartupOptions, 'leaseToken'>,
  report: Report,
): Promise<StartupOutcome> {
  const leaseToken = randomUUID()
  const workerData: StartupOptions = { ...options, leaseToken }
  return new Promise((resolve) => {
    const fail = (detail: string) => {
      // The process lives on, so nobody else would ever take these leases for dead.
      releaseLeasesOf(options.dbPath, leaseToken)
      resolve({ ready: false, code: 'STARTUP_FAILED', detail })
    }
    // Terminating the thread also fires `exit`. Without this flag that would release the lease
    // that a successful outcome has just handed over. After an `error`, `fail` runs a second time,
    // but a settled promise ignores it.
    let isDone = false
    const thread = new Worker(path.join(workersDir, 'databaseStartup.js'), { workerData })
    thread.on('message', (message: StartupMessage) => {
      if (message.kind === 'log') return report(message.level, message.payload)
      isDone = true
      resolve(message.outcome)
      void thread.terminate()
    })
    thread.on('error', (error) => {
      report('error', { event: 'localDb.startup.threadFailed', error: errorText(error) })
      fail(errorText(error))
    })
    thread.on('exit', (code) => {
      if (!isDone) fail(`the start-up thread exited with code ${code}`)
    })
  })
}
