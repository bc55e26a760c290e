import { createAppInput } from '@marnu/maker-shared/appInput'
import { authorityOf, chatAuthority } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { InputRecords } from '../../engine'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { clientIdOf } from '../clientId'
import { discardFiles, inputFilesOf, orDiscard } from '../files'
import { type GroupWindow, laneOf, providerOf, withRecentFiles } from '../groups'
import type { GroupMessage, ImCardAction, ImInboundMessage } from '../types'
import { agentTextOf, contextSnapshotOf } from './agentNotes'
import { type CommandsDeps, createCommands } from './commands'
import { type Conversation, type Conversations, threadOf } from './conversations'
import { wasCutOff } from './cutOff'
import { createOpenReplies, type OpenReply } from './openReplies'
import { createQuestions, type QuestionsDeps } from './questions'
import { createReplies, ownClientIds, type RepliesDeps } from './replies'

export interface OrchestratorDeps
  extends Omit<RepliesDeps, 'openReplies' | 'records' | 'conversations'>,
    Pick<CommandsDeps, 'choices' | 'findModel' | 'readLastAnswer' | 'tellDisplaced'> {
  readonly conversations: Conversations
  readonly captureOwner: CaptureOwner
  readonly records: RepliesDeps['records'] & QuestionsDeps['records']
  readonly groups: Pick<GroupWindow, 'record' | 'since' | 'forget'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions' | 'readInputEnd'>
  readonly workingDirOf: QuestionsDeps['workingDirOf']
}

