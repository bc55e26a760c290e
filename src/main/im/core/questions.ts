import {
  type InteractionDecision,
  type InteractionRequest,
  isForDesk,
  type UserQuestionRequest,
} from '@marnu/maker-shared/interactions'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { HostText, Logger } from '../../foundation/types'
import type { AskedQuestion, SessionRecords, SettledQuestion } from '../../sessions'
import { createRecentIds } from '../recentIds'
import type { ImCardAction, ImConnector, InteractiveCard, SendPlace } from '../types'
import { answerAll, readAnswer, readYesOrNo } from './answerWords'
import { alwaysGrants, createCardBuilders, cut, needsSubmit } from './cards'
import { type ChatPlace, type Conversation, isPrivate, isSameConversation, threadOf } from './conversations'

export interface QuestionsDeps {
  readonly connector: Pick<ImConnector, 'output' | 'botContextId' | 'describe'> &
    Partial<Pick<ImConnector, 'getStatus'>> & { readonly channel: string }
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
  readonly clock?: Clock
}

interface Shown {
  readonly key: string
  readonly sessionId: string
  readonly request: InteractionRequest
  readonly conversation: ChatPlace
  readonly place: SendPlace
  /** As it was sent: it tells what can be chosen. */
  card: InteractiveCard | undefined
  messageId: string | undefined
  /** Its place among all questions, by when they got there. Until then no word can mean it. */
  arrival: number | undefined
  arrivedAt: number
  isOnItsWay: boolean
  failures: number
  cancelRetry: (() => void) | undefined
  readonly selections: Map<number, Set<number>>
  /** In text, one question follows the other. */
  readonly answers: string[]
  /** What became of it, maybe before its card was there. */
  result?: string
}

const RETRY_MS = 5_000
const MAX_RETRY_MS = 5 * 60_000

const PRESSED_WORDS: Readonly<Record<string, 'yes' | 'always' | 'no'>> = {
  'permission:allow:once': 'yes',
  'permission:allow:always': 'always',
  'permission:deny': 'no',
  'plan:approve': 'yes',
  'plan:reject': 'no',
}

const keyOf = (sessionId: string, { requestId }: InteractionRequest) => `${sessionId}:${requestId}`

