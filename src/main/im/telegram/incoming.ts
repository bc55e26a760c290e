import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import type { Bot } from '../bot'
import { readCommand } from '../core/commands'
import { orDiscard } from '../files'
import { groupUserId } from '../groups'
import { type MessageParts, receiveParts } from '../messageParts'
import { createRecentIds } from '../recentIds'
import type { ImEvents, ImHost, ImInboundMessage, InteractiveCard } from '../types'
import type { TelegramMessage, TelegramUpdate } from './api'
import type { Buttons } from './buttons'
import { sentFilesOf } from './download'
import type { InboxItem } from './inbox'
import {
  answeredOf,
  type BotNames,
  displayNameOf,
  groupMessageOf,
  idOf,
  isGroupChat,
  placeOf,
  textForBot,
  threadOf,
  wordsOf,
} from './messages'
import type { Outgoing } from './outgoing'

interface IncomingDeps {
  readonly host: ImHost
  readonly events: Pick<ImEvents, 'onMessage' | 'onGroupMessage' | 'onCardAction'>
  readonly bot: Pick<Bot, 'owner' | 'admit'>
  readonly names: () => BotNames
  readonly buttons: Buttons
  readonly outgoing: Outgoing
  readonly onNewOwner: () => void
}

/** What people write to the bot, and around it. */
export function createIncoming({ host, events, bot, names, buttons, outgoing, onNewOwner }: IncomingDeps) {
  const { t, log } = host
  const { call, connection, output } = outgoing
  const inOrder = createKeyedQueue()
  const inFileOrder = createKeyedQueue()
  /** How many messages of a chat wait for files, their own or those of earlier ones. */
  const fetching = new Map<string, number>()
  /** Groups into which somebody has sent files since the bot was called there. */
  const withNewFiles = createRecentIds()
  /** What the owner has said in a group where he need not call the bot. */
  const uncalled = createRecentIds()
  const filesOf = (message: TelegramMessage) => sentFilesOf({ ...host, ...outgoing }, message)

  async function handle(item: InboxItem): Promise<void> {
    const parts = item.flatMap(({ message }) => message ?? [])
    const [first] = parts
    if (first) await handleMessage(first, parts)
    for (const { callback_query } of item) if (callback_query) await handlePress(callback_query)
  }

  /** All of a chat in its order. What comes behind a file waits for that, but for orders. */
  async function handleMessage(first: TelegramMessage, parts: readonly TelegramMessage[]): Promise<void> {
    const chat = String(first.chat.id)
    const { taken } = await inOrder(chat, async () => {
      const message = await readMessage(first, parts)
      if (!message) return {}
      const isGroup = message.speaker !== undefined
      const files = parts.flatMap(filesOf)
      const answered = readAnswered(first)
      if (!files.length && readCommand(message.text, isGroup) !== undefined) {
        await pass(message, { files, answered: answered && { ...answered, files: [] }, isGroup })
        return {}
      }
      const hasFiles = files.length > 0 || Boolean(answered?.files.length) || withNewFiles.has(chat)
      withNewFiles.forget(chat)
      const sent = { files, answered, isGroup }
      if (hasFiles || fetching.has(chat)) return { taken: behindFiles(chat, message, sent) }
      await pass(message, sent)
      return {}
    })
    await taken
  }

  function readAnswered(message: TelegramMessage) {
    const { reply_to_message: reply } = message
    const answered = answeredOf(message)
    if (!reply || !answered) return undefined
    const authorId = String(reply.from?.id)
    return { ...answered, files: filesOf(reply), isOwn: authorId === names().botId || bot.owner.isOwner(authorId) }
  }

  async function behindFiles(chat: string, message: ImInboundMessage, sent: MessageParts): Promise<void> {
    fetching.set(chat, (fetching.get(chat) ?? 0) + 1)
    try {
      await inFileOrder(chat, () => pass(message, sent))
    } finally {
      const left = (fetching.get(chat) ?? 1) - 1
      if (left) fetching.set(chat, left)
      else fetching.delete(chat)
    }
  }

  async function pass(message: ImInboundMessage, sent: MessageParts): Promise<void> {
    const { signal } = connection()
    const received = await receiveParts(sent)
    await orDiscard(received.attachments, async () => {
      signal.throwIfAborted()
      await events.onMessage({ ...message, ...received })
    })
    outgoing.showTyping(message.userId)
  }

  /** A message of the owner for the bot, without its files. */
  async function readMessage(
    message: TelegramMessage,
    parts: readonly TelegramMessage[],
  ): Promise<ImInboundMessage | undefined> {
    const { chat, from } = message
    if (!from || (from.is_bot && chat.type === 'private')) return undefined
    const isGroup = isGroupChat(message)
    if (!isGroup && chat.type !== 'private') return undefined
    const senderId = String(from.id)
    const said = wordsOf(parts)
    // Somebody has pinned something, or the chat has another name.
    if (!said && !parts.some((part) => filesOf(part).length)) return undefined
    const text = isGroup ? textInGroup(parts) : said
    // In a group nobody but the owner gets an answer: others would only make the bot talk.
    const isMeant = text !== undefined && (!isGroup || bot.owner.isOwner(senderId))
    if (isGroup) await hearGroup(parts, isMeant)
    if (!isMeant) return undefined
    if (!isGroup && !(await bot.admit(senderId, said, displayNameOf(from)))) {
      if (bot.owner.isOwner(senderId)) onNewOwner()
      return undefined
    }
    const scopeKey = threadOf(message)
    return {
      ...{ messageId: idOf(message), chatId: String(chat.id), text, attachments: [] },
      ...{ userId: isGroup ? groupUserId(String(chat.id)) : senderId, cameAt: Date.now() },
      ...(message.has_protected_content && { protectedContent: true }),
      ...(message.forward_origin && { isForwarded: true }),
      ...(scopeKey && { scopeKey }),
      ...(isGroup && { speaker: { id: senderId, name: displayNameOf(from) } }),
      interactionSource: { senderName: displayNameOf(from), ...(chat.title && { chatName: chat.title }) },
    }
  }

  /** Undefined where the bot isn't meant. What the owner answers to others is for them. */
  function textInGroup(parts: readonly TelegramMessage[]): string | undefined {
    const called = textForBot(parts, names())
    const [first] = parts
    if (called !== undefined || !first || !host.behavior().groupActivation.includes(String(first.chat.id)))
      return called
    if (first.reply_to_message || !bot.owner.isOwner(String(first.from?.id))) return undefined
    uncalled.add(idOf(first))
    return wordsOf(parts)
  }

  /** Whoever has said it. What is meant for the bot brings its files along by itself. */
  async function hearGroup(parts: readonly TelegramMessage[], isMeant: boolean): Promise<void> {
    const mayKeep = parts.filter((part) => !part.has_protected_content)
    await Promise.all(
      mayKeep.map((part) => {
        const files = isMeant ? [] : filesOf(part)
        if (files.length) withNewFiles.add(String(part.chat.id))
        return events.onGroupMessage({ ...groupMessageOf(part), files })
      }),
    )
  }

  async function handlePress(query: NonNullable<TelegramUpdate['callback_query']>): Promise<void> {
    const { id, from, data, message } = query
    const isOwners = bot.owner.isOwner(String(from.id))
    const pressed = buttons.decode(data)
    const isOld = isOwners && (!pressed || !message)
    await call('answerCallbackQuery', {
      callback_query_id: id,
      ...(isOld && { text: t('im.question.expired'), show_alert: true }),
    }).catch(() => {}) // it may be too late for that
    if (isOld && message) {
      const place = placeOf(idOf(message))
      await call('editMessageReplyMarkup', { ...place, reply_markup: { inline_keyboard: [] } }).catch(() => {}) // as above
    }
    if (!isOwners || !pressed || !message) return
    connection().signal.throwIfAborted()
    const { turns, ...meant } = pressed
    if (turns) return turnPage(idOf(message), turns, Number(pressed.payload.page))
    const scopeKey = threadOf(message)
    await events.onCardAction({
      ...{ channelName: 'telegram', chatId: String(message.chat.id) },
      senderId: message.chat.type === 'private' ? String(from.id) : groupUserId(String(message.chat.id)),
      ...(scopeKey && { scopeKey }),
      ...{ messageId: idOf(message), pressId: id, ...meant },
    })
  }

  /** At the first and the last page nothing changes, which Telegram refuses. */
  async function turnPage(messageId: string, card: InteractiveCard, page: number): Promise<void> {
    const keyboard = buttons.keyboardAt(messageId, card, page)
    await call('editMessageReplyMarkup', { ...placeOf(messageId), reply_markup: keyboard }).catch((error) =>
      log.debug('a card stays at its page', { error: errorText(error) }),
    )
  }

  return {
    handle,
    /** Nothing marks it: it may not be for the bot. */
    isUncalled: uncalled.has,
    /** Its writer hears that it was lost. */
    giveUp(item: InboxItem): void {
      const parts = item.flatMap(({ message }) => message ?? [])
      const [first] = parts
      if (!first || !bot.owner.isOwner(String(first.from?.id))) return
      if (isGroupChat(first) && textInGroup(parts) === undefined) return
      const place = { threadTs: threadOf(first), replyTo: idOf(first) }
      output
        .sendText(String(first.chat.id), t('im.turn.notTaken'), place)
        .catch((error) => log.warn('a chat does not hear of a message that was lost', { error: errorText(error) }))
    },
  }
}
