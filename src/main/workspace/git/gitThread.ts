import path from 'node:path'
import { type MessagePort, SHARE_ENV, Worker } from 'node:worker_threads'
import { errorCode } from '../../foundation/errorCode'
import { type GitBytes, GitExecError, type GitFailure, type GitOptions, type RunGit, runGitHere } from './gitProcess'

type Order =
  | {
      readonly id: number
      readonly args: readonly string[]
      readonly cwd: string | undefined
      readonly options: Omit<GitOptions, 'signal' | 'onReport'>
      readonly wantsReports: boolean
    }
  | { readonly id: number; readonly cancel: true }

type Answer =
  | { readonly id: number; readonly report: string }
  | { readonly id: number; readonly stdout: Uint8Array; readonly stderr: Uint8Array }
  | { readonly id: number; readonly failure: GitFailure; readonly causeCode: string | undefined }

interface Run {
  readonly resolve: (bytes: GitBytes) => void
  readonly reject: (error: Error) => void
  readonly onReport: GitOptions['onReport']
}

/**
 * Starts git from a thread. A start copies the process' memory tables, during which its own thread stands still: some
 * 30 ms in a host that has grown, and a look at a repository takes a dozen starts.
 */
export function createGitThread(workersDir: string): { readonly run: RunGit; dispose(): void } {
  const runs = new Map<number, Run>()
  let worker: Worker | undefined
  let lastId = 0

  function open(): Worker {
    const opened = new Worker(path.join(workersDir, 'git.js'), { env: SHARE_ENV })
    // A thread that fails tells of its error first and of its end later, when the next one may be at work.
    const endOpened = (cause: Error) => worker === opened && end(cause)
    opened.on('message', take)
    opened.on('error', endOpened)
    opened.on('exit', () => endOpened(new Error('the thread that starts git has ended')))
    opened.unref()
    worker = opened
    return opened
  }

  function end(cause: Error): void {
    worker = undefined
    for (const { reject } of runs.values()) reject(new GitExecError({ args: [], cause }))
    runs.clear()
  }

  function take(answer: Answer): void {
    const run = runs.get(answer.id)
    if (!run) return
    if ('report' in answer) run.onReport?.(answer.report)
    else {
      runs.delete(answer.id)
      settle(run, answer)
    }
  }

  return {
    async run(args, cwd, { signal, onReport, ...options }) {
      const id = ++lastId
      const thread = worker ?? open()
      const cancel = () => thread.postMessage({ id, cancel: true } satisfies Order)
      try {
        return await new Promise<GitBytes>((resolve, reject) => {
          runs.set(id, { resolve, reject, onReport })
          thread.postMessage({ id, args, cwd, options, wantsReports: onReport !== undefined } satisfies Order)
          if (signal?.aborted) cancel()
          signal?.addEventListener('abort', cancel)
        })
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    },
    dispose() {
      void worker?.terminate()
    },
  }
}

function settle({ resolve, reject }: Run, answer: Exclude<Answer, { readonly report: string }>): void {
  if ('stdout' in answer) resolve({ stdout: asBuffer(answer.stdout), stderr: asBuffer(answer.stderr) })
  else {
    const { failure, causeCode } = answer
    // An error loses its code on the way between threads.
    if (failure.cause && causeCode) Object.assign(failure.cause, { code: causeCode })
    reject(new GitExecError(failure))
  }
}

/** The other side, in the thread. */
export function serveGitRuns(port: MessagePort): void {
  const running = new Map<number, AbortController>()
  const reply = (answer: Answer, moved: ArrayBuffer[] = []) => port.postMessage(answer, moved)

  port.on('message', async (order: Order) => {
    const { id } = order
    if ('cancel' in order) return running.get(id)?.abort()
    const abort = new AbortController()
    running.set(id, abort)
    try {
      const { stdout, stderr } = await runGitHere(order.args, order.cwd, {
        ...order.options,
        signal: abort.signal,
        ...(order.wantsReports && { onReport: (report) => reply({ id, report }) }),
      })
      const bytes = new Uint8Array(stdout)
      reply({ id, stdout: bytes, stderr }, [bytes.buffer])
    } catch (error) {
      reply({ id, ...describe(error, order.args) })
    } finally {
      running.delete(id)
    }
  })
}

function describe(error: unknown, args: readonly string[]): Omit<Extract<Answer, { failure: unknown }>, 'id'> {
  if (!(error instanceof GitExecError)) {
    return {
      failure: { args, cause: error instanceof Error ? error : new Error(String(error)) },
      causeCode: errorCode(error),
    }
  }
  const { exitCode, stderr, stdout, timedOut, cause } = error
  return {
    failure: {
      args,
      stderr,
      stdout,
      timedOut,
      ...(exitCode !== undefined && { exitCode }),
      ...(cause instanceof Error && { cause }),
    },
    causeCode: errorCode(cause),
  }
}

const asBuffer = ({ buffer, byteOffset, byteLength }: Uint8Array) => Buffer.from(buffer, byteOffset, byteLength)
