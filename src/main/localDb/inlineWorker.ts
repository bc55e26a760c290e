import { EventEmitter } from 'node:events'
import { createDatabaseWorker, type DatabaseWorkerData, type DbRequest } from './databaseWorker'
import type { WorkerLike } from './transport'

/** Serves the database on this thread, behind the surface of a worker. */
export function createInlineWorker(data: DatabaseWorkerData): WorkerLike {
  const events = new EventEmitter()
  // Messages arrive in a later turn and as copies, as they would from a thread.
  const post = (message: unknown) => {
    const copy = structuredClone(message)
    setImmediate(() => events.emit('message', copy))
  }
  const handle = createDatabaseWorker(data, post)
  return Object.assign(events, {
    postMessage(message: unknown) {
      const copy = structuredClone(message) as DbRequest
      setImmediate(() => handle(copy))
    },
    terminate: async () => {
      handle({ id: -1, op: 'closeDb', args: undefined })
      events.removeAllListeners()
    },
  })
}
