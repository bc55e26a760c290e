import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { type AgentUserMessage, SteerRefusedError } from '../../engine/types'
import { type Turn, TurnInput } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import { AppServerError } from './appServer/appServerClient'
import type { CodexInput, CodexThread } from './thread'

export interface CodexSteeringOptions {
  readonly turns: AgentTurns<CodexInput>
  readonly connection: () => CodexThread | undefined
  readonly toInput: (inputId: string, message: AgentUserMessage) => Promise<CodexInput>
}

/** Messages that join the turn that runs. Codex reads them after its answer or its tools, and forgets them with the turn. */
export class CodexSteering {
  readonly #options: CodexSteeringOptions
  /** With the turn of Codex that each was given to. */
  readonly #unread = new Map<TurnInput<CodexInput>, string>()
  /** One with pictures must not be overtaken. */
  readonly #inOrder = createWorkQueue()

  constructor(options: CodexSteeringOptions) {
    this.#options = options
  }

  async steer(message: AgentUserMessage): Promise<void> {
    const { current } = this.#options.turns
    const input = new TurnInput<CodexInput>()
    try {
      await this.#inOrder(() => this.#give(current, input, message))
      await input.taken
    } finally {
      this.#unread.delete(input)
    }
  }

  async #give(
    turn: Turn<CodexInput> | undefined,
    input: TurnInput<CodexInput>,
    message: AgentUserMessage,
  ): Promise<void> {
    const { turns, connection, toInput } = this.#options
    const read = await toInput(input.uuid, message).catch((error) => {
      throw new SteerRefusedError('The message could not be read', { cause: error })
    })
    const thread = connection()
    const turnId = thread?.turnId
    if (!turn || turn !== turns.current || turn.isCancelled || !turnId) {
      throw new SteerRefusedError('No turn runs that takes messages')
    }
    this.#unread.set(input, turnId)
    thread.steer(read, turnId).catch((error) => {
      // Without an answer Codex may have the message all the same.
      input.refuse(error instanceof AppServerError ? new SteerRefusedError(error.reason, { cause: error }) : error)
    })
  }

  /** Codex has written it down, and the model gets it next. */
  noteRead(inputId: string | null | undefined): void {
    for (const input of this.#unread.keys()) if (input.uuid === inputId) input.take('started')
  }

  endTurn(id: string): void {
    for (const [input, turnId] of this.#unread) {
      if (turnId === id) input.refuse(new SteerRefusedError('The turn ended before Codex read the message'))
    }
  }

  /** What Codex did last may never have been told. */
  endProcess(reason: string): void {
    for (const input of this.#unread.keys()) {
      input.refuse(new Error(`Codex did not say whether it read the message: ${reason}`))
    }
  }
}