/** Leads the messages of one bot into sessions, and what becomes of them back into its chats. */
export function createOrchestrator(deps: OrchestratorDeps) {
  const { connector, conversations, groups, captureOwner, coordinator, inputRecords, t, log } = deps
  const { channel, output } = connector
  const openReplies = createOpenReplies(captureOwner)
  const replies = createReplies({ ...deps, openReplies })
  const commands = createCommands(deps)
  const questions = createQuestions({
    ...deps,
    conversations: { of: replies.findAsked },
    async onShown({ sessionId, conversation }, waitsFor) {
      replies.setWaitsFor(sessionId, waitsFor)
      if (!waitsFor) return
      commands.closeList(conversationOf(conversation.userId, conversation.scopeKey))
      await replies.cut(sessionId)
    },
  })
  const beingTaken = new Map<string, Promise<void>>()
  const stopListening = conversations.onChanged((sessionId) => questions.follow(sessionId))

  const conversationOf = (userId: string, scopeKey = ''): Conversation => ({
    ...{ channel, botContextId: connector.botContextId(), userId, scopeKey },
  })

  let served = { botContextId: connector.botContextId(), ownerId: connector.describe().ownerId }

  /** Of the owner, or of a group in which he speaks. */
  const isServed = (conversation: Conversation) =>
    laneOf(conversation) !== undefined || conversation.userId === served.ownerId

  /** Nobody there hears of it any more, and what still waits is not done. */
  async function forget(reply: OpenReply): Promise<void> {
    const { sessionId, clientId } = reply
    await openReplies.end(reply)
    if (!clientId.startsWith(ownClientIds(channel))) return
    await coordinator.ensureQueueRestored(sessionId)
    coordinator.drop(sessionId, clientId)
  }

  async function leaveOwner(botContextId: string): Promise<void> {
    replies.leaveAll()
    questions.forget()
    for (const reply of await openReplies.list()) {
      if (reply.channel === channel && reply.botContextId === botContextId) await forget(reply)
    }
    await conversations.releaseAll({ channel, botContextId })
  }

  /** One that comes again while it is being taken waits for the same. */
  function take(given: ImInboundMessage): Promise<void> {
    const conversation = conversationOf(given.userId, given.scopeKey)
    const asked = questions.lastIn(conversation, given.cameAt ?? Date.now())
    const clientId = clientIdOf(conversation, given.messageId)
    const known = beingTaken.get(clientId)
    if (known) return known
    const work = lead(given, conversation, clientId, asked).finally(() => beingTaken.delete(clientId))
    beingTaken.set(clientId, work)
    return work
  }

  async function lead(
    given: ImInboundMessage,
    conversation: Conversation,
    clientId: string,
    asked: number | undefined,
  ): Promise<void> {
    if (await openReplies.find(clientId)) return
    const noteHandled = () => openReplies.noteHandled(clientId, conversation)
    // An order is one also while something is asked.
    const heard = await commands.run(conversation, given, noteHandled)
    if (!heard) return
    const found = await conversations.find(conversation)
    // What stands behind an order is none, either.
    const mayAnswer = heard === given && !heard.isForwarded && !heard.attachments.length && !heard.unavailable?.length
    if (mayAnswer && (await questions.answerInWords(asked, heard.text, found?.sessionId))) {
      return void (await noteHandled())
    }
    const { sessionId } = found ?? (await conversations.begin(conversation, { isGroup: heard.speaker !== undefined }))
    if (found && !found.isTakenOver) await conversations.followDefaults(conversation, sessionId)
    const lane = heard.groupContext ? undefined : laneOf(conversation)
    const said = lane && (await groups.since(lane, heard.messageId, connector.groupArchive))
    const { message, fetched } = await withRecentFiles(heard, said)
    const createOpts = await inputRecords.readCreateOptions(sessionId)
    if (!createOpts?.model) {
      await discardFiles(fetched)
      await output.sendText(message.userId, t('im.noModel'), { threadTs: message.scopeKey })
      return
    }
    await coordinator.ensureQueueRestored(sessionId)
    const waits = coordinator.shouldQueueNewTurn(sessionId)
    const authority = message.speaker
      ? authorityOf('group')
      : chatAuthority(await conversations.isFullAccessConfirmed(conversation, sessionId))
    await orDiscard(fetched, async () => {
      // The user has switched the bot off meanwhile.
      if (['offline', 'idle'].includes(connector.getStatus().kind)) throw new Error('the bot is switched off')
      coordinator.enqueue(sessionId, toInput({ message, clientId, createOpts, authority }))
      await coordinator.whenStored(sessionId)
    })
    const about = { clientId, sessionId, userMessageId: message.messageId, liveMessageId: null, sentChars: 0 }
    const reply: OpenReply = { ...conversation, ...about }
    // From here on the message survives a crash, and one that comes again is known.
    if (!(await openReplies.add(reply))) return
    if (!isServed(reply)) return forget(reply)
    await said?.heard()
    connector.expectAnswer?.(message.messageId)
    replies.follow(reply)
    // The agent may have asked already.
    questions.follow(sessionId)
    if (waits) replies.noteWaiting(clientId)
    if (message.unavailable?.length) tellMissing(message, message.unavailable)
  }

  function tellMissing({ userId, scopeKey }: ImInboundMessage, files: readonly { readonly name: string }[]): void {
    const names = files.map(({ name }) => name).join(', ')
    output
      .sendText(userId, t('im.turn.fileNotReceived', { names }), { threadTs: scopeKey })
      .catch((error) => log.info('a chat was not told of a missing file', { error: errorText(error) }))
  }

  /** What it brings about counts, also when the card can't show it. */
  async function press(action: ImCardAction): Promise<void> {
    const conversation = conversationOf(action.senderId, action.scopeKey)
    const { pressId } = action
    const clientId = pressId === undefined ? undefined : clientIdOf(conversation, `press ${pressId}`)
    if (clientId !== undefined && !(await openReplies.noteHandled(clientId, conversation))) return
    try {
      if (!(await questions.press(action))) await commands.press(conversation, action)
    } catch (error) {
      log.warn('a card does not show what became of a press', { error: errorText(error) })
    }
  }

  interface Taken extends Pick<QueuedAgentInput, 'authority' | 'clientId' | 'createOpts'> {
    readonly message: ImInboundMessage
  }

  function toInput({ message, clientId, createOpts, authority }: Taken): QueuedAgentInput {
    const { attachments, isForwarded, protectedContent } = message
    const snapshot = protectedContent ? undefined : contextSnapshotOf(message)
    return createAppInput({
      authority,
      clientId,
      text: agentTextOf(channel, message),
      // The platform forbids to keep it: only the agent reads it.
      kept: protectedContent ? t('im.protected') : message.text,
      createOpts,
      origin: { kind: 'im', channel },
      imSource: {
        ...{ channel, contentFormat: 'user-text' },
        ...(isForwarded && { isForwarded }),
        ...(snapshot && { contextSnapshot: snapshot }),
      },
      ...inputFilesOf(attachments),
    })
  }

  /** What the last run of the app has left: an answer that was not sent, a turn that was cut off, a message that waits. */
  async function goOn(reply: OpenReply): Promise<void> {
    const { sessionId, clientId } = reply
    if (replies.isFollowing(clientId)) return
    if (!isServed(reply)) return forget(reply)
    if (await wasCutOff(coordinator, inputRecords, sessionId, clientId)) void replies.tellInterrupted(reply)
    else replies.follow(reply)
  }

  return {
    connector,
    replies,
    onMessage: take,
    async onGroupMessage(message: GroupMessage): Promise<void> {
      const { chatId, threadId } = message
      await groups.record({ provider: providerOf(conversationOf('')), chatId, threadId }, message)
    },
    /** The bot is gone: nobody needs any more what others have said to it. */
    forgetGroups: (botContextId: string) => groups.forget(providerOf({ channel, botContextId })),
    onCardAction: press,
    /** This chat has lost its session: the user has taken it back at the desk, or goes on with it in another chat. */
    async tellReleased(conversation: Conversation, isElsewhere = false): Promise<void> {
      const text = t(isElsewhere ? 'im.control.takenElsewhere' : 'im.control.released')
      await output.sendText(conversation.userId, text, threadOf(conversation))
    },
    /** The bot may have another owner. For the former one nothing goes on. */
    async noteOwner(): Promise<void> {
      const { ownerId, ownerCode } = connector.describe()
      const botContextId = connector.botContextId()
      const before = served
      // Without a code to become the owner, he is only out of sight: his name can't be read.
      const isKnown = ownerId !== undefined || ownerCode !== undefined || !botContextId
      served = isKnown ? { botContextId, ownerId } : before
      if (served.ownerId === before.ownerId || before.ownerId === undefined) return
      await leaveOwner(before.botContextId).catch((error) =>
        log.error('a former owner still has sessions in his chat', { error: errorText(error) }),
      )
    },
    /** The bot is connected, for the first time or again. */
    async resume(): Promise<void> {
      questions.resume()
      replies.hurry()
      for (const reply of await openReplies.list()) {
        if (reply.channel !== channel || reply.botContextId !== connector.botContextId()) continue
        await goOn(reply).catch((error) => log.warn('a chat does not hear of its message', { error: errorText(error) }))
      }
    },
    dispose(): void {
      stopListening()
      questions.dispose()
      replies.dispose()
    },
  }
}

export type Orchestrator = ReturnType<typeof createOrchestrator>
