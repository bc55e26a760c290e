import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { type Credentials, createBot, type Link } from '../bot'
import { chatCommands, readCommand } from '../core/commands'
import { readOutgoing } from '../files'
import { groupOf, groupUserId } from '../groups'
import { pictureTypeOf } from '../pictureType'
import { growingMessage } from '../streaming'
import type {
  FileSendResult,
  ImConnector,
  ImEvents,
  ImHost,
  ImInboundMessage,
  RichOutput,
  SendPlace,
  StreamingTextHandle,
} from '../types'
import {
  createTelegramApiClient,
  filesOf,
  type NamedFile,
  type TelegramApi,
  TelegramApiError,
  type TelegramMessage,
  type TelegramUpdate,
  type TelegramUser,
} from './api'
import { createButtons } from './buttons'
import { download } from './download'
import { displayNameOf, groupMessageOf, textForBot } from './groupMessages'
import { type InboxItem, openInbox } from './inbox'
import { escapeHtml, markdownToTelegramHtml } from './markdownHtml'
import { pollUpdates } from './polling'

const MAX_TEXT_CHARS = 3500
const MAX_OUTBOUND_BYTES = 50 * 1024 * 1024
const MAX_PHOTO_BYTES = 10 * 1024 * 1024
const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const SEND_MS = 60_000
const TYPING_MS = 4500
const MAX_RETRY_AFTER_S = 60

