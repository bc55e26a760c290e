/*
 * Keeps the state of an adoption and passes each change to `onChanged`. `ask` shows a question and
 * waits for `answer` or an abort; `follow` shows progress until its returned function is called.
 * Both go back to `none` at the end.
 */
import { randomUUID } from 'node:crypto'
import type { AdoptionChoice, AdoptionQuestion, AdoptionState } from '@marnu/maker-shared/channels'
import { untilAborted } from '../../foundation/untilAborted'

export type AdoptionAnswer = AdoptionChoice | 'cancel'

/** What windows show of an adoption. A question waits for its answer in whichever window. */
export function createAdoptionQuestion(onChanged: (state: AdoptionState) => void) {
  let state: AdoptionState = { step: 'none' }
  let settle: ((answer: AdoptionAnswer) => void) | undefined

  function show(next: AdoptionState): void {
    state = next
    onChanged(next)
  }

  return {
    current: () => state,
    async ask(about: Omit<AdoptionQuestion, 'id'>, signal: AbortSignal): Promise<AdoptionAnswer> {
      signal.throwIfAborted()
      const answered = new Promise<AdoptionAnswer>((resolve) => {
        settle = resolve
      })
      // `settle` is set already, since a promise runs its executor at once, so even an answer
      // given from within `onChanged` counts.
      show({ step: 'asking', question: { id: randomUUID(), ...about } })
      try {
        return await untilAborted(answered, signal)
      } finally {
        settle = undefined
        show({ step: 'none' })
      }
    },
    answer(questionId: string, answer: AdoptionAnswer): void {
      // A late answer to an earlier question has another id and is ignored.
      if (state.step === 'asking' && state.question.id === questionId) settle?.(answer)
    },
    /** Shows how far the copy is until the answer is called. */
    follow(readProgress: () => number): () => void {
      const tell = () => show({ step: 'copying', progress: readProgress() })
      tell()
      const timer = setInterval(tell, TELL_MS)
      return () => {
        clearInterval(timer)
        show({ step: 'none' })
      }
    },
  }
}

const TELL_MS = 250
