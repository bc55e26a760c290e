import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { RESULT_COMMAND } from './extension'

/** pi may have ended over it each time. */
const MAX_TELLINGS = 3

export interface ResultsOptions {
  readonly log: Pick<Logger, 'warn'>
  /** Gives the session's pi a command, as soon as it has time. */
  readonly command: (text: string) => Promise<unknown>
  /** What comes in the middle of a turn could be lost with it. */
  readonly isTurnRunning: () => boolean
}

interface Result {
  readonly text: string
  /** Otherwise the agent only knows of it from then on. */
  readonly mustAnswer: boolean
  isSent: boolean
  tellings: number
}

/** What subagents have found in the background, on its way to the agent. It gets each result once. */
export class SubagentResults {
  readonly #options: ResultsOptions
  readonly #results = new Map<string, Result>()

  constructor(options: ResultsOptions) {
    this.#options = options
  }

  async add(runId: string, text: string, mustAnswer: boolean): Promise<void> {
    this.#results.set(runId, { text, mustAnswer, isSent: false, tellings: 0 })
    await this.#tell()
  }

  /** What pi has not written down by now, it has thrown away. */
  noteTurnEnded(): void {
    for (const [runId, result] of this.#results) {
      result.isSent = false
      if (result.tellings === MAX_TELLINGS) this.#results.delete(runId)
    }
    void this.#tell()
  }

  /** pi has written it down. */
  noteTold(runId: unknown): void {
    if (typeof runId === 'string') this.#results.delete(runId)
  }

  async #tell(): Promise<void> {
    const { isTurnRunning, command, log } = this.#options
    if (isTurnRunning()) return
    const waiting = [...this.#results].filter(([, { isSent }]) => !isSent)
    const told = waiting.map(async ([runId, result]) => {
      result.isSent = true
      result.tellings += 1
      const { text, mustAnswer } = result
      try {
        await command(`/${RESULT_COMMAND} ${JSON.stringify({ runId, text, mustAnswer })}`)
      } catch (error) {
        // It is told after the next turn.
        log.warn('pi did not hear of the end of a subagent', { runId, error: errorText(error) })
      }
    })
    await Promise.all(told)
  }
}
