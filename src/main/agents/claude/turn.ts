import { randomUUID } from 'node:crypto'
import type { TurnTokenUsage } from '@marnu/maker-shared/agentEvents'
import type { ClaudeUserMessage } from './protocol'

/** A message that was sent and that Claude Code has not taken yet. */
export class TurnInput {
  readonly uuid = randomUUID()
  readonly taken: Promise<void>
  message: ClaudeUserMessage | undefined
  /** Claude Code has it, and will come to it after what it does now. */
  isQueued = false
  #settle: { resolve: () => void; reject: (error: Error) => void } | undefined

  constructor() {
    this.taken = new Promise((resolve, reject) => {
      this.#settle = { resolve, reject }
    })
    // Whoever sent it may have stopped listening.
    this.taken.catch(() => undefined)
  }

  get isSettled(): boolean {
    return this.#settle === undefined
  }

  accept(): void {
    this.#settle?.resolve()
    this.#settle = undefined
  }

  refuse(error: Error): void {
    this.#settle?.reject(error)
    this.#settle = undefined
  }
}

/** From the first message until Claude Code has nothing more to do for it. */
export class Turn {
  readonly startedAt = Date.now()
  readonly inputs: TurnInput[] = []
  /** Claude Code works on it: it can be interrupted. */
  isTaken = false
  isCancelled = false
  /** It may only answer in words. */
  toolsDisabled = false
  /** It ends after the tools that run now. */
  stopsAfterTools = false
  /** Claude Code's name for what went wrong. */
  sdkError: string | undefined
  /** The model that the main agent answers with. */
  model: string | undefined
  usage: TurnTokenUsage | undefined
  /** Ends the turn as its last result said, should nothing more come of the inputs that still wait. */
  heldEnd: (() => void) | undefined
  compacted: { readonly tokensBefore?: number; readonly estimatedTokensAfter?: number } | undefined
  readonly ended: Promise<void>
  end: () => void = () => undefined

  constructor() {
    this.ended = new Promise((resolve) => {
      this.end = resolve
    })
  }

  get hasQueuedInput(): boolean {
    return this.inputs.some(({ isQueued }) => isQueued)
  }

  add(usage: TurnTokenUsage): void {
    const before = this.usage
    this.usage = before
      ? {
          ...usage,
          inputTokens: before.inputTokens + usage.inputTokens,
          outputTokens: before.outputTokens + usage.outputTokens,
          cacheReadTokens: (before.cacheReadTokens ?? 0) + (usage.cacheReadTokens ?? 0),
          cacheCreationTokens: (before.cacheCreationTokens ?? 0) + (usage.cacheCreationTokens ?? 0),
          costUsd: (before.costUsd ?? 0) + (usage.costUsd ?? 0),
        }
      : usage
  }
}
