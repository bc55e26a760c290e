import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Reader, ReaderReply, ReaderTask } from './types'

/** For as long a thread waits for the next task. */
const IDLE_MS = 20_000

/** Reads in a thread of its own: a record may have hundreds of megabytes, and lines that take long to read. */
export function createReader(workersDir: string): Reader {
  let idle: { readonly worker: Worker; readonly timer: NodeJS.Timeout } | undefined

  function takeWorker(): Worker {
    const kept = idle
    idle = undefined
    clearTimeout(kept?.timer)
    if (kept) return kept.worker
    const worker = new Worker(path.join(workersDir, 'pastSessions.js'))
    worker.unref()
    return worker
  }

  function keep(worker: Worker): void {
    end()
    idle = { worker, timer: setTimeout(end, IDLE_MS).unref() }
  }

  function end(): void {
    clearTimeout(idle?.timer)
    void idle?.worker.terminate()
    idle = undefined
  }

  async function run<Part>(
    task: ReaderTask,
    take: (part: Part) => void | Promise<void>,
    signal: AbortSignal,
  ): Promise<void> {
    signal.throwIfAborted()
    const worker = takeWorker()
    let stop = () => {}
    let taken: Promise<void> = Promise.resolve()
    try {
      const { error } = await new Promise<{ readonly error?: string }>((resolve, reject) => {
        stop = () => reject(signal.reason)
        signal.addEventListener('abort', stop, { once: true })
        worker.on('error', reject)
        worker.on('exit', () => reject(new Error('the reader of past sessions ended too early')))
        worker.on('message', (reply: ReaderReply) => {
          if (reply.kind === 'end') return resolve(reply)
          taken = Promise.resolve(take(reply.part as Part))
          taken.then(() => worker.postMessage('go-on'), reject)
        })
        worker.postMessage(task)
      })
      release(worker)
      keep(worker)
      if (error) throw new Error(error)
    } catch (error) {
      // In the middle of a task it is of no more use.
      if (idle?.worker !== worker) {
        release(worker)
        worker.on('error', () => {})
        await worker.terminate()
      }
      // Whoever cleans up must not meet what is still being stored.
      await taken.catch(() => {})
      throw error
    } finally {
      signal.removeEventListener('abort', stop)
    }
  }

  return {
    scan: (task, take, signal) => run({ kind: 'scan', ...task }, take, signal),
    read: (task, take, signal) => run({ kind: 'read', ...task }, take, signal),
    dispose: end,
  }
}

/** Each event by its name: a worker has listeners of its own, without which it falls silent. */
function release(worker: Worker): void {
  for (const event of ['message', 'error', 'exit']) worker.removeAllListeners(event)
}
