/*
 * Sends each wish to the host under a fresh id and keeps it in one map until an answer, its time
 * limit or the end of its request settles it. While the map has entries the process is told that
 * it is needed; the last one to leave lets it go.
 */
import { timeLimit } from '../../../foundation/timeLimit'
import type { FromProgram, ProgramWish, WishAnswer } from '../messages'

interface WaitingWish {
  readonly rpcId: string | undefined
  settle(answer: WishAnswer): void
}

interface WishOptions {
  readonly tell: (message: FromProgram) => void
  /** The request for which the program asks. */
  readonly currentRequest: () => string | undefined
  readonly stay: (isNeeded: boolean) => void
}

/** What the program asks of the host, until it is answered or of no more use. */
export function createWishes({ tell, currentRequest, stay }: WishOptions) {
  const waiting = new Map<string, WaitingWish>()
  let count = 0
  return {
    async ask(
      wish: ProgramWish,
      { limitMs, lateText }: { limitMs?: number; lateText?: string } = {},
    ): Promise<unknown> {
      const rpcId = currentRequest()
      const reqId = `r${++count}`
      const limit = limitMs === undefined ? undefined : timeLimit(limitMs)
      const answer = await new Promise<WishAnswer>((settle) => {
        waiting.set(reqId, { rpcId, settle })
        // Late and answered wishes end the same way, so an answer after the limit finds no entry
        // and is dropped.
        limit?.addEventListener('abort', () => settle({ ok: false, code: 'TIMEOUT', message: lateText ?? 'no answer' }))
        stay(true)
        tell({ ...wish, reqId, ...(rpcId !== undefined && { rpcId }) })
      })
      waiting.delete(reqId)
      if (!waiting.size) stay(false)
      if (answer.ok) return answer.value
      throw Object.assign(new Error(answer.message), { code: answer.code })
    },
    answer: (reqId: string, answer: WishAnswer) => waiting.get(reqId)?.settle(answer),
    forget(rpcId: string): void {
      const message = 'The originating Node request has ended'
      // A wish asked outside a request has no rpcId, matches none here and goes on waiting.
      for (const wish of waiting.values()) {
        if (wish.rpcId === rpcId) wish.settle({ ok: false, code: 'REQUEST_ENDED', message })
      }
    },
  }
}
