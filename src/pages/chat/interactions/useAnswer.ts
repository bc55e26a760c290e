import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import { useState } from 'react'

export type Answer = (decision: InteractionDecision) => Promise<void>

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
