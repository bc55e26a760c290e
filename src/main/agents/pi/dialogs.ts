/*
 * Turns each dialog that pi opens into an answer that it can read. PiDialogs.answer sorts them by
 * title: an input with the bridge prefix carries a JSON request in its placeholder and gets JSON
 * back as its value, while any other dialog becomes a question to the user. Both ways share the
 * pending interactions, where a question is filed under the id of pi's request. Whatever fails on
 * the way is logged and answered as cancelled, so that pi isn't left waiting.
 */
import type { InteractionDecision, UserQuestion } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import type { PendingInteractions } from '../shared/pendingInteractions'
import { BRIDGE_DIALOG_PREFIX } from './bridge'
import { type PiPermissions, readToolCall, reasonOf } from './permissions'
import type { PiDialogAnswer, PiUiRequest } from './protocol'
import { SUBAGENT_DIALOG } from './subagents/extension'

export interface PiDialogsOptions {
  readonly log: Pick<Logger, 'warn'>
  readonly text: HostText
  readonly interactions: PendingInteractions
  readonly permissions: Pick<PiPermissions, 'answer'> & Partial<Pick<PiPermissions, 'withoutKeys'>>
  /** What a run has to know beside its message. */
  readonly runContext: () => { readonly isPlanning: boolean; readonly sections: Readonly<Record<string, string>> }
  /**
   * Called before pi hears of the approval, so that the app has changed its state by the time pi
   * goes on.
   */
  readonly onPlanApproved: () => void
  /** Runs a subagent, and answers with what it has said. */
  readonly callSubagent?: (request: JsonRecord) => Promise<unknown>
}

const CANCELLED: PiDialogAnswer = { cancelled: true }

/** Answers the extensions of pi. Our own has questions of its own; those of others go to the user. */
export class PiDialogs {
  readonly #options: PiDialogsOptions

  constructor(options: PiDialogsOptions) {
    this.#options = options
  }

  async answer(event: PiUiRequest): Promise<PiDialogAnswer> {
    const { id, title = '', method } = event
    try {
      // The await is needed: without it a failed question would leave this method as a rejection
      // and skip the catch below.
      if (method !== 'input' || !title.startsWith(BRIDGE_DIALOG_PREFIX)) return await this.#askUser(event)
      const request = parseJsonRecord(event.placeholder) ?? {}
      const answer = await this.#answerBridge(title.slice(BRIDGE_DIALOG_PREFIX.length), request, id)
      return { value: JSON.stringify(answer) }
    } catch (error) {
      this.#options.log.warn('a question of pi could not be answered', { title, error: errorText(error) })
      return CANCELLED
    }
  }

  /**
   * The kind is what follows the prefix in the title. One that isn't known gets an empty object,
   * not an error.
   */
  async #answerBridge(kind: string, request: Readonly<Record<string, unknown>>, requestId: string): Promise<unknown> {
    const { interactions, permissions, runContext, onPlanApproved, callSubagent } = this.#options
    if (kind === 'context') return runContext()
    if (kind === SUBAGENT_DIALOG) return callSubagent?.(request) ?? {}
    if (kind === 'permission') {
      const call = readToolCall(request)
      // A call that can't be read is denied, as nobody could judge it.
      return call ? permissions.answer(call, requestId) : { behavior: 'deny', reason: 'This call could not be read.' }
    }
    if (kind === 'found') {
      // Answers keep the order and number of the texts found, so the extension can match them by
      // position. Without withoutKeys each entry is undefined, which JSON writes as null.
      const found = Array.isArray(request.found) ? request.found.map(String) : []
      return { texts: await Promise.all(found.map((text) => permissions.withoutKeys?.(text, textOf(request.path)))) }
    }
    const toolUseId = textOf(request.toolCallId)
    const about = { requestId, ...(toolUseId && { toolUseId }) }
    if (kind === 'questions') {
      const decision = await interactions.ask({
        ...about,
        kind: 'ask_user_question',
        questions: readQuestions(request.questions),
      })
      // A dismissed question yields an object without answers, which differs from answers that are
      // empty.
      return answersOf(decision) ? { answers: answersOf(decision) } : {}
    }
    if (kind !== 'plan') return {}
    const plan = textOf(request.plan) ?? ''
    const decision = await interactions.ask({ ...about, kind: 'plan_review', plan, planFilePath: '' })
    // Only an explicit approval counts; a dismissal or a decision of another kind becomes a denial
    // with its reason.
    const isApproved = decision.kind === 'plan_review' && decision.behavior === 'allow'
    if (isApproved) onPlanApproved()
    return isApproved ? { behavior: 'allow' } : { behavior: 'deny', reason: reasonOf(decision) }
  }

  async #askUser({ id: requestId, method, title, message, placeholder, options = [], timeout, prefill }: PiUiRequest) {
    const { interactions, text } = this.#options
    // Also the key under which the answer is found again below. The title "Name" with the
    // placeholder "Your name" becomes two paragraphs; the placeholder is used only when there is
    // no message.
    const question = [title, message ?? placeholder].filter(Boolean).join('\n\n')
    const yes = text('chat.question.yes')
    // What there is to edit can be left as it is.
    const labels = method === 'confirm' ? [yes, text('chat.question.no')] : prefill ? [prefill] : options
    const asked = interactions.ask({
      kind: 'ask_user_question',
      requestId,
      questions: [{ question, ...(labels.length && { options: labels.map((label) => ({ label })) }) }],
    })
    // A timeout that is missing or 0 sets no timer, and the question stays until it is answered or
    // dismissed elsewhere.
    const timer = timeout ? setTimeout(() => interactions.dismiss(requestId, 'timed_out'), timeout) : undefined
    // Cleared on failure, too, or the timer would later dismiss a question that is already over.
    const decision = await asked.finally(() => clearTimeout(timer))
    const value = answersOf(decision)?.[question]
    // An empty text is still an answer; only a missing one cancels.
    if (value === undefined) return CANCELLED
    // The label shown for yes is compared, so any other answer to a confirmation, even one in the
    // user's own words, means no.
    return method === 'confirm' ? { confirmed: value === yes } : { value }
  }
}

const answersOf = (decision: InteractionDecision) =>
  decision.kind === 'ask_user_question' && !decision.dismissed ? decision.answers : undefined

/**
 * The request comes from outside the type system, so each field is checked and a bad one is
 * dropped without failing the rest. Of the options [{label: "A"}, {label: 3}] only "A" remains,
 * and a question without a text disappears.
 */
function readQuestions(value: unknown): UserQuestion[] {
  const list = Array.isArray(value) ? value.filter(isRecord) : []
  return list.flatMap(({ question, header, options, multiSelect }) => {
    if (typeof question !== 'string') return []
    const choices = (Array.isArray(options) ? options.filter(isRecord) : []).flatMap(({ label, description }) =>
      typeof label === 'string' ? { label, ...(typeof description === 'string' && { description }) } : [],
    )
    // Fields are left out when unusable: options if no choice remained, multiSelect unless it is
    // exactly true.
    return {
      question,
      ...(typeof header === 'string' && { header }),
      ...(choices.length && { options: choices }),
      ...(multiSelect === true && { multiSelect }),
    }
  })
}