/** The user's own Telegram bot. */
export function createTelegramConnector(host: ImHost, events: ImEvents): ImConnector {
  const { network, notes, t, log } = host
  const buttons = createButtons()
  const inOrder = createKeyedQueue()
  const inFileOrder = createKeyedQueue()
  /** How many messages of a chat wait for files, their own or those of earlier ones. */
  const fetching = new Map<string, number>()
  let api: TelegramApi | undefined
  let lifetime = AbortSignal.abort()
  let username: string | undefined
  let firstName = ''
  let canFollowGroups = true
  let isUsedElsewhere = false
  const tokenOf = ({ token = '' }: Credentials) => token
  const bot = createBot(host, events, {
    parse({ token = '' }) {
      if (!/^\d{5,20}:[\w-]{20,100}$/.test(token)) throwIpcError('INVALID_PARAMS', t('im.failure.tokenForm'))
      return { token }
    },
    botIdOf: (credentials) => tokenOf(credentials).split(':')[0] ?? '',
    async verify(credentials) {
      const client = createTelegramApiClient(tokenOf(credentials), network.fetch)
      try {
        await client.call('getMe', {}, AbortSignal.timeout(20_000))
      } catch (error) {
        const isRefused = error instanceof TelegramApiError
        throwIpcError('INVALID_PARAMS', t(isRefused ? 'im.failure.token' : 'im.failure.unreachable'))
      }
    },
    run,
    tell: (userId, text) => call('sendMessage', { chat_id: userId, text }),
  })

  async function run(credentials: Credentials, link: Link): Promise<void> {
    const { signal } = link
    const client = createTelegramApiClient(tokenOf(credentials), network.fetch)
    api = client
    lifetime = signal
    // A bot with a webhook answers no questions.
    await client.call('deleteWebhook', {}, signal).catch(() => {}) // the first poll tells what is wrong
    const me = await client.call<TelegramUser>('getMe', {}, signal).catch(() => undefined) // as above
    username = me?.username ?? username
    firstName = me?.first_name ?? firstName
    canFollowGroups = me?.can_read_all_group_messages ?? true
    void showCommands()
    const botId = bot.common.botContextId
    const inbox = openInbox({ notes, log, botId, signal, handle: handleItem, onGivenUp: tellGivenUp })
    await pollUpdates({
      ...{ api: client, signal, offset: inbox.offset, onWake: host.onWake, keep: inbox.add },
      onState(state) {
        isUsedElsewhere = state === 'used-elsewhere'
        if (state === 'polling') link.connected()
        else if (state === 'token') link.failed(t('im.failure.token'))
        else if (state === 'used-elsewhere') link.failed(t('im.failure.usedElsewhere'))
        else link.connecting()
      },
    })
    await inbox.close()
  }

  /** Beside the text, in the owner's chat alone. */
  async function showCommands(): Promise<void> {
    const ownerId = bot.owner.id()
    if (!api || !ownerId) return
    const commands = chatCommands(t).map(({ name: command, description }) => ({ command, description }))
    const scope = { type: 'chat', chat_id: Number(ownerId) }
    await api.call('setMyCommands', { commands, scope }, lifetime).catch((error) => {
      log.info('the chat has no menu of commands', { error: errorText(error) })
    })
  }

  // What comes in

  async function handleItem(item: InboxItem): Promise<void> {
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
      const files = parts.flatMap(filesOf)
      const isOrder = !files.length && readCommand(message.text, message.speaker !== undefined) !== undefined
      if (files.length || (fetching.has(chat) && !isOrder)) return { taken: behindFiles(chat, message, files) }
      await pass(message)
      return {}
    })
    await taken
  }

  async function behindFiles(chat: string, message: ImInboundMessage, files: readonly NamedFile[]): Promise<void> {
    fetching.set(chat, (fetching.get(chat) ?? 0) + 1)
    try {
      await inFileOrder(chat, async () => {
        const { attachments, missing } = await download(
          { call, files: host.files, fetch: requireApi().file, signal: lifetime, log },
          files,
        )
        try {
          await pass({ ...message, attachments, ...(missing.length && { unavailable: missing }) })
        } catch (error) {
          await Promise.all(attachments.map((file) => file.discard()))
          throw error
        }
      })
    } finally {
      const left = (fetching.get(chat) ?? 1) - 1
      if (left) fetching.set(chat, left)
      else fetching.delete(chat)
    }
  }

  async function pass(message: ImInboundMessage): Promise<void> {
    lifetime.throwIfAborted()
    await events.onMessage(message)
    void call('sendChatAction', { chat_id: message.chatId, action: 'typing' }).catch(() => {}) // it only comforts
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
    const said = wordsOf(parts)
    // Somebody has pinned something, or the chat has another name.
    if (!said && !parts.some((part) => filesOf(part).length)) return undefined
    const threadId = message.is_topic_message ? String(message.message_thread_id ?? '') : ''
    if (isGroup) {
      const mayKeep = parts.filter((part) => !part.has_protected_content)
      await Promise.all(mayKeep.map((part) => events.onGroupMessage(groupMessageOf(part, threadId))))
    }
    const text = isGroup ? textForBot(message, said, namesOfBot()) : said
    if (text === undefined) return undefined
    // In a group nobody but the owner gets an answer: others would only make the bot talk.
    if (isGroup && !bot.owner.isOwner(String(from.id))) return undefined
    if (!isGroup && !(await bot.admit(String(from.id), said))) {
      if (bot.owner.isOwner(String(from.id))) void showCommands()
      return undefined
    }
    const userId = isGroup ? groupUserId(String(chat.id)) : String(from.id)
    const reply = message.reply_to_message
    return {
      ...{ messageId: idOf(message), chatId: String(chat.id), userId, text, attachments: [] },
      cameAt: Date.now(),
      ...(message.has_protected_content && { protectedContent: true }),
      ...(message.forward_origin && { isForwarded: true }),
      ...(reply && {
        replyTo: {
          author: reply.from?.first_name ?? reply.chat.title ?? '',
          isBot: reply.from?.is_bot ?? false,
          text: reply.text ?? reply.caption ?? '',
          attachmentCount: 0,
        },
      }),
      ...(threadId && { scopeKey: threadId }),
      ...(isGroup && { speaker: { id: String(from.id), name: displayNameOf(from) } }),
      interactionSource: { senderName: displayNameOf(from), ...(chat.title && { chatName: chat.title }) },
    }
  }

  const namesOfBot = () => ({ username, firstName, botId: bot.common.botContextId })

  function tellGivenUp(item: InboxItem): void {
    const parts = item.flatMap(({ message }) => message ?? [])
    const [first] = parts
    if (!first || !bot.owner.isOwner(String(first.from?.id))) return
    if (isGroupChat(first) && textForBot(first, wordsOf(parts), namesOfBot()) === undefined) return
    const threadTs = first.is_topic_message ? String(first.message_thread_id) : undefined
    const place = { threadTs, replyTo: idOf(first) }
    call('sendMessage', { ...targetOf(String(first.chat.id), place), text: t('im.turn.notTaken') }).catch((error) =>
      log.warn('a chat does not hear of a message that was lost', { error: errorText(error) }),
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
      const place = { chat_id: message.chat.id, message_id: message.message_id }
      await call('editMessageReplyMarkup', { ...place, reply_markup: { inline_keyboard: [] } }).catch(() => {}) // as above
    }
    if (!isOwners || !pressed || !message) return
    lifetime.throwIfAborted()
    await events.onCardAction({
      ...{ channelName: 'telegram', chatId: String(message.chat.id) },
      senderId: message.chat.type === 'private' ? String(from.id) : groupUserId(String(message.chat.id)),
      ...(message.is_topic_message && { scopeKey: String(message.message_thread_id) }),
      ...{ messageId: idOf(message), pressId: id, ...pressed },
    })
  }

  // What goes out

  function requireApi(): TelegramApi {
    if (!api) throw new Error('the bot is not connected')
    return api
  }

  /** Waits as long as Telegram asks for, while the connection is the same. */
  async function send<T>(request: (client: TelegramApi, signal: AbortSignal) => Promise<T>): Promise<T> {
    const client = requireApi()
    const connection = lifetime
    for (let attempt = 1; ; attempt++) {
      try {
        return await request(client, AbortSignal.any([connection, AbortSignal.timeout(SEND_MS)]))
      } catch (error) {
        const pause = error instanceof TelegramApiError && error.errorCode === 429 ? (error.retryAfter ?? 1) : 0
        if (!pause || pause > MAX_RETRY_AFTER_S || attempt === 5) throw error
        await wait(pause * 1000 + 200, undefined, { signal: connection })
      }
    }
  }

  const call = <T>(method: string, params: object) => send((client, signal) => client.call<T>(method, params, signal))

  const targetOf = (userId: string, { threadTs, replyTo }: SendPlace = {}) => ({
    chat_id: groupOf(userId) ?? userId,
    ...(threadTs && { message_thread_id: Number(threadTs) }),
    ...(replyTo && {
      reply_parameters: { message_id: Number(replyTo.split(':')[1]), allow_sending_without_reply: true },
    }),
  })

  /** Telegram refuses a message whole for one mark that it doesn't like. */
  async function sendHtml(method: string, params: object, html: string, plain: string): Promise<TelegramMessage> {
    const preview = { link_preview_options: { is_disabled: true } }
    try {
      return await call(method, { ...params, ...preview, text: html, parse_mode: 'HTML' })
    } catch (error) {
      if (!(error instanceof TelegramApiError) || error.errorCode !== 400) throw error
      if (/not modified/i.test(error.message)) return {} as TelegramMessage
      log.info('a message goes without its marks', { error: error.message })
      return call(method, { ...params, ...preview, text: plain.slice(0, 4096) })
    }
  }

  const sendMarkdown = async (userId: string, markdown: string, place?: SendPlace) => ({
    messageId: idOf(await sendHtml('sendMessage', targetOf(userId, place), markdownToTelegramHtml(markdown), markdown)),
  })
  const edit = (messageId: string, markdown: string, more: object = {}) =>
    sendHtml('editMessageText', { ...placeOf(messageId), ...more }, markdownToTelegramHtml(markdown), markdown)

  async function startStreamingText(userId: string, text: string, place?: SendPlace): Promise<StreamingTextHandle> {
    const { messageId } = await sendMarkdown(userId, text, place)
    const typing = setInterval(() => {
      void call('sendChatAction', { chat_id: groupOf(userId) ?? userId, action: 'typing' }).catch(() => {}) // it only comforts
    }, TYPING_MS).unref()
    return growingMessage({
      ...{ messageId, text, log, onEnd: () => clearInterval(typing) },
      edit: (next) => edit(messageId, next),
    })
  }

  async function sendFile(
    userId: string,
    absPath: string,
    { name: fileName = path.basename(absPath), ...place }: SendPlace & { readonly name?: string } = {},
  ): Promise<FileSendResult> {
    const file = await readOutgoing(absPath, MAX_OUTBOUND_BYTES)
    if (!file.ok) return file
    if (!api) return { ok: false, reason: 'SEND_FAIL' }
    const isPhoto = PHOTO_TYPES.includes(pictureTypeOf(file.bytes) ?? '') && file.bytes.length <= MAX_PHOTO_BYTES
    const bytes = new Blob([file.bytes])
    const upload = (kind: 'photo' | 'document') => {
      const form = new FormData()
      for (const [key, value] of Object.entries(targetOf(userId, place))) {
        form.set(key, typeof value === 'object' ? JSON.stringify(value) : String(value))
      }
      form.set(kind, bytes, fileName)
      const method = kind === 'photo' ? 'sendPhoto' : 'sendDocument'
      return send((client, signal) => client.callForm<TelegramMessage>(method, form, signal))
    }
    try {
      // Very wide or tall pictures are taken as files alone.
      const refused = (error: unknown) => {
        if (error instanceof TelegramApiError && error.errorCode === 400) return upload('document')
        throw error
      }
      const sent = isPhoto ? await upload('photo').catch(refused) : await upload('document')
      return { ok: true, messageId: idOf(sent) }
    } catch (error) {
      log.warn('a file was not sent', { error: errorText(error) })
      const isTooLarge = error instanceof TelegramApiError && error.errorCode === 413
      return { ok: false, reason: isTooLarge ? 'TOO_LARGE' : 'UPLOAD_FAIL' }
    }
  }

  const output: RichOutput = {
    kind: 'rich-card',
    maxTextChars: MAX_TEXT_CHARS,
    sendText: async (userId, text, place) => ({
      messageId: idOf(await call('sendMessage', { ...targetOf(userId, place), text: text.slice(0, 4096) })),
    }),
    sendMarkdownText: sendMarkdown,
    startStreamingText,
    sendFile,
    async sendInteractiveCard(userId, card, place) {
      const params = { ...targetOf(userId, place), reply_markup: buttons.keyboard(card) }
      const html = [card.title && `<b>${escapeHtml(card.title)}</b>`, markdownToTelegramHtml(card.body ?? '')]
      const plain = [card.title, card.body].filter(Boolean).join('\n\n')
      return { messageId: idOf(await sendHtml('sendMessage', params, html.filter(Boolean).join('\n\n'), plain)) }
    },
    async updateInteractiveCard(messageId, card) {
      const title = card.title ? `**${card.title}**\n\n` : ''
      await edit(messageId, title + (card.body ?? ''), { reply_markup: buttons.keyboard(card) })
    },
    patchMarkdownCard: async (messageId, markdown) => void (await edit(messageId, markdown)),
  }

  return {
    ...bot.common,
    // Spreading would freeze what it was at first.
    get botContextId() {
      return bot.common.botContextId
    },
    channel: 'telegram',
    output,
    describe: () => ({
      ...(username && { name: `@${username}` }),
      ...bot.describeOwner(),
      ...(!canFollowGroups && { hint: 'group-privacy' as const }),
      ...(isUsedElsewhere && { hint: 'used-elsewhere' as const }),
    }),
    async reactToMessage(messageId, emoji) {
      await call('setMessageReaction', { ...placeOf(messageId), reaction: [{ type: 'emoji', emoji }] })
      return emoji
    },
    // The next one takes its place.
    removeMessageReaction: async () => {},
  }
}

const isGroupChat = ({ chat }: TelegramMessage) => chat.type === 'group' || chat.type === 'supergroup'
const wordsOf = (parts: readonly TelegramMessage[]) =>
  parts
    .map((part) => part.text ?? part.caption ?? '')
    .filter(Boolean)
    .join('\n')
const idOf = ({ chat, message_id }: Pick<TelegramMessage, 'chat' | 'message_id'>) => `${chat.id}:${message_id}`
const placeOf = (messageId: string) => {
  const [chat_id, id] = messageId.split(':')
  return { chat_id, message_id: Number(id) }
}
