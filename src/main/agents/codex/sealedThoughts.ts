import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { createEncryptedContentRecoveryRule } from '@marnu/model-bridges/compatibility/index'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ProcessLink } from '../shared/processLink'
import type { Turn } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import type { CodexConversation } from './conversation'
import type { CodexInput, OpenCodex } from './thread'

// OpenAI seals what a model has thought for the account that it thought for, and Codex sends all of it along with each
// request. Whoever signs in as somebody else could go on with none of their conversations.

export interface SealedThoughtsOptions {
  readonly turns: AgentTurns<CodexInput>
  readonly link: ProcessLink<OpenCodex>
  readonly conversation: CodexConversation
  readonly leaveThread: () => unknown
  readonly log: Logger
}

const { matches: refusesThoughts } = createEncryptedContentRecoveryRule()

export class SealedThoughts {
  readonly #options: SealedThoughtsOptions
  #repeated: Turn<CodexInput> | undefined

  constructor(options: SealedThoughtsOptions) {
    this.#options = options
  }

  /** Has the turn begin again in a new thread, which knows what was said. False when this is not what it failed of. */
  leaveBehind(failure: AgentErrorData): boolean {
    const { turns, conversation, leaveThread, log } = this.#options
    const turn = turns.current
    const messages = turn?.inputs.flatMap(({ message }) => message ?? []) ?? []
    const isAboutThoughts = refusesThoughts(`${failure.sdkError}: ${failure.message}`)
    if (!turn || turn.isCancelled || !messages.length || !isAboutThoughts) return false
    // What it has done already must not be done again.
    if (turn.usage || turn === this.#repeated) return false
    this.#repeated = turn
    log.info('the conversation goes on in a new thread, without the thoughts of another account')
    conversation.saidAgain = messages.length
    turn.heldEnd = () => turns.finish(turn, failure)
    leaveThread()
    void this.#repeat(turn, messages)
    return true
  }

  async #repeat(turn: Turn<CodexInput>, messages: readonly CodexInput[]): Promise<void> {
    const { turns, link } = this.#options
    try {
      const { connection } = await link.connect()
      if (turn.isCancelled) return turns.finish(turn)
      turns.awaitModel()
      for (const message of messages) connection.send(message)
    } catch (error) {
      turns.finish(turn, { message: errorText(error), reason: 'start_failed' })
    }
  }
}
