import type { InteractionDecision, InteractionRequest, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import type { InteractionResolver } from '../types'
import { AsyncUserQuestionRegistry, type QuestionExpiry } from './asyncUserQuestions'

interface HostInteractionsOptions {
  /** A prompt that holds the turn begins; the answer is called at its end. */
  readonly onStarted: (request: InteractionRequest) => () => void
  readonly onQuestionExpired: (requestId: string, reason: QuestionExpiry, turnGeneration: number) => void
}

/** What the turns of a session ask the user. */
export class HostInteractions {
  interactionListener: InteractionResolver | undefined
  #pendingInteractions = 0
  #pendingUserQuestions = 0
  readonly #asyncUserQuestions: AsyncUserQuestionRegistry
  readonly #onStarted: HostInteractionsOptions['onStarted']

  constructor({ onStarted, onQuestionExpired }: HostInteractionsOptions) {
    this.#onStarted = onStarted
    this.#asyncUserQuestions = new AsyncUserQuestionRegistry(onQuestionExpired)
  }

  get isPending(): boolean {
    return this.#pendingInteractions > 0
  }

  async runHostInteraction<T>(request: InteractionRequest, run: () => Promise<T>): Promise<T> {
    const isQuestion = request.kind === 'ask_user_question'
    if (isQuestion && request.delivery === 'async') return run()
    if (isQuestion) {
      this.#pendingUserQuestions += 1
      this.expireQuestions('superseded')
    }
    this.#pendingInteractions += 1
    const onEnded = this.#onStarted(request)
    try {
      return await run()
    } finally {
      if (isQuestion) this.#pendingUserQuestions -= 1
      this.#pendingInteractions -= 1
      onEnded()
    }
  }

  /** Fails when nobody could answer now; the answer asks. */
  prepareQuestion(): (request: UserQuestionRequest, turnGeneration: number) => Promise<InteractionDecision> {
    const ui = this.interactionListener
    if (!ui) throw new Error('Question UI is unavailable')
    if (this.#pendingUserQuestions) throw new Error('A blocking user question is already pending')
    return (request, turnGeneration) => this.#asyncUserQuestions.ask(request, turnGeneration, ui)
  }

  expireQuestions(reason: QuestionExpiry): void {
    this.#asyncUserQuestions.expire(reason)
  }
}
