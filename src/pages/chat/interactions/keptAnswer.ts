import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { AnswerDraft } from '../../stores/sessions'

/** One card is open at a time. */
const KEY = 'marnu.openAnswer'

/** What was entered for a request before the window was loaded anew. */
export function readKeptAnswer(requestId: string): AnswerDraft | undefined {
  try {
    const kept: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? 'null')
    const { id, draft } = (kept ?? {}) as { readonly id?: unknown; readonly draft?: AnswerDraft }
    return id === requestId ? draft : undefined
  } catch {
    return undefined
  }
}

/** Secrets are never kept. */
export function keepAnswer(request: InteractionRequest, draft: AnswerDraft): void {
  if (request.kind === 'ask_user_question' && request.questions.some(({ isSecret }) => isSecret)) return
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ id: request.requestId, draft }))
  } catch {
    // A full storage costs the answer a reload, no more.
  }
}
