import type { InteractionDecision, InteractionRequest, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { HostText, Logger } from '../../foundation/types'
import type { AskedQuestion, SessionRecords, SettledQuestion } from '../../sessions'
import type { ImCardAction, ImConnector, SendPlace } from '../types'
import { answerAll, readAnswer, readYesOrNo } from './answerWords'
import { alwaysGrants, createCardBuilders, needsSubmit, permissionDetails } from './cards'
import { type ChatPlace, type Conversation, isSameConversation } from './conversations'

export interface QuestionsDeps {
  readonly connector: Pick<ImConnector, 'output' | 'botContextId' | 'describe'> & { readonly channel: string }
  /** In which chat a session's questions are shown, if in one. */
  readonly conversations: { readonly of: (sessionId: string) => Promise<ChatPlace | undefined> }
  /** For a chat that comes through the relay: what may be allowed there. All else waits for the desk. */
  readonly mayAllow?: (sessionId: string, request: InteractionRequest) => boolean
  readonly records: { readonly questions: Pick<SessionRecords['questions'], 'answer' | 'onAsked' | 'onSettled'> }
  readonly workingDirOf: (sessionId: string) => string | null
  /** The answer that grows ends above the question. */
  readonly onShown: (question: Pick<Shown, 'sessionId' | 'conversation'>, waitsFor: string) => Promise<void>
  readonly t: HostText
  readonly log: Logger
}

interface Shown {
  readonly key: string
  readonly sessionId: string
  readonly request: InteractionRequest
  readonly conversation: ChatPlace
  readonly place: SendPlace
  messageId: string | undefined
  readonly selections: Map<number, Set<number>>
  /** In text, one question follows the other. */
  readonly answers: string[]
  /** What became of it, maybe before its card was there. */
  result?: string
}

const PERMISSION_WORDS: Readonly<Record<string, 'yes' | 'always' | 'no'>> = {
  'permission:allow:once': 'yes',
  'permission:allow:always': 'always',
  'permission:deny': 'no',
}

const keyOf = (sessionId: string, { requestId }: InteractionRequest) => `${sessionId}:${requestId}`

/** Shows a session's open questions in its chat. Desk and chat answer the same question, whichever comes first. */
export function createQuestions(deps: QuestionsDeps) {
  const { connector, conversations, records, workingDirOf, mayAllow, onShown, t, log } = deps
  const { output } = connector
  const cards = createCardBuilders(t)
  const shown = new Map<string, Shown>()
  /** All that is open, so that a chat that takes a session over can show it. */
  const open = new Map<string, AskedQuestion>()
  const stops = createStops(log)
  const isPrivate = ({ userId }: ChatPlace) => userId === connector.describe().ownerId

  async function show(asked: AskedQuestion): Promise<void> {
    const { sessionId, request } = asked
    const conversation = await conversations.of(sessionId)
    const key = keyOf(sessionId, request)
    if (conversation?.channel !== connector.channel || conversation.botContextId !== connector.botContextId) return
    if (!open.has(key) || shown.has(key)) return
    const entry: Shown = {
      ...{ key, sessionId, request, conversation, place: { threadTs: conversation.scopeKey || undefined } },
      ...{ messageId: undefined, selections: new Map(), answers: [] },
    }
    shown.set(key, entry)
    await onShown(entry, t('im.question.waiting'))
    await send(entry)
  }

  const cardOf = ({ key, request, sessionId, conversation, selections }: Shown) => {
    const named = { requestId: key }
    if (request.kind === 'ask_user_question') return cards.buildAskMultiCard({ ...request, ...named }, selections)
    const card =
      request.kind === 'permission'
        ? cards.buildPermissionCard({ ...request, ...named }, workingDirOf(sessionId))
        : request.kind === 'plan_review'
          ? cards.buildPlanReviewCard({ ...request, ...named })
          : { body: t('im.question.atDesk'), buttons: [] }
    // Others could press the button, or make the user press it.
    if (isPrivate(conversation)) return card
    return mayAllow?.(sessionId, request)
      ? { ...card, buttons: card.buttons.filter(({ id }) => id !== 'permission:allow:always') }
      : {
          ...card,
          body: [card.body, t('im.question.allowElsewhere')].filter(Boolean).join('\n\n'),
          buttons: card.buttons.filter(({ type }) => type === 'danger'),
        }
  }

  async function send(entry: Shown): Promise<void> {
    const { conversation, place, request } = entry
    const card = cardOf(entry)
    if (output.kind === 'rich-card') {
      entry.messageId = (await output.sendInteractiveCard(conversation.userId, card, place)).messageId
      if (entry.result !== undefined) await rewrite(entry, entry.result)
      return
    }
    const text =
      request.kind === 'ask_user_question'
        ? questionText(request, entry.answers.length)
        : [card.title, card.body, card.buttons.length && t('im.question.yesOrNo')].filter(Boolean).join('\n\n')
    await output.sendText(conversation.userId, text, place)
  }

  function questionText({ questions }: UserQuestionRequest, place: number): string {
    const { question = '', header, options = [], multiSelect } = questions[place] ?? {}
    const lines = options.map(
      ({ label, description }, index) => `${index + 1}. ${label}${description ? ` (${description})` : ''}`,
    )
    const count = questions.length > 1 ? `${place + 1}/${questions.length} ` : ''
    const head = count + [header, question].filter((part, at) => part && (at === 1 || part !== question)).join(': ')
    return [head, ...lines, ...(multiSelect ? [t('im.question.several')] : [])].join('\n')
  }

  async function settle({ sessionId, request, decision, reason }: SettledQuestion): Promise<void> {
    const key = keyOf(sessionId, request)
    open.delete(key)
    const entry = shown.get(key)
    if (!entry) return
    shown.delete(key)
    await onShown(entry, '')
    const text = cards.resolvedText(request, decision, reason)
    if (output.kind === 'rich-card') await rewrite(entry, text)
    else if (reason !== 'answered') await output.sendText(entry.conversation.userId, text, entry.place)
  }

  async function rewrite(entry: Shown, text: string): Promise<void> {
    entry.result = text
    const { messageId } = entry
    if (messageId === undefined || output.kind !== 'rich-card') return
    await output.updateInteractiveCard(messageId, cards.buildResolvedCard(text))
  }

  const quietly = (work: Promise<void>) =>
    void work.catch((error) => log.warn('a question is not shown in its chat', { error: errorText(error) }))
  stops.add(
    records.questions.onAsked((asked) => {
      open.set(keyOf(asked.sessionId, asked.request), asked)
      quietly(show(asked))
    }),
    records.questions.onSettled((settled) => quietly(settle(settled))),
  )

  function answer(entry: Shown, decision: InteractionDecision): void {
    const { sessionId, request, conversation, place } = entry
    const { requestId } = request
    if (!mayAllow && !isPrivate(conversation) && 'behavior' in decision && decision.behavior === 'allow') {
      quietly(output.sendText(conversation.userId, t('im.question.allowElsewhere'), place).then(() => {}))
      return
    }
    try {
      if (mayAllow) {
        records.questions.answer('relay', sessionId, requestId, decision, (asked) => mayAllow(sessionId, asked))
      } else records.questions.answer(isPrivate(conversation) ? 'chat' : 'group', sessionId, requestId, decision)
    } catch (error) {
      log.info('an answer from a chat did not count', { error: errorText(error) })
      quietly(rewrite(entry, t('im.question.expired')))
    }
  }

  function answerPermission(entry: Shown, word: 'yes' | 'always' | 'no'): void {
    const { request, sessionId } = entry
    if (request.kind !== 'permission') return
    if (word === 'no') {
      answer(entry, { kind: 'permission', behavior: 'deny' })
      return
    }
    // What could not be read in the chat is not allowed there.
    if (permissionDetails(request) === null) return
    const permissionUpdates = word === 'always' ? alwaysGrants(t, request, workingDirOf(sessionId)) : []
    answer(entry, { kind: 'permission', behavior: 'allow', ...(permissionUpdates.length && { permissionUpdates }) })
  }

  async function press(entry: Shown, { buttonId, payload }: ImCardAction): Promise<void> {
    const { request, selections } = entry
    const word = PERMISSION_WORDS[buttonId]
    if (word) return answerPermission(entry, word)
    if (buttonId === 'plan:approve') return answer(entry, { kind: 'plan_review', behavior: 'allow' })
    if (buttonId === 'plan:reject') return answer(entry, { kind: 'plan_review', behavior: 'deny' })
    if (request.kind !== 'ask_user_question') return
    if (buttonId === 'ask:multi') {
      const [q, o] = [Number(payload.q), Number(payload.o)]
      const question = request.questions[q]
      if (!question?.options?.[o]) return
      const chosen = selections.get(q) ?? new Set()
      if (chosen.has(o)) chosen.delete(o)
      else {
        if (!question.multiSelect) chosen.clear()
        chosen.add(o)
      }
      selections.set(q, chosen)
      if (needsSubmit(request.questions)) {
        if (entry.messageId !== undefined && output.kind === 'rich-card') {
          await output.updateInteractiveCard(entry.messageId, cardOf(entry))
        }
        return
      }
    } else if (buttonId !== 'ask:multi-submit') return
    const answers = request.questions.map(({ options = [] }, q) =>
      options.flatMap(({ label }, o) => (selections.get(q)?.has(o) ? [label] : [])).join(', '),
    )
    if (answers.some(Boolean)) answer(entry, answerAll(request, answers))
  }

  /** The latest question of a conversation that still waits. */
  const latestOf = ({ userId, scopeKey }: Pick<Conversation, 'userId' | 'scopeKey'>) =>
    [...shown.values()].findLast(
      ({ conversation }) => conversation.userId === userId && conversation.scopeKey === scopeKey,
    )

  return {
    /** True when the press belongs to a question, also to one that is over. */
    async press(action: ImCardAction): Promise<boolean> {
      if (!/^(permission|ask|plan):/.test(action.buttonId)) return false
      const entry = shown.get(String(action.payload.requestId))
      if (entry) await press(entry, action)
      else if (output.kind === 'rich-card') {
        await output.updateInteractiveCard(action.messageId, cards.buildResolvedCard(t('im.question.expired')))
      }
      return true
    },
    /** True when a message answers an open question: then it is no order of its own. */
    async answerInWords(conversation: Pick<Conversation, 'userId' | 'scopeKey'>, text: string): Promise<boolean> {
      const entry = latestOf(conversation)
      if (!entry || !text.trim()) return false
      const { request, answers } = entry
      if (request.kind === 'ask_user_question') {
        const question = request.questions[answers.length]
        if (question) answers.push(readAnswer(question, text))
        if (answers.length >= request.questions.length) answer(entry, answerAll(request, answers))
        else
          await (output.kind === 'rich-card'
            ? output.sendText(entry.conversation.userId, questionText(request, answers.length), entry.place)
            : send(entry))
        return true
      }
      const word = readYesOrNo(text)
      if (!word) return false
      if (request.kind === 'permission') answerPermission(entry, word)
      else if (request.kind === 'plan_review')
        answer(entry, { kind: 'plan_review', behavior: word === 'no' ? 'deny' : 'allow' })
      else return false
      return true
    },
    /** Another chat follows the session now, or none. */
    async follow(sessionId: string): Promise<void> {
      const conversation = await conversations.of(sessionId)
      for (const entry of [...shown.values()]) {
        if (entry.sessionId !== sessionId || (conversation && isSameConversation(entry.conversation, conversation)))
          continue
        shown.delete(entry.key)
        quietly(rewrite(entry, t('im.question.elsewhere')))
      }
      for (const asked of open.values()) if (asked.sessionId === sessionId) quietly(show(asked))
    },
    dispose: stops.dispose,
  }
}

export type Questions = ReturnType<typeof createQuestions>
