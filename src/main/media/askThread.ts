/*
 * Runs a script in a worker thread, settles with its first message, error, exit or abort, and then
 * ends the thread.
 */
import { Worker } from 'node:worker_threads'

interface ThreadOptions {
  readonly limitMs: number
  readonly signal?: AbortSignal
}

/** The one answer of a script that runs in a thread of its own. */
export async function askThread<Answer>(
  script: string,
  workerData: unknown,
  { limitMs, signal }: ThreadOptions,
): Promise<Answer> {
  // An abort that has already happened fires no event, so the listener below would miss it.
  signal?.throwIfAborted()
  const worker = new Worker(script, { workerData })
  worker.unref()
  const stopped = AbortSignal.any([AbortSignal.timeout(limitMs), ...(signal ? [signal] : [])])
  try {
    return await new Promise<Answer>((resolve, reject) => {
      stopped.addEventListener('abort', () => reject(stopped.reason))
      worker.once('message', resolve)
      worker.once('error', reject)
      // After a message this changes nothing, as the promise is settled.
      worker.once('exit', () => reject(new Error(`the thread ended too early: ${script}`)))
    })
  } finally {
    await worker.terminate()
  }
}
