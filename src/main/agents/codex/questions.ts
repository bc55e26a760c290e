/*
 * Turns what Codex asks into questions for the user, and the decision back into what Codex reads.
 * Questions come in by two ways: one repairs what is incomplete, the other takes an item whole or
 * not at all. Both end in withDistinctTexts, since answers may be looked up by the question's
 * text. On the way back, answers are keyed by id, and answersAsText builds its message from that
 * same result.
 */
import type { InteractionDecision, UserQuestion } from '@marnu/maker-shared/interactions'
import { isRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import type { CodexItem } from './appServer/protocol'

/**
 * Whatever exceeds these bounds is cut off without an error.
 */
const MAX_QUESTIONS = 20
const MAX_OPTIONS = 50
const MAX_TEXT = 10_000

/** Codex knows a question by its id; the user's answers name it by its text. */
export type CodexQuestion = UserQuestion & { readonly id: string }

/** Answers name their question by its text: two with the same one get the same answer. */
export const withDistinctTexts = (questions: readonly CodexQuestion[]): CodexQuestion[] =>
  questions.map((asked, index) => {
    const { question, header, id } = asked
    // Compared with the texts as given, so that each of the repeated ones gets an addition.
    // "Which?" under the headers "Cache" and "Queue" becomes "Which? (Cache)" and "Which?
    // (Queue)".
    const isRepeated = questions.some((other, at) => at !== index && other.question === question)
    // A header that another question shares tells nothing apart, and the id takes its place.
    const isNamed = header && questions.every((other, at) => at === index || other.header !== header)
    return isRepeated ? { ...asked, question: `${question} (${isNamed ? header : id})` } : asked
  })

export function normalizeRequestUserInputQuestions(questions: unknown): CodexQuestion[] {
  // Anything but a list counts as no questions.
  const given = Array.isArray(questions) ? questions.slice(0, MAX_QUESTIONS) : []
  const read = given.map((value, index): CodexQuestion => {
    const { id, header, question, isSecret, options } = isRecord(value) ? value : {}
    const title = shorten(textOf(header))
    // An option without a label is left out, and the others stay.
    const choices = Array.isArray(options) ? options.slice(0, MAX_OPTIONS).flatMap((one) => readOption(one) ?? []) : []
    return {
      id: textOf(id) ?? `question-${index + 1}`,
      question: shorten(textOf(question)) || title || `Question ${index + 1}`,
      ...(title && { header: title }),
      ...(isSecret === true && { isSecret }),
      ...(choices.length && { options: choices }),
    }
  })
  return withDistinctTexts(read)
}

function readOption(value: unknown) {
  const { label, description } = isRecord(value) ? value : {}
  const text = shorten(textOf(label))
  const more = shorten(textOf(description))
  return text ? { label: text, ...(more && { description: more }) } : undefined
}

/** Questions that Codex asks while it goes on working; nothing when the item holds none. */
export function asyncUserInputQuestions({ type, id, delivery, questions }: CodexItem): CodexQuestion[] | undefined {
  if (type !== 'agentMessage' || delivery !== 'async' || !id || !Array.isArray(questions)) return undefined
  const read = questions.map((value: unknown, index): CodexQuestion | undefined => {
    const { title, options } = isRecord(value) ? value : {}
    const question = textOf(title)
    const labels = options ?? []
    // A missing list of options is fine, but one label that isn't a string spoils the question.
    if (!question || !Array.isArray(labels) || labels.some((label) => typeof label !== 'string')) return undefined
    const choices = labels.map((label: string) => ({ label }))
    // The second question of the item "a" gets the id "a-question-2".
    return { id: `${id}-question-${index + 1}`, question, ...(choices.length && { options: choices }) }
  })
  const known = read.filter((question) => question !== undefined)
  // A single unreadable question rejects the whole item, so that the user never sees just a part
  // of it.
  return known.length && known.length === read.length ? withDistinctTexts(known) : undefined
}

export function responseFromAskUserAnswers(questions: readonly CodexQuestion[], decision: InteractionDecision) {
  // A dismissed or different decision still yields an entry for each question, with an empty list.
  const answers = decision.kind === 'ask_user_question' && !decision.dismissed ? decision.answers : {}
  return {
    answers: Object.fromEntries(
      questions.map(({ id, question, header = '' }) => {
        // The id goes first, being the most exact; the header is the last resort.
        const answer = answers[id] ?? answers[question] ?? answers[header]
        return [id, { answers: answer === undefined ? [] : readAnswer(answer) }]
      }),
    ),
  }
}

/** Several choices come as a JSON list. */
function readAnswer(answer: string): string[] {
  // '["a","b"]' gives two answers, whereas "[draft] keep it" is no JSON and stays one.
  const list = answer.startsWith('[') ? parseJson(answer) : undefined
  return (Array.isArray(list) ? list.filter((one) => typeof one === 'string') : [answer]).map(shorten)
}

/** What Codex is told when it has gone on without the answers. */
export function answersAsText(questions: readonly CodexQuestion[], decision: InteractionDecision): string | undefined {
  const { answers } = responseFromAskUserAnswers(questions, decision)
  const lines = questions.flatMap(({ id, question }) => {
    const given = answers[id]?.answers ?? []
    return given.length ? `${question}\n${given.join(', ')}` : []
  })
  // With no answer at all there is no message, rather than an empty one.
  return lines.length ? lines.join('\n\n') : undefined
}

const shorten = (text = '') => text.slice(0, MAX_TEXT)
