import { randomUUID } from 'node:crypto'
import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { mergeRequests, requestUse, type StatusWithUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import { steadyNow } from '../../foundation/clock'
import { TokenSpeedMeter } from './tokenSpeed'

/** What has become of a message: an agent may first have it in its queue, then come to it. */
type InputState = 'sent' | 'queued' | 'started' | 'refused'

export class TurnInput<Message> {
  readonly uuid = randomUUID()
  /** Resolves when the agent has the message, rejects when it never will. */
  readonly taken: Promise<void>
  message: Message | undefined
  /** The agent's program has it, or soon will. */
  isSent = false
  #state: InputState = 'sent'
  #resolve: () => void = () => undefined
  #reject: (error: Error) => void = () => undefined

  constructor() {
    this.taken = new Promise((resolve, reject) => {
      this.#resolve = resolve
      this.#reject = reject
    })
    // Whoever sent it may have stopped listening.
    this.taken.catch(() => undefined)
  }

  get isTaken(): boolean {
    return this.#state === 'queued' || this.#state === 'started'
  }

  /** It will still be answered. */
  get isWaiting(): boolean {
    return this.#state === 'sent' || this.#state === 'queued'
  }

  take(state: 'queued' | 'started'): void {
    if (!this.isWaiting) return
    this.#state = state
    this.#resolve()
  }

  refuse(error: Error): void {
    if (this.#state === 'sent') this.#reject(error)
    if (this.isWaiting) this.#state = 'refused'
  }
}

/** From the first message until the agent has nothing more to do for it. */
export class Turn<Message = unknown> {
  readonly #startedAt = steadyNow()
  readonly #isCountedAtEnd: boolean
  readonly inputs: TurnInput<Message>[] = []
  readonly speed = new TokenSpeedMeter()
  /** The agent works on it: it can be interrupted. */
  isTaken = false
  /** The model has begun to answer, so the agent has written down what it was asked. */
  isAnswered = false
  isCancelled = false
  /** It may only answer in words. */
  toolsDisabled = false
  /** It ends after the tools that run now. */
  stopsAfterTools = false
  /** The agent's name for what went wrong. */
  sdkError: string | undefined
  /** The model that the main agent answers with. */
  model: string | undefined
  usage: UsageByModel | undefined
  /** What requests have used that the agent has not added up yet. It never does when its process dies. */
  readonly unsettled = new Map<string, UsageByModel>()
  /** Ends the turn as its last result said, should nothing more come of the inputs that still wait. */
  heldEnd: (() => void) | undefined
  /** What it has ended with, if it failed. */
  failure: AgentErrorData | undefined
  compacted: { readonly tokensBefore?: number; readonly estimatedTokensAfter?: number } | undefined
  readonly ended: Promise<void>
  end: () => void = () => undefined

  constructor(isCountedAtEnd = false) {
    this.#isCountedAtEnd = isCountedAtEnd
    this.ended = new Promise((resolve) => {
      this.end = resolve
    })
  }

  get durationMs(): number {
    return steadyNow() - this.#startedAt
  }

  get hasWaitingInput(): boolean {
    return this.inputs.some(({ isWaiting }) => isWaiting)
  }

  add(usage: UsageByModel): void {
    this.usage = this.#sum([...(this.usage ? [this.usage] : []), usage])
  }

  settle(): void {
    this.usage = this.#allUsage
    this.unsettled.clear()
  }

  /** For a status: should the app end before the turn does, nothing else will have told of it. */
  get soFar(): Pick<StatusWithUse, 'usedSoFar'> {
    const usedSoFar = this.#isCountedAtEnd ? undefined : this.#allUsage
    return usedSoFar ? { usedSoFar } : {}
  }

  get #allUsage(): UsageByModel | undefined {
    return this.#sum([...(this.usage ? [this.usage] : []), ...this.unsettled.values()])
  }

  /** All at once: a long turn has thousands of requests, and is added up after each. */
  #sum(usages: readonly UsageByModel[]): UsageByModel | undefined {
    const last = usages.at(-1)
    if (!last) return undefined
    const byModel = mergeRequests(usages.flatMap((usage) => usage.byModel ?? [requestUse(usage, this.model)]))
    if (usages.length === 1) return { ...last, byModel }
    const total = (field: 'inputTokens' | 'outputTokens' | 'cacheReadTokens' | 'cacheCreationTokens' | 'costUsd') =>
      usages.reduce((sum, usage) => sum + (usage[field] ?? 0), 0)
    return {
      ...last,
      inputTokens: total('inputTokens'),
      outputTokens: total('outputTokens'),
      cacheReadTokens: total('cacheReadTokens'),
      cacheCreationTokens: total('cacheCreationTokens'),
      costUsd: total('costUsd'),
      byModel,
    }
  }
}
