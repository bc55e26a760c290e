/*
 * Hands the parts from a worker to the caller until a null message ends the task. An abort, an
 * error, an early exit or a failing take rejects it, and a worker that was started is terminated
 * in any case.
 */
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Reader, ReaderTask } from './types'

/** Gives each task a thread of its own: a record may have hundreds of megabytes, and lines that take long to read. */
export function createReader(workersDir: string): Reader {
  async function run<Part>(
    workerData: ReaderTask,
    take: (part: Part) => void | Promise<void>,
    signal: AbortSignal,
  ): Promise<void> {
    signal.throwIfAborted()
    const worker = new Worker(path.join(workersDir, 'pastSessions.js'), { workerData })
    worker.unref()
    let stop = () => {}
    try {
      await new Promise<void>((resolve, reject) => {
        stop = () => reject(signal.reason)
        signal.addEventListener('abort', stop, { once: true })
        worker.on('error', reject)
        worker.on('exit', () => reject(new Error('the reader of past sessions ended too early')))
        worker.on('message', (part: Part | null) => {
          if (part === null) return resolve()
          // The worker is asked for more only once take has finished, so a slow caller isn't
          // flooded with parts. If take throws later or rejects, the whole task fails.
          Promise.resolve(take(part)).then(() => worker.postMessage('next'), reject)
        })
      })
    } finally {
      signal.removeEventListener('abort', stop)
      worker.removeAllListeners('exit')
      await worker.terminate()
    }
  }
  return {
    scan: (task, take, signal) => run({ kind: 'scan', ...task }, take, signal),
    read: (task, take, signal) => run({ kind: 'read', ...task }, take, signal),
  }
}
