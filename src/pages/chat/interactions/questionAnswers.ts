import type { UserQuestion } from '@marnu/maker-shared/interactions'
import type { QuestionDraft } from '../../stores/sessions'

export const EMPTY_DRAFT: QuestionDraft = { chosen: [], typed: '' }

/** Choosing is exclusive unless the question takes several; then typing and choosing go together. */
export function choose(draft: QuestionDraft, label: string, { multiSelect }: UserQuestion): QuestionDraft {
  const isChosen = draft.chosen.includes(label)
  if (!multiSelect) return { chosen: isChosen ? [] : [label], typed: '' }
  return { ...draft, chosen: isChosen ? draft.chosen.filter((one) => one !== label) : [...draft.chosen, label] }
}

export function type(draft: QuestionDraft, typed: string, { multiSelect }: UserQuestion): QuestionDraft {
  return { chosen: multiSelect || !typed.trim() ? draft.chosen : [], typed }
}

/** The answer as the agent reads it; empty while there is none. Chosen labels keep the order of the question. */
export function answerOf(draft: QuestionDraft, { options = [], isSecret }: UserQuestion): string {
  const chosen = options.map(({ label }) => label).filter((label) => draft.chosen.includes(label))
  const typed = isSecret ? draft.typed : draft.typed.trim()
  return [...chosen, ...(typed ? [typed] : [])].join(', ')
}

/** By the text of the question, as agents read them. Those of a form that share theirs are told apart by their ids. */
export function answersOf(
  questions: readonly UserQuestion[],
  drafts: readonly QuestionDraft[],
): Readonly<Record<string, string>> {
  return Object.fromEntries(
    questions.flatMap((question, index) => {
      const answer = answerOf(drafts[index] ?? EMPTY_DRAFT, question)
      if (!answer) return []
      const { id, question: text } = question
      const isShared = questions.some((other) => other !== question && other.question === text)
      return id && isShared ? [[id, answer]] : [[text, answer]]
    }),
  )
}