/** Shows a session's open questions in its chat. Desk and chat answer the same question, whichever comes first. */
export function createQuestions(deps: QuestionsDeps) {
  const { connector, conversations, records, workingDirOf, mayAllow, onShown, t, log, clock = systemClock } = deps
  const { output } = connector
  const maxCardChars = (output.kind === 'rich-card' && output.maxCardChars) || output.maxTextChars
  const cards = createCardBuilders(t, maxCardChars)
  const whereToAllow = mayAllow ? 'im.question.allowAtDesk' : 'im.question.allowElsewhere'
  const shown = new Map<string, Shown>()
  /** All that is open, so that a chat that takes a session over can show it. */
  const open = new Map<string, AskedQuestion>()
  /** Cards that say what became of their question. A second press finds them so. */
  const concluded = createRecentIds()
  const stops = createStops(log)
  let arrivals = 0

  async function show(asked: AskedQuestion): Promise<void> {
    const { sessionId, request } = asked
    const conversation = await conversations.of(sessionId)
    const key = keyOf(sessionId, request)
    if (conversation?.channel !== connector.channel || conversation.botContextId !== connector.botContextId()) return
    if (!open.has(key) || shown.has(key)) return
    const entry: Shown = {
      ...{ key, sessionId, request, conversation, place: threadOf(conversation) },
      ...{ card: undefined, messageId: undefined, selections: new Map(), answers: [] },
      ...{ arrival: undefined, arrivedAt: 0, isOnItsWay: false, failures: 0, cancelRetry: undefined },
    }
    shown.set(key, entry)
    await tellShown(entry, t('im.question.waiting'))
    await bring(entry)
  }

  /** Whatever becomes of the answer above it, the question is asked. */
  const tellShown = (entry: Shown, waitsFor: string) =>
    onShown(entry, waitsFor).catch((error) =>
      log.info('an answer does not end above a question', { error: errorText(error) }),
    )

  const isAsked = (entry: Shown) => shown.get(entry.key) === entry

  /** Tried until it is there or is over: an agent waits for it. */
  async function bring(entry: Shown): Promise<void> {
    entry.cancelRetry?.()
    if (entry.isOnItsWay || !isAsked(entry)) return
    // It comes with the connection, and so after all that the user has written until then.
    if (connector.getStatus && connector.getStatus().kind !== 'connected') return
    entry.isOnItsWay = true
    entry.arrival = undefined
    try {
      await send(entry)
      entry.arrival = ++arrivals
      entry.arrivedAt = Date.now()
    } catch (error) {
      log.warn('a question did not get to its chat', { error: errorText(error) })
      const delay = Math.min(RETRY_MS * 2 ** entry.failures++, MAX_RETRY_MS)
      if (isAsked(entry)) entry.cancelRetry = clock.setTimer(() => quietly(bring(entry)), delay)
    } finally {
      entry.isOnItsWay = false
    }
    if (entry.result !== undefined) await conclude(entry, entry.result)
  }

  /** Nobody is asked there any more. */
  function drop(entry: Shown): void {
    entry.cancelRetry?.()
    if (entry.messageId !== undefined) concluded.add(entry.messageId)
    if (isAsked(entry)) shown.delete(entry.key)
  }

  const cardOf = ({ key, request, sessionId, conversation, selections }: Shown) => {
    const named = { requestId: key }
    if (request.kind === 'ask_user_question') return cards.buildAskMultiCard({ ...request, ...named }, selections)
    const card =
      request.kind === 'permission' && !isForDesk(request)
        ? cards.buildPermissionCard({ ...request, ...named }, workingDirOf(sessionId))
        : request.kind === 'plan_review'
          ? cards.buildPlanReviewCard({ ...request, ...named })
          : { body: t('im.question.atDesk'), buttons: [] }
    // Others could press the button, or make the user press it.
    if (isPrivate(connector, conversation)) return card
    return mayAllow?.(sessionId, request)
      ? { ...card, buttons: card.buttons.filter(({ id }) => id !== 'permission:allow:always') }
      : {
          ...card,
          body: [card.body, t(whereToAllow)].filter(Boolean).join('\n\n'),
          buttons: card.buttons.filter(({ type }) => type === 'danger'),
        }
  }

  async function send(entry: Shown): Promise<void> {
    const { conversation, place, request } = entry
    const card = cardOf(entry)
    entry.card = card
    if (output.kind === 'rich-card') {
      entry.messageId = (await output.sendInteractiveCard(conversation.userId, card, place)).messageId
      return
    }
    const canAllow = card.buttons.some(({ type }) => type !== 'danger')
    const how = card.buttons.length && t(canAllow ? 'im.question.yesOrNo' : 'im.question.noAlone')
    const text =
      request.kind === 'ask_user_question'
        ? questionText(request, entry.answers.length)
        : [card.title, card.body, how].filter(Boolean).join('\n\n')
    const { messageId } = await output.sendText(conversation.userId, cut(text, output.maxTextChars), place)
    await output.whenSent?.(messageId)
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
    drop(entry)
    await tellShown(entry, '')
    await conclude(entry, cards[output.kind === 'rich-card' ? 'resolvedText' : 'echo'](request, decision, reason))
  }

  /** Says what became of it. While it is on its way, that waits until it is there. */
  async function conclude(entry: Shown, text: string): Promise<void> {
    entry.result = text
    const { messageId, arrival, conversation, place } = entry
    if (arrival === undefined || !text) return
    if (output.kind !== 'rich-card') await output.sendText(conversation.userId, text, place)
    else if (messageId !== undefined) await output.updateInteractiveCard(messageId, cards.buildResolvedCard(text))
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
    const { sessionId, request, conversation } = entry
    const { requestId } = request
    try {
      if (mayAllow) {
        records.questions.answer('relay', sessionId, requestId, decision, (asked) => mayAllow(sessionId, asked))
      } else
        records.questions.answer(isPrivate(connector, conversation) ? 'chat' : 'group', sessionId, requestId, decision)
    } catch (error) {
      log.info('an answer from a chat did not count', { error: errorText(error) })
      quietly(conclude(entry, t('im.question.expired')))
    }
  }

  /** By a button or in words. Only what the card offers can be allowed: the rest was not there to read. */
  async function decide(entry: Shown, word: 'yes' | 'always' | 'no'): Promise<void> {
    const { request, sessionId, conversation, place, card } = entry
    if (request.kind !== 'permission' && request.kind !== 'plan_review') return
    const { kind } = request
    if (word === 'no') return answer(entry, { kind, behavior: 'deny' })
    const offers = (id: string) => card?.buttons.some((button) => button.id === id) ?? false
    if (!offers(kind === 'permission' ? 'permission:allow:once' : 'plan:approve')) {
      const isFree = isPrivate(connector, conversation) || mayAllow?.(sessionId, request)
      const reason = t(isFree ? 'im.permission.tooLong' : whereToAllow)
      await output.sendText(conversation.userId, reason, place)
      return
    }
    if (kind === 'plan_review') return answer(entry, { kind, behavior: 'allow' })
    const isAlways = word === 'always' && offers('permission:allow:always')
    const permissionUpdates = isAlways ? alwaysGrants(t, request, workingDirOf(sessionId)) : []
    answer(entry, { kind, behavior: 'allow', ...(permissionUpdates.length && { permissionUpdates }) })
  }

  async function press(entry: Shown, { buttonId, payload }: ImCardAction): Promise<void> {
    const { request, selections } = entry
    const word = PRESSED_WORDS[buttonId]
    if (word) return decide(entry, word)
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

  async function follow(sessionId: string): Promise<void> {
    const conversation = await conversations.of(sessionId)
    for (const entry of [...shown.values()]) {
      if (entry.sessionId !== sessionId || (conversation && isSameConversation(entry.conversation, conversation)))
        continue
      drop(entry)
      quietly(conclude(entry, t('im.question.elsewhere')))
    }
    for (const asked of open.values()) if (asked.sessionId === sessionId) quietly(show(asked))
  }

  function forget(): void {
    for (const entry of [...shown.values()]) drop(entry)
  }

  return {
    /** True when the press belongs to a question, also to one that is over. */
    async press(action: ImCardAction): Promise<boolean> {
      if (!/^(permission|ask|plan):/.test(action.buttonId)) return false
      const entry = shown.get(String(action.payload.requestId))
      if (entry) await press(entry, action)
      else if (output.kind === 'rich-card' && !concluded.has(action.messageId)) {
        await output.updateInteractiveCard(action.messageId, cards.buildResolvedCard(t('im.question.expired')))
      }
      return true
    },
    /** The question that stood last in a chat when a message came in: it can mean no later one. */
    lastIn({ userId, scopeKey }: Pick<Conversation, 'userId' | 'scopeKey'>, cameAt: number): number | undefined {
      const there = [...shown.values()].flatMap(({ conversation, arrival, arrivedAt }) =>
        conversation.userId === userId && conversation.scopeKey === scopeKey && arrivedAt <= cameAt && arrival
          ? [arrival]
          : [],
      )
      return there.length ? Math.max(...there) : undefined
    },
    /** True when a message answers that question: then it is no order of its own. Without a `current` session it begins one. */
    async answerInWords(last: number | undefined, text: string, current: string | undefined): Promise<boolean> {
      const entry = last === undefined ? undefined : [...shown.values()].find(({ arrival }) => arrival === last)
      if (!entry || !text.trim() || current === undefined) return false
      const { request, answers } = entry
      if (request.kind === 'ask_user_question') {
        // In another session any text is an order.
        if (current !== entry.sessionId) return false
        const question = request.questions[answers.length]
        if (question) answers.push(readAnswer(question, text))
        if (answers.length >= request.questions.length) answer(entry, answerAll(request, answers))
        else if (output.kind !== 'rich-card') quietly(bring(entry))
        else {
          // The card shows them all: this only reminds of the next one.
          const { conversation, place } = entry
          quietly(output.sendText(conversation.userId, questionText(request, answers.length), place).then(() => {}))
        }
        return true
      }
      const word = readYesOrNo(text)
      if (!word || (request.kind !== 'permission' && request.kind !== 'plan_review')) return false
      await decide(entry, word)
      return true
    },
    /** The chat can be reached again. */
    resume(): void {
      for (const entry of shown.values()) if (entry.arrival === undefined) quietly(bring(entry))
    },
    /** Another chat follows the session now, or none. */
    follow: (sessionId: string): void => quietly(follow(sessionId)),
    /** Whoever was asked is not to hear of it any more. */
    forget,
    dispose(): void {
      forget()
      open.clear()
      stops.dispose()
    },
  }
}

export type Questions = ReturnType<typeof createQuestions>
