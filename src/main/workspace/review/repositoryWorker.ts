import path from 'node:path'
import { type MessagePort, SHARE_ENV, Worker } from 'node:worker_threads'
import { EncodedValue } from '@marnu/maker-shared/wire'
import { errorCode } from '../../foundation/errorCode'
import { repositoryTrust } from '../git'
import type { RepositoryWork, WorkAnswer, WorkName } from './repositoryWork'

/** For as long the thread waits for more. */
const IDLE_MS = 60_000
/** Every run of git ends sooner. Only a file system that doesn't answer takes longer. */
const LIMIT_MS = 10 * 60_000
/** Git itself outlives the thread that has started it. */
const CUT_OFF =
  'Work in the repository was cut off, but git may have finished it. Look at what has changed before you try again.'

export interface RepositoryWorker {
  ask<Name extends WorkName>(name: Name, ...args: Parameters<RepositoryWork[Name]>): Promise<WorkAnswer<Name>>
  /** For answers that only a page reads. However long they are, they don't hold the host up. */
  askForPage<Name extends WorkName>(
    name: Name,
    ...args: Parameters<RepositoryWork[Name]>
  ): Promise<WorkAnswer<Name> | EncodedValue<WorkAnswer<Name>>>
  dispose(): void
}

type Order =
  | { readonly id: number; readonly name: WorkName; readonly args: readonly unknown[]; readonly isForPage: boolean }
  | { readonly question: number; readonly isTrusted: boolean }

type Reply =
  | { readonly id: number; readonly answer: unknown }
  | { readonly id: number; readonly json: Uint8Array }
  | { readonly id: number; readonly failure: Error; readonly code: string | undefined }
  /** Whether git may work in this repository. */
  | { readonly question: number; readonly repository: string }

interface Waiting {
  readonly thread: Worker
  readonly resolve: (answer: unknown) => void
  readonly reject: (error: Error) => void
  readonly limit: NodeJS.Timeout
}

/** Works in repositories from a thread, which begins with the first request and ends when nobody asks any more. */
export function createRepositoryThread(workersDir: string): RepositoryWorker {
  const waiting = new Map<number, Waiting>()
  let worker: Worker | undefined
  let idle: NodeJS.Timeout | undefined
  let lastId = 0

  function open(): Worker {
    const opened = new Worker(path.join(workersDir, 'repository.js'), { env: SHARE_ENV })
    opened.on('message', (reply: Reply) => take(opened, reply))
    opened.on('error', (cause) => end(opened, new Error(CUT_OFF, { cause })))
    opened.on('exit', () => end(opened, new Error(CUT_OFF)))
    opened.unref()
    worker = opened
    return opened
  }

  function end(thread: Worker, cause: Error): void {
    leave(thread)
    void thread.terminate()
    for (const [id, request] of waiting) {
      if (request.thread !== thread) continue
      waiting.delete(id)
      clearTimeout(request.limit)
      request.reject(cause)
    }
  }

  /** It ends what it has begun, and whoever asks from now on gets another one. */
  function leave(thread: Worker): void {
    if (worker !== thread) return
    clearTimeout(idle)
    worker = undefined
  }

  function settle(id: number): Waiting | undefined {
    const request = waiting.get(id)
    if (!request) return undefined
    waiting.delete(id)
    clearTimeout(request.limit)
    const { thread } = request
    if ([...waiting.values()].some((other) => other.thread === thread)) return request
    if (worker === thread) idle = setTimeout(() => end(thread, new Error('nobody asks')), IDLE_MS).unref()
    else void thread.terminate()
    return request
  }

  async function take(from: Worker, reply: Reply): Promise<void> {
    if ('question' in reply) {
      const isTrusted = await repositoryTrust.call(reply.repository).catch(() => false)
      return from.postMessage({ question: reply.question, isTrusted } satisfies Order)
    }
    const request = settle(reply.id)
    if (!request) return
    if ('failure' in reply) {
      const { failure, code } = reply
      // An error loses its code on the way between threads.
      request.reject(Object.assign(failure, code !== undefined && { code }))
    } else request.resolve('json' in reply ? new EncodedValue(reply.json) : reply.answer)
  }

  function send(name: WorkName, args: readonly unknown[], isForPage: boolean): Promise<unknown> {
    clearTimeout(idle)
    const id = ++lastId
    const thread = worker ?? open()
    return new Promise((resolve, reject) => {
      const onLimit = () => {
        // Others may be in the middle of a commit there, in another repository.
        leave(thread)
        settle(id)?.reject(new Error('the repository does not answer'))
      }
      waiting.set(id, { thread, resolve, reject, limit: setTimeout(onLimit, LIMIT_MS).unref() })
      thread.postMessage({ id, name, args, isForPage } satisfies Order)
    })
  }

  return {
    ask: (name, ...args) => send(name, args, false) as Promise<WorkAnswer<typeof name>>,
    askForPage: (name, ...args) => send(name, args, true) as Promise<EncodedValue<WorkAnswer<typeof name>>>,
    dispose() {
      for (const thread of new Set([...waiting.values()].map((request) => request.thread).concat(worker ?? []))) {
        end(thread, new Error('the review has ended'))
      }
    },
  }
}

/** The other side, in the thread. */
export function serveRepositoryWork(port: MessagePort, work: RepositoryWork): void {
  const questions = new Map<number, (isTrusted: boolean) => void>()
  let lastQuestion = 0
  const reply = (message: Reply, moved: ArrayBuffer[] = []) => port.postMessage(message, moved)

  repositoryTrust.set(
    (repository) =>
      new Promise((resolve) => {
        questions.set(++lastQuestion, resolve)
        reply({ question: lastQuestion, repository })
      }),
  )

  port.on('message', async (order: Order) => {
    if ('question' in order) {
      questions.get(order.question)?.(order.isTrusted)
      return questions.delete(order.question)
    }
    const { id, name, args, isForPage } = order
    try {
      const answer = await (work[name] as (...args: readonly unknown[]) => unknown)(...args)
      if (!isForPage) return reply({ id, answer })
      const json = new TextEncoder().encode(JSON.stringify(answer))
      reply({ id, json }, [json.buffer])
    } catch (error) {
      const { message, stack } = error instanceof Error ? error : new Error(String(error))
      reply({ id, failure: Object.assign(new Error(message), { stack }), code: errorCode(error) })
    }
  })
}
