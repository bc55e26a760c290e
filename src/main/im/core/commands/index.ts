/*
 * Carries out what a user orders in a chat instead of leaving it to the agent: a slash word, a
 * pressed button or the number of a list entry. The inner functions return their answer as a card;
 * the object at the end sends that card, writes it over the pressed one, or has it turned into
 * numbered text. Its run takes a message and answers what is left for the agent, and its press
 * says whether a button belonged here. The state kept here is the open list of each conversation
 * on platforms without buttons, which the next message uses up.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { InputCoordinator } from '../../../engine'
import { errorText } from '../../../foundation/errorCode'
import type { CaptureOwner } from '../../../foundation/ownerWork'
import type { HostText, Logger } from '../../../foundation/types'
import type { ChatDefaultsOptions, ModelSettings } from '../../defaults'
import type { ImCardAction, ImConnector, ImInboundMessage, InteractiveCard, InteractiveCardButton } from '../../types'
import { cut } from '../cards'
import { type Conversation, type Conversations, isPrivate, threadOf } from '../conversations'
import { failureText } from '../failureText'
import { type ChatCommand, chatCommands, readCommand } from './chatCommands'
import { createOfferedSessions, type OfferedSession } from './offeredSessions'
import { createPickers, type OfferedModel, type SessionRoute } from './pickers'

export { chatCommands, readCommand } from './chatCommands'

/** What a chat can see and change of how a session runs, as the desk can. */
export interface SessionChoices {
  readonly agentNames: Readonly<Record<AgentKind, string>>
  listAgents(): readonly AgentKind[]
  /** Of the session as it goes on with its next message. Undefined when it is gone. */
  read(sessionId: string): Promise<
    | (SessionRoute & {
        readonly permissionMode: string
        readonly modes: readonly string[]
        readonly models: readonly OfferedModel[]
      })
    | undefined
  >
  /** The models whose name or id is this, or holds it. */
  findModels(sessionId: string, words: string): Promise<readonly OfferedModel[]>
  /**
   * Agent and model go in one call. The caller looks the model up for that very agent first.
   */
  changeRoute(sessionId: string, route: ModelSettings & { readonly agentKind: AgentKind }): Promise<void>
  changeModel(sessionId: string, model: OfferedModel): Promise<void>
  changeMode(sessionId: string, mode: string): Promise<unknown>
}

export interface CommandsDeps {
  readonly connector: ImConnector
  readonly conversations: Conversations
  readonly captureOwner: CaptureOwner
  /**
   * The queue has to be restored before its projection is read, as stop does below.
   */
  readonly coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'stop'>
  readonly choices: SessionChoices
  readonly findModel: ChatDefaultsOptions['findModel']
  readonly readLastAnswer: (sessionId: string) => Promise<string | null>
  /** Another chat has worked in the session until now. */
  readonly tellDisplaced: (conversation: Conversation) => void
  readonly t: HostText
  readonly log: Logger
}

/**
 * The one mode that changeMode does not set without a confirmation.
 */
const FULL_ACCESS = 'bypassPermissions'
/**
 * Limits the last answer shown after a take-over. Where the card becomes text, show cuts the whole
 * once more.
 */
const MAX_SUMMARY_CHARS = 1500
/**
 * The kinds of button ids that are answered here. A button of a new kind needs its prefix added,
 * or press returns false for it.
 */
const BUTTONS = /^(?:control|project|agent|model|permmode):/
/** In text, each choice has a number. */
const MAX_OPEN_LISTS = 50

/**
 * Values come back with a press and have no known type, so they are converted to strings or
 * compared with what is offered now.
 */
type Payload = Readonly<Record<string, unknown>>

/** A card that says something, or from which nothing can be chosen any more. */
const told = (body: string, title?: string): InteractiveCard => ({ ...(title && { title }), body, buttons: [] })

/** With this beside what each button says of itself. */
const withPayload = (card: InteractiveCard, payload: Payload): InteractiveCard => ({
  ...card,
  buttons: card.buttons.map((button) => ({ ...button, payload: { ...button.payload, ...payload } })),
})

