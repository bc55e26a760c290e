/*
 * Carries a run of git to a worker thread and its result back. The calling side packs arguments
 * and options into an Order, asks a LastingThread, and rebuilds from the Answer either the output
 * or a GitExecError. The thread's side answers failures as plain data, because an error's class
 * doesn't survive the passage. Successive runs share one thread.
 */
import path from 'node:path'
import type { MessagePort } from 'node:worker_threads'
import { errorCode } from '../../foundation/errorCode'
import { LastingThread, PortCalls } from '../../foundation/lastingThread'
import { GitExecError, type GitFailure, type GitOptions, type RunGit, runGitHere } from './gitProcess'

interface Order {
  readonly args: readonly string[]
  readonly cwd: string | undefined
  /**
   * A function can't be posted to a thread, so the callback stays behind and only wantsReports
   * crosses. The signal goes to ask beside the order.
   */
  readonly options: Omit<GitOptions, 'signal' | 'onReport'>
  readonly wantsReports: boolean
}

type Answer =
  | { readonly stdout: Uint8Array<ArrayBuffer>; readonly stderr: Uint8Array }
  | { readonly failure: GitFailure; readonly causeCode: string | undefined }

const LOST = 'the thread that starts git has ended'

/**
 * Starts git from a thread. A start copies the process' memory tables, during which its own thread stands still: some
 * 30 ms in a host that has grown, and a look at a repository takes a dozen starts.
 */
export function createGitThread(workersDir: string): { readonly run: RunGit; dispose(): void } {
  let thread: LastingThread | undefined
  return {
    async run(args, cwd, { signal, onReport, ...options }) {
      // The first run starts the thread, and a run that finds it over starts another.
      if (!thread || thread.isOver) thread = new LastingThread(path.join(workersDir, 'git.js'), LOST)
      const order: Order = { args, cwd, options, wantsReports: onReport !== undefined }
      const answer = await thread.ask<Answer, string>(order, { signal, onNews: onReport }).catch((cause) => {
        throw new GitExecError({ args, cause })
      })
      // Tells the two forms apart: a failed run keeps its stdout inside failure, not at the top.
      if ('stdout' in answer) return { stdout: asBuffer(answer.stdout), stderr: asBuffer(answer.stderr) }
      const { failure, causeCode } = answer
      // An error loses its code on the way between threads.
      if (failure.cause && causeCode) Object.assign(failure.cause, { code: causeCode })
      throw new GitExecError(failure)
    },
    dispose() {
      thread?.end(new Error(LOST))
    },
  }
}

/** The other side, in the thread. */
export function serveGitRuns(port: MessagePort): void {
  new PortCalls(
    port,
    async ({ args, cwd, options, wantsReports }: Order, { signal, tell }): Promise<Answer> => {
      try {
        // Spreading false adds nothing, so without a listener runGitHere gets no onReport at all.
        const onReport = wantsReports && { onReport: tell }
        const { stdout, stderr } = await runGitHere(args, cwd, { ...options, signal, ...onReport })
        // Copies the bytes into an ArrayBuffer of their own, which the transfer list below moves
        // to the other thread. A small Buffer can be a view of Node's shared pool, which must not
        // be moved away with it.
        return { stdout: new Uint8Array(stdout), stderr }
      } catch (error) {
        return describe(error, args)
      }
    },
    (answer: Answer) => ('stdout' in answer ? [answer.stdout.buffer] : []),
  )
}

function describe(error: unknown, args: readonly string[]): Answer {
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

/**
 * Views the same memory as a Buffer without copying. A Buffer arrives as a plain Uint8Array, whose
 * toString would turn the bytes of "ok" into "111,107".
 */
const asBuffer = ({ buffer, byteOffset, byteLength }: Uint8Array) => Buffer.from(buffer, byteOffset, byteLength)
