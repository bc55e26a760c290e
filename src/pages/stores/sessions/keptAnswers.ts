import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { AnswerDraft } from './types'

/** Half-written answers, which a reload of the page should not cost. */
export interface KeptAnswers {
  draftOf(request: InteractionRequest): AnswerDraft | undefined
  keep(request: InteractionRequest, draft: AnswerDraft): void
}

const KEY = 'marnu.sessions.answers'
const MAX_KEPT = 20

export function createKeptAnswers(storage: Pick<Storage, 'getItem' | 'setItem'>): KeptAnswers {
  const read = () => parseJsonRecord(storage.getItem(KEY) ?? '{}') ?? {}
  return {
    draftOf({ requestId }) {
      const draft = read()[requestId]
      return isRecord(draft) ? draft : undefined
    },
    keep(request, draft) {
      // A secret stays in memory alone.
      if (request.kind === 'ask_user_question' && request.questions.some(({ isSecret }) => isSecret)) return
      const { [request.requestId]: _, ...others } = read()
      const kept = [...Object.entries(others), [request.requestId, draft]].slice(-MAX_KEPT)
      try {
        storage.setItem(KEY, JSON.stringify(Object.fromEntries(kept)))
      } catch {
        // A full storage costs the answer a reload, not the writing of it.
      }
    },
  }
}
