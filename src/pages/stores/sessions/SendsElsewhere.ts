import type { SendOutcome } from '@marnu/maker-shared/channels'
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { SessionBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { hasLineFailed } from '../devices/lineFailures'
import { hasForgotten } from './hasForgotten'
import { HISTORY_PAGE } from './limits'
import { WaitingSessions } from './WaitingSessions'

interface SendsElsewhereOptions {
  readonly bridgeOf: (sessionId: string) => SessionBridge
  /** What the user has before them. */
  readonly messagesOf: (sessionId: string) => readonly SessionMessage[]
  /** Resolves when the computer of the session may be there again, or when the wait is given up. */
  readonly untilBack: (sessionId: string, givenUp: AbortSignal) => Promise<void>
}

const notSent = (message = ''): SendOutcome => ({ accepted: false, code: 'SEND_FAILED', message })

/**
 * Messages to sessions of other computers. They leave in order, and wait where the line is cut: by its client id a message
 * that goes out twice counts once. The state names the sessions in which some wait.
 */
export class SendsElsewhere extends WaitingSessions {
  readonly #options: SendsElsewhereOptions
  readonly #inOrder = createKeyedQueue()
  readonly #waits = new Map<string, AbortController>()
  #cuts = 0

  constructor(options: SendsElsewhereOptions) {
    super()
    this.#options = options
  }

  send(sessionId: string, input: WrittenInput): Promise<SendOutcome> {
    const known = new Set(this.#options.messagesOf(sessionId).map(({ clientId }) => clientId))
    const wait = this.#waits.get(sessionId) ?? new AbortController()
    this.#waits.set(sessionId, wait)
    const cuts = this.getSnapshot().has(sessionId) ? -1 : this.#cuts
    return this.#inOrder(sessionId, () => this.#deliver(sessionId, input, known, wait.signal, cuts === this.#cuts))
  }

  /** Gives back what waits in a session. */
  readonly takeBack = (sessionId: string): void => {
    this.#waits.get(sessionId)?.abort()
    this.#waits.delete(sessionId)
  }

  async #deliver(
    sessionId: string,
    input: WrittenInput,
    known: ReadonlySet<string>,
    givenUp: AbortSignal,
    isFresh: boolean,
  ): Promise<SendOutcome> {
    for (let isSure = isFresh; !givenUp.aborted; isSure = false) {
      const { maker, localDb } = this.#options.bridgeOf(sessionId)
      try {
        if (!isSure) {
          const { messages } = await localDb.messages.list(sessionId, { limit: HISTORY_PAGE, cutsResults: true })
          const isThere = messages.some(({ clientId }) => clientId === input.clientId)
          const isOutdated = messages.some((message) => hasForgotten(message) && !known.has(message.clientId))
          // It goes on with words that the agent has forgotten meanwhile.
          if (isOutdated && !isThere) {
            this.mark(sessionId, false)
            return notSent()
          }
        }
        const outcome = await maker.send(sessionId, input)
        this.mark(sessionId, false)
        return outcome
      } catch (failure) {
        if (!hasLineFailed(failure)) {
          this.mark(sessionId, false)
          return notSent(extractIpcError(failure)?.message)
        }
        this.#cuts++
        this.mark(sessionId, true)
        await this.#options.untilBack(sessionId, givenUp)
      }
    }
    this.mark(sessionId, false)
    return notSent()
  }
}