/** What the user can order in a chat beside the agent's work. */
export function createCommands(deps: CommandsDeps) {
  const { connector, conversations, captureOwner, coordinator, choices, t, log } = deps
  const { findModel, readLastAnswer, tellDisplaced } = deps
  const { output } = connector
  const offered = createOfferedSessions(captureOwner, t('sessionList.untitled'))
  const pickers = createPickers(t)
  /** What the numbers of the last list stand for, where there are no buttons. */
  const lists = new BoundedMap<string, readonly InteractiveCardButton[]>(MAX_OPEN_LISTS)
  // Each thread has a list of its own, so a number sent in one does not choose from the list of
  // another.
  const keyOf = ({ userId, scopeKey }: Conversation) => `${userId}\n${scopeKey}`

  /** The session that the next message goes to. One that is only talked about begins here. */
  const currentOf = async (conversation: Conversation) =>
    ((await conversations.find(conversation)) ?? (await conversations.begin(conversation))).sessionId

  // For orders that need a session to talk about, so /model in a fresh chat begins one. The error
  // for a missing session reaches the user as text, through answering.
  async function readCurrent(conversation: Conversation) {
    const sessionId = await currentOf(conversation)
    const session = await choices.read(sessionId)
    if (!session) throw new Error('the session is gone')
    return { sessionId, session }
  }

  // Falls back to a general name, so an answer can still be given when the session is no longer
  // offered.
  const titleOf = async (sessionId: string) => (await offered.find(sessionId))?.title ?? t('im.control.thisChat')

  // What the words after a slash do

  const run: Readonly<Record<ChatCommand, (conversation: Conversation, words: string) => Promise<InteractiveCard>>> = {
    async new(conversation) {
      await conversations.startAnew(conversation)
      return told(t('im.control.begun'))
    },
    async stop(conversation) {
      // Looks without beginning a session, as there would be nothing to stop in a new one.
      const sessionId = (await conversations.find(conversation))?.sessionId
      if (sessionId === undefined) return told(t('im.control.nothingRuns'))
      // Restored first, so that messages still waiting from before are counted too.
      await coordinator.ensureQueueRestored(sessionId)
      // Read before the stop, because the answer tells what was running and waiting until then.
      const { activeClientId, pendingQueue } = coordinator.getProjection(sessionId)
      await coordinator.stop(sessionId)
      // Waiting messages take precedence in the answer: with one turn active and two messages
      // waiting, the user hears of the two.
      if (pendingQueue.length) return told(t('im.control.stoppedWaiting', { count: pendingQueue.length }))
      return told(t(activeClientId ? 'im.control.stopping' : 'im.control.nothingRuns'))
    },
    async sessions(conversation) {
      // The current session is passed along when there is one. Looking at the list does not begin
      // any.
      return pickers.recentSessions(await offered.recent(), (await conversations.find(conversation))?.sessionId)
    },
    projects: async () => pickers.projects(await offered.projects()),
    leave,
    async agent(conversation) {
      const { sessionId, session } = await readCurrent(conversation)
      const card = pickers.agents(choices.agentNames, choices.listAgents(), session.agentKind)
      // Each button carries the session it was shown for, which lets press refuse it once the chat
      // has moved on.
      return withPayload(card, { sessionId })
    },
    async model(conversation, words) {
      const { sessionId, session } = await readCurrent(conversation)
      // Words search, and no words offer the session's whole choice. With two hits '/model fa'
      // lists both, with one it changes the model at once.
      const found = words ? await choices.findModels(sessionId, words) : session.models
      const [only] = found
      if (!only) return told(t('commands.model.unknown', { name: words.slice(0, 100) }))
      // The words count here too: a bare /model shows its list even if there is a single model to
      // choose.
      if (words && found.length === 1) return changeModel(sessionId, only)
      return withPayload(pickers.models(found, session), { sessionId })
    },
    async permission(conversation, words) {
      const { sessionId, session } = await readCurrent(conversation)
      // '/permission bypassPermissions confirm' gives the mode and its confirmation, and further
      // words are dropped. A bare '/permission' gives an empty string, which matches no mode and
      // so leads to the list.
      const [wanted = '', confirmation] = words.split(/\s+/, 2)
      const mode = session.modes.find((known) => known === wanted)
      if (mode) return changeMode(conversation, sessionId, mode, confirmation === 'confirm')
      return withPayload(pickers.modes(session.modes, session.permissionMode), { sessionId })
    },
    async help() {
      const lines = chatCommands(t).map(({ name, description }) => `/${name}: ${description}`)
      return told(lines.join('\n'), t('im.control.help'))
    },
  }

  async function leave(conversation: Conversation): Promise<InteractiveCard> {
    // Answers the session that was left, or undefined when this conversation had taken none over.
    const left = await conversations.leave(conversation)
    if (left === undefined) return told(t('im.control.notTakenOver'))
    return told(t('im.control.left', { title: await titleOf(left) }))
  }

  async function takeOver(conversation: Conversation, sessionId: string, card: string | null, payload: Payload) {
    // Looked up again, since the list may be old by the time of the choice. A session that is not
    // found changes nothing.
    const session = await offered.find(sessionId)
    if (!session) return told(t('im.control.gone'))
    const displaced = await conversations.takeOver(conversation, sessionId, card)
    // Told after the take-over has succeeded, so a failed one does not send the other chat away.
    if (displaced) tellDisplaced(displaced)
    const last = await readLastAnswer(sessionId)
    // The button names its thread itself. It also appears on the head, which stands outside the
    // thread, where a press would otherwise concern the main chat.
    const exit = {
      id: 'control:thread-exit',
      label: t('im.control.leave'),
      payload: { scopeKey: conversation.scopeKey },
    }
    const taken: InteractiveCard = { ...told(t('im.control.taken'), session.title), buttons: [exit] }
    // The head gets the short card; the last answer is added to the returned one alone.
    await rewriteAnchor(payload, taken)
    // Null or an empty answer yields no summary, and the filter below then leaves the body as it
    // was.
    const summary = last && `${t('im.control.lastAnswer')}\n\n${cut(last, MAX_SUMMARY_CHARS)}`
    return { ...taken, body: [taken.body, summary].filter(Boolean).join('\n\n') }
  }

  async function changeModel(sessionId: string, model: OfferedModel): Promise<InteractiveCard> {
    await choices.changeModel(sessionId, model)
    return told(t('commands.model.changed', { name: model.name }))
  }

  /** From here, full access begins only with a second word of the user, which says what it means. */
  async function changeMode(conversation: Conversation, sessionId: string, mode: string, isConfirmed: boolean) {
    // Nothing has changed at this point: the card asks, and its button or the word confirm leads
    // back here with isConfirmed set.
    if (mode === FULL_ACCESS && !isConfirmed) {
      return withPayload(pickers.fullAccess(await titleOf(sessionId)), { sessionId })
    }
    await choices.changeMode(sessionId, mode)
    // Noted after the mode was set, because a change of mode can end an earlier confirmation. If
    // the change fails, nothing is confirmed.
    if (mode === FULL_ACCESS) await conversations.confirmFullAccess(conversation, sessionId)
    return told(t('im.mode.changed', { name: pickers.nameOfMode(mode) }))
  }

  // What the buttons of the lists do

  async function press(conversation: Conversation, buttonId: string, payload: Payload, card: string | null) {
    // Missing values become empty strings, and an empty session id counts as none further down.
    const [workingDir, named] = [String(payload.workingDir ?? ''), String(payload.sessionId ?? '')]
    // Does not begin a session, so pressing an old button cannot create one.
    const current = async () => (await conversations.find(conversation))?.sessionId
    switch (buttonId) {
      case 'control:exit':
        // Closes the list, both its head and the pressed card. The conversation keeps its session.
        await rewriteAnchor(payload, told(t('im.control.closed')))
        return told(t('im.control.closed'))
      case 'control:back':
        return run.projects(conversation, '')
      case 'control:pick': {
        // Compared with the projects offered now, so a card from earlier cannot open one that has
        // since gone.
        const project = (await offered.projects()).find((known) => known.workingDir === workingDir)
        if (!project) return told(t('im.control.gone'))
        const sessions: readonly OfferedSession[] = await offered.of(workingDir)
        return pickers.projectSessions(workingDir, project.displayName, sessions, await current())
      }
      case 'control:session-pick':
        return takeOver(conversation, named, card, payload)
      case 'control:thread-exit':
        // The scope in the button wins over the place where it was pressed.
        return leave({ ...conversation, scopeKey: String(payload.scopeKey ?? conversation.scopeKey) })
      case 'project:pick': {
        const project = (await offered.projects()).find((known) => known.workingDir === workingDir)
        if (!project) return told(t('im.control.gone'))
        // The conversation lets go of its session first and then begins one in the project, so
        // that the next message goes there.
        await conversations.startAnew(conversation)
        await conversations.begin(conversation, { workingDir })
        return told(t('im.control.begunIn', { name: project.displayName }))
      }
    }
    // The others are about the session for which they were shown, and the chat may have left that since.
    const session = named && (await current()) === named ? await choices.read(named) : undefined
    // One answer for a button without a session, a session that is gone and a chat that has moved
    // on. A card shown for session a does nothing once the chat is in b, rather than changing b.
    if (!session) return told(t('im.question.expired'))
    switch (buttonId) {
      case 'agent:pick': {
        const agentKind = choices.listAgents().find((kind) => kind === payload.agentKind)
        // An agent that is not offered and one without a model end in the same answer, before
        // anything is changed.
        const model = agentKind && (await findModel(agentKind))
        if (!agentKind || !model) return told(t('im.agent.noModel'))
        await choices.changeRoute(named, { agentKind, ...model })
        return told(t('im.agent.changed', { name: choices.agentNames[agentKind] }))
      }
      case 'model:pick': {
        const { modelId, providerId } = payload
        // Both ids are compared, since two providers can offer a model under the same id.
        const model = session.models.find((known) => known.id === modelId && known.providerId === providerId)
        return model ? changeModel(named, model) : told(t('im.question.expired'))
      }
      case 'permmode:pick': {
        const mode = session.modes.find((known) => known === payload.mode)
        // Passed as unconfirmed, so full access picked from the list brings up its question first.
        return mode ? changeMode(conversation, named, mode, false) : told(t('im.question.expired'))
      }
      case 'permmode:confirm':
        return changeMode(conversation, named, FULL_ACCESS, true)
      default:
        return told(t('im.question.expired'))
    }
  }

  // How it gets into the chat

  /** Where sessions have threads of their own, the list stands in one, below a message that says what became of it. */
  async function rewriteAnchor({ anchorMessageId }: Payload, card: InteractiveCard): Promise<void> {
    // Without an anchor the card was not opened below a head, and without cards there is nothing
    // to rewrite.
    if (typeof anchorMessageId !== 'string' || output.kind !== 'rich-card') return
    // A failure is noted and swallowed, because it must not make a finished take-over look failed.
    await output
      .updateInteractiveCard(anchorMessageId, card)
      .catch((error) => log.info('the head of a thread stays as it was', { error: errorText(error) }))
  }

  async function show(conversation: Conversation, card: InteractiveCard, opensThread = false): Promise<void> {
    const { userId, scopeKey } = conversation
    const place = threadOf(conversation)
    if (output.kind === 'rich-card') {
      // A new thread is opened when the list asks for one, the chat is not in a thread yet and the
      // platform has them. Otherwise the card goes where the message came from.
      if (!opensThread || scopeKey || !connector.threadKeyForMessage) {
        await output.sendInteractiveCard(userId, card, place)
        return
      }
      // The head has to go first, because the thread's key is made from its message id. With head
      // m1, the list goes into the thread of m1 and each of its buttons carries m1 as
      // anchorMessageId.
      const head = await output.sendInteractiveCard(userId, told(t('im.control.inThread'), card.title))
      const threadTs = connector.threadKeyForMessage(head.messageId)
      await output.sendInteractiveCard(userId, withPayload(card, { anchorMessageId: head.messageId }), { threadTs })
      return
    }
    const { title, body, buttons } = card
    // Kept for the next message to this conversation. A card without buttons sets no list.
    if (buttons.length) lists.set(keyOf(conversation), buttons)
    // Counted from 1 for the user; run subtracts the 1 again.
    const numbered = buttons.map(({ label }, place) => `${place + 1}. ${label}`).join('\n')
    // Without buttons the numbers are an empty string, and the filter then drops the request for a
    // number as well.
    const text = [title, body, numbered, numbered && t('im.control.sendNumber')].filter(Boolean).join('\n\n')
    await output.sendText(userId, cut(text, output.maxTextChars), place)
  }

  /** Whoever orders something hears what became of it. */
  const answering = async (work: () => Promise<InteractiveCard>): Promise<InteractiveCard> => {
    try {
      // The await is needed: a promise returned as it is would reject outside this try, and the
      // user would get no answer.
      return await work()
    } catch (error) {
      log.warn('an order from a chat was not carried out', { error: errorText(error) })
      return told(failureText(t, { message: errorText(error) }))
    }
  }

  /** An order that was carried out stays so, also when nobody hears of it. */
  const tell = (...about: Parameters<typeof show>) =>
    show(...about).catch((error) => log.warn('a chat does not hear of its order', { error: errorText(error) }))

  return {
    /** Answers what of a message is for the agent: all of it, unless it is an order, which is noted before it is carried out. */
    async run(
      conversation: Conversation,
      message: ImInboundMessage,
      noteOrder: () => Promise<unknown>,
    ): Promise<ImInboundMessage | undefined> {
      // Read before it is deleted, as the number in this very message may refer to it.
      const list = lists.get(keyOf(conversation))
      // It counts for the message right after it.
      lists.delete(keyOf(conversation))
      // Somebody else has written it.
      if (message.isForwarded) return message
      // '2' takes the entry at index 1. For 0, or a number beyond the list, there is no entry, and
      // the message goes on as text.
      const chosen = /^\d{1,3}$/.test(message.text.trim()) ? list?.[Number(message.text) - 1] : undefined
      if (chosen) {
        const { id, payload = {} } = chosen
        await noteOrder()
        // No card id is passed, as a choice by number has no card that was pressed.
        await tell(conversation, await answering(() => press(conversation, id, payload, null)))
        return undefined
      }
      // A speaker means a group, where fewer orders count.
      const command = readCommand(message.text, message.speaker !== undefined)
      if (!command) return message
      const { name, words } = command
      // What follows are the first words of the new conversation.
      const goesOn = name === 'new' && (words || message.attachments.length)
      // With words or attachments behind /new, the message itself still goes to the agent, so it
      // is not noted as an order.
      if (!goesOn) await noteOrder()
      const card = await answering(() => run[name](conversation, words))
      // '/new Fix the door' goes on as 'Fix the door' in the new conversation, and the card is not
      // shown.
      if (goesOn) return { ...message, text: words }
      // These two lists may open a thread; other answers stay where the order was given.
      await tell(conversation, card, name === 'sessions' || name === 'projects')
      return undefined
    },
    /** Numbers mean something else now. */
    closeList: (conversation: Conversation): void => void lists.delete(keyOf(conversation)),
    /** False when the button belongs to something else. */
    async press(conversation: Conversation, { buttonId, payload, messageId }: ImCardAction): Promise<boolean> {
      // Without cards, choices come in as numbers through run instead.
      if (!BUTTONS.test(buttonId) || output.kind !== 'rich-card') return false
      // Outside a private conversation others could read the answer, so nothing is carried out and
      // the card expires.
      const card = isPrivate(connector, conversation)
        ? await answering(() => press(conversation, buttonId, payload, messageId))
        : told(t('im.question.expired'))
      const { anchorMessageId } = payload
      // The head's id is handed on to the next card, or a later step, such as picking a session
      // after a project, could not rewrite it.
      const next = anchorMessageId === undefined ? card : withPayload(card, { anchorMessageId })
      // The answer takes the place of the pressed card, so the old choice is no longer offered.
      await output.updateInteractiveCard(messageId, next)
      return true
    },
  }
}

export type Commands = ReturnType<typeof createCommands>
