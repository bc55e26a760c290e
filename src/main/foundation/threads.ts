import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, type Transferable, Worker } from 'node:worker_threads'
import { errorText } from './errorCode'
import { timeLimit } from './timeLimit'

/** One that hangs in the file system doesn't end before that does: nobody waits longer. */
const ENDING_MS = 1_000

interface ThreadOptions {
  readonly limitMs: number
  readonly maxHeapMb?: number
  readonly signal?: AbortSignal
}

type Reply<Answer> = { readonly answer: Answer } | { readonly error: string }

/** The one answer of a script that runs in a thread of its own, and gives it by `answerOnce`. */
export async function askThread<Answer>(
  script: string,
  workerData: unknown,
  { limitMs, maxHeapMb, signal }: ThreadOptions,
): Promise<Answer> {
  signal?.throwIfAborted()
  const worker = new Worker(script, {
    workerData,
    ...(maxHeapMb && { resourceLimits: { maxOldGenerationSizeMb: maxHeapMb } }),
  })
  worker.unref()
  const stopped = AbortSignal.any([timeLimit(limitMs), ...(signal ? [signal] : [])])
  try {
    const reply = await new Promise<Reply<Answer>>((resolve, reject) => {
      stopped.addEventListener('abort', () => reject(stopped.reason))
      worker.on('message', resolve)
      worker.on('error', reject)
      worker.on('exit', () => reject(new Error(`the thread ended too early: ${script}`)))
    })
    if ('error' in reply) throw new Error(reply.error)
    return reply.answer
  } finally {
    await Promise.race([worker.terminate(), wait(ENDING_MS, undefined, { ref: false })])
  }
}

/** What the script of such a thread does. */
export async function answerOnce<Answer>(
  work: () => Answer | Promise<Answer>,
  /** Parts of the answer that change hands without a copy. */
  transferred: (answer: Answer) => readonly Transferable[] = () => [],
): Promise<void> {
  try {
    const answer = await work()
    parentPort?.postMessage({ answer } satisfies Reply<Answer>, transferred(answer))
  } catch (error) {
    parentPort?.postMessage({ error: errorText(error) } satisfies Reply<Answer>)
  }
}
