import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { type Clock, steadyNow } from '../../../foundation/clock'
import { errorCode } from '../../../foundation/errorCode'
import { untilAborted } from '../../../foundation/untilAborted'
import type { Talk } from './talk'
import type { AskRuns, RunMethod, RunTiming } from './types'

/** Faults of the way there. All else the other computer has said itself, and it would say it again. */
const PASSING = new Set([
  ...['NOT_CONNECTED', 'DEVICE_OFFLINE', 'LINK_NOT_OPEN', 'LINK_CLOSED', 'INVOKE_TIMEOUT', 'TIMEOUT'],
  ...['BACKPRESSURE', 'PEER_RESET'],
])

export const isPassingFault = (error: unknown): boolean => PASSING.has(errorCode(error) ?? '')

export interface RunLineOptions {
  readonly run: string
  readonly ask: AskRuns
  readonly talk: Talk
  readonly timing: RunTiming
  readonly clock: Clock
  /** The other computer can't be reached any more, has ended the run or has refused it. Called once. */
  readonly onLost: (error: Error) => void
}

/** Keeps the two streams of a run moving, through whatever cuts of the way between the computers. */
export class RunLine {
  readonly #options: RunLineOptions
  readonly #end = new AbortController()
  #heardAt = steadyNow()
  /** So far the other computer has what this one says. */
  #sent = 0
  /** Something is missing: the next read begins there. */
  #isBehind = false

  constructor(options: RunLineOptions) {
    this.#options = options
  }

  async open(): Promise<void> {
    await this.#ask('open', {})
    this.begin()
  }

  /** For whoever has opened the run. */
  begin(): void {
    // While the answer to one is on its way, the next word finds the other.
    void this.#keepGoing(() => this.#read())
    void this.#keepGoing(() => this.#read())
    void this.#keepGoing(() => this.#write())
  }

  /** Goes ahead of all that waits. */
  async stop(): Promise<void> {
    await this.#ask('stop', {}, true)
  }

  /** Nothing more goes or comes. The other computer is told while the way there stands, and else finds out by itself. */
  close(): void {
    if (this.#end.signal.aborted) return
    this.#end.abort()
    const { ask, run, timing } = this.#options
    ask('close', { run }, { timeoutMs: timing.lostMs, isUrgent: true }).catch(() => undefined)
  }

  async #keepGoing(step: () => Promise<void>): Promise<void> {
    const { signal } = this.#end
    try {
      while (!signal.aborted) await step()
    } catch (error) {
      if (signal.aborted) return
      this.close()
      this.#options.onLost(error instanceof Error ? error : new Error(String(error)))
    }
  }

  async #read(): Promise<void> {
    const { talk, timing } = this.#options
    const from = talk.heard
    const isAhead = !this.#isBehind
    this.#isBehind = false
    const { text, at = from, isOver } = await this.#ask('read', { from, isAhead }, false, timing.readWaitMs)
    if (this.#end.signal.aborted) return
    if (typeof text !== 'string' || typeof at !== 'number') {
      throw new Error('the other computer has answered something else')
    }
    if (at > talk.heard) {
      // The answer before this one was lost.
      this.#isBehind = true
      return
    }
    talk.receive(at, text)
    if (isOver === true && !text) throw new Error('the agent on the other computer has ended')
  }

  async #write(): Promise<void> {
    const { outgoing, ended } = this.#options.talk
    if (ended) throw ended
    const text = outgoing.read(this.#sent)
    if (!text) return outgoing.whenMore(this.#sent)
    await this.#ask('write', { at: this.#sent, text })
    this.#sent += text.length
    outgoing.confirm(this.#sent)
  }

  /** Tries again until it has an answer, or the other computer counts as lost. */
  async #ask(method: RunMethod, request: JsonRecord, isUrgent = false, waitMs = 0): Promise<JsonRecord> {
    const { ask, run, timing, clock } = this.#options
    const { signal } = this.#end
    for (let pauseMs = timing.retryFirstMs; ; pauseMs = Math.min(pauseMs * 2, timing.retryMostMs)) {
      signal.throwIfAborted()
      const leftMs = this.#heardAt + timing.lostMs - steadyNow()
      const timeoutMs = Math.max(1, Math.min(waitMs + timing.answerLimitMs, leftMs))
      try {
        const answer = await ask(method, { ...request, run }, { timeoutMs, isUrgent })
        this.#heardAt = steadyNow()
        return isRecord(answer) ? answer : {}
      } catch (error) {
        if (signal.aborted || !isPassingFault(error) || steadyNow() - this.#heardAt >= timing.lostMs) throw error
      }
      await untilAborted(new Promise<void>((resolve) => clock.setTimer(resolve, pauseMs)), signal)
    }
  }
}
