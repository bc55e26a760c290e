import type { AgentEventData } from '@marnu/maker-shared/agentEvents'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { InteractionResolver } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

export type Outcome = 'allow' | 'deny'

export interface PendingInteractionsOptions {
  readonly log: Pick<Logger, 'warn'>
  /** Reports a request that was settled without its resolver. */
  readonly onDismissed: (dismissal: AgentEventData['interaction_dismissed']) => void
  /** The agent may have asked before this conversation was there to answer: that waits for the first resolver. */
  readonly goesOn?: boolean
}

interface Entry {
  readonly request: InteractionRequest
  readonly mustAsk: boolean
  readonly settle: (decision: InteractionDecision) => void
}

/**
 * What a conversation has asked and nobody has answered yet. Whatever comes first settles a request: the resolver's
 * answer or a dismissal. A request never waits for a resolver that is missing or has failed.
 */
export class PendingInteractions {
  readonly #options: PendingInteractionsOptions
  readonly #entries = new Map<string, Entry>()
  /** What is being judged without the user. */
  readonly #judged = new Map<string, AbortController>()
  #resolver: InteractionResolver | undefined
  #noteFirst: (resolver: InteractionResolver) => void = () => undefined
  /** Until there was one. */
  #first: Promise<InteractionResolver> | undefined = new Promise((resolve) => {
    this.#noteFirst = resolve
  })

  constructor(options: PendingInteractionsOptions) {
    this.#options = options
  }

  get size(): number {
    return this.#entries.size + this.#judged.size
  }

  setResolver(resolver: InteractionResolver | undefined): void {
    this.#resolver = resolver
    if (!resolver) return
    this.#noteFirst(resolver)
    this.#first = undefined
  }

  /** `mustAsk`: no dismissal may turn this request into a permission. */
  ask(request: InteractionRequest, { mustAsk = false } = {}): Promise<InteractionDecision> {
    const resolver = this.#resolver ?? (this.#options.goesOn ? this.#first : undefined)
    if (!resolver) return Promise.resolve(denial(request, 'no_resolver_attached'))
    return new Promise((resolve) => {
      const entry: Entry = {
        request,
        mustAsk,
        settle: (decision) => {
          if (this.#entries.get(request.requestId) !== entry) return
          this.#entries.delete(request.requestId)
          resolve(decision)
        },
      }
      this.#entries.set(request.requestId, entry)
      Promise.resolve(resolver)
        .then((answer) => answer(request))
        .then(entry.settle, (error) => {
          this.#options.log.warn('interaction resolver threw', { error: errorText(error) })
          entry.settle(denial(request, 'resolver_threw'))
        })
    })
  }

  /** Waits for somebody else's verdict on a request. Null when it was dismissed meanwhile. */
  async judge<T>(requestId: string, work: (signal: AbortSignal) => Promise<T>): Promise<T | null> {
    const stop = new AbortController()
    this.#judged.set(requestId, stop)
    const stopped = new Promise<null>((resolve) => {
      stop.signal.addEventListener('abort', () => resolve(null), { once: true })
    })
    try {
      return await Promise.race([work(stop.signal), stopped])
    } finally {
      if (this.#judged.get(requestId) === stop) this.#judged.delete(requestId)
    }
  }

  dismiss(requestId: string, reason: string): void {
    this.#judged.get(requestId)?.abort()
    const entry = this.#entries.get(requestId)
    if (entry) this.#dismiss(entry, 'deny', reason)
  }

  dismissAll(outcome: Outcome, reason: string): void {
    for (const stop of this.#judged.values()) stop.abort()
    for (const entry of [...this.#entries.values()]) this.#dismiss(entry, outcome, reason)
  }

  /**
   * The new mode answers what was to be allowed under the old one. A plan and a question stay: no mode says what the user
   * thinks of them. What is still being judged meets the mode with its verdict.
   */
  changeMode(mode: string): void {
    const outcome = rulesOfMode(mode).decides === 'nobody' ? 'allow' : 'deny'
    for (const entry of [...this.#entries.values()]) {
      if (entry.request.kind === 'permission') this.#dismiss(entry, outcome, `permission_mode_changed_to_${mode}`)
    }
  }

  #dismiss(entry: Entry, outcome: Outcome, reason: string): void {
    const { request } = entry
    const isAllowed = outcome === 'allow' && !entry.mustAsk && request.kind !== 'ask_user_question'
    entry.settle(isAllowed ? { kind: request.kind, behavior: 'allow' } : denial(request, reason))
    const resolvedAs = isAllowed ? 'allow' : 'deny'
    this.#options.onDismissed({ requestId: request.requestId, reason, resolvedAs })
  }
}

function denial({ kind }: InteractionRequest, reason: string): InteractionDecision {
  if (kind === 'ask_user_question') return { kind, answers: {}, dismissed: true }
  if (kind === 'plan_review') return { kind, behavior: 'deny', reason, dismissed: true }
  return { kind, behavior: 'deny', reason }
}
