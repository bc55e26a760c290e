import type { InteractionDecision, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import type { InteractionResolver } from '../types'

export type QuestionExpiry = 'session_aborted' | 'session_stopping' | 'session_closed' | 'superseded'

/** Questions that the user may answer while the turn goes on. They end with the turn that asked them. */
export class AsyncUserQuestionRegistry {
  readonly #open = new Map<string, (reason: QuestionExpiry) => void>()
  readonly #onExpired: (requestId: string, reason: QuestionExpiry, turnGeneration: number) => void

  constructor(onExpired: (requestId: string, reason: QuestionExpiry, turnGeneration: number) => void) {
    this.#onExpired = onExpired
  }

  /** The user's answer; no answers and `dismissed` once the question expired. */
  ask(request: UserQuestionRequest, turnGeneration: number, ui: InteractionResolver): Promise<InteractionDecision> {
    const { requestId } = request
    const expired = new Promise<InteractionDecision>((resolve) => {
      this.#open.set(requestId, (reason) => {
        resolve({ kind: 'ask_user_question', answers: {}, dismissed: true })
        this.#onExpired(requestId, reason, turnGeneration)
      })
    })
    const answered = ui({ ...request, delivery: 'async' }).finally(() => this.#open.delete(requestId))
    return Promise.race([answered, expired])
  }

  expire(reason: QuestionExpiry): void {
    const open = [...this.#open.values()]
    this.#open.clear()
    for (const end of open) end(reason)
  }
}
