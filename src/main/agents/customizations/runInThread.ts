import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { ThreadReply, ThreadTask, ThreadTasks } from './thread'

/** A file system that doesn't answer must not keep the user waiting for ever. */
const LIMIT_MS = 20_000
const MAX_MEMORY_MB = 512

/** Runs one task in a thread of its own, whose script lies in this folder. */
export async function runInThread<Name extends keyof ThreadTasks>(
  workersDir: string,
  name: Name,
  ...args: Parameters<ThreadTasks[Name]>
): Promise<ReturnType<ThreadTasks[Name]>> {
  const worker = new Worker(path.join(workersDir, 'customizations.js'), {
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
  })
  worker.unref()
  let timer: NodeJS.Timeout | undefined
  try {
    const reply = await new Promise<ThreadReply<Name>>((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('the thread that reads customizations ended too early')))
      timer = setTimeout(() => reject(new Error('reading the customizations took too long')), LIMIT_MS)
      const task: ThreadTask<Name> = { name, args }
      worker.postMessage(task)
    })
    if ('error' in reply) throw new Error(reply.error)
    return reply.result
  } finally {
    clearTimeout(timer)
    // It may hang in the file system: nobody waits for its end.
    void worker.terminate()
  }
}
