import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import { useState } from 'react'
import type { AnswerDraft } from '../../stores/sessions'

export type Answer = (decision: InteractionDecision) => Promise<void>

export interface RequestCardProps<Request> {
  readonly request: Request
  readonly answer: Answer
  /** What the user has entered so far. It is kept while they look at something else. */
  readonly draft: AnswerDraft
  readonly onDraft: (patch: AnswerDraft) => void
}

/** Sends one answer; while it is on its way there is no second one. A failed one can be given again. */
export function useAnswer(answer: Answer): readonly [Answer, boolean] {
  const [isSending, setSending] = useState(false)
  const send: Answer = async (decision) => {
    if (isSending) return
    setSending(true)
    // The user has been told; the request stays open.
    await answer(decision).catch(() => setSending(false))
  }
  return [send, isSending]
}
