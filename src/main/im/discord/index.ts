import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { type Credentials, createBot, type Link } from '../bot'
import { fetchSentFile, readOutgoing, stageFiles } from '../files'
import { keepUp } from '../socket'
import { growingMessage } from '../streaming'
import type { ImConnector, ImEvents, ImHost, RichOutput, SendPlace } from '../types'
import { createCards, MAX_DESCRIPTION_CHARS } from './cards'
import { createGateway } from './gateway'
import { createDiscordRest, DiscordError, type DiscordRest } from './rest'

const MAX_TEXT_CHARS = 1900
const MAX_INBOUND_BYTES = 50 * 1024 * 1024
const MAX_OUTBOUND_BYTES = 10 * 1024 * 1024
const MAX_DOUBTFUL = 100
/** Later the same words are another message. */
const SAME_MESSAGE_MS = 60_000

interface DiscordMessage {
  readonly id: string
  readonly channel_id: string
  readonly guild_id?: string
  readonly content: string
  readonly author: { readonly id: string; readonly username: string; readonly bot?: boolean }
  readonly attachments?: readonly {
    readonly url: string
    readonly filename: string
    readonly size: number
    readonly content_type?: string
  }[]
  readonly referenced_message?: DiscordMessage | null
  readonly message_snapshots?: readonly { readonly message?: Partial<DiscordMessage> }[]
}

interface Interaction {
  readonly id: string
  readonly token: string
  readonly type: number
  readonly guild_id?: string
  readonly user?: { readonly id: string }
  readonly member?: { readonly user?: { readonly id: string } }
  readonly message?: DiscordMessage
  readonly data?: { readonly custom_id?: string }
}

/** The user's own Discord bot, reached in direct messages. */
export function createDiscordConnector(host: ImHost, events: ImEvents): ImConnector {
  const { t, log } = host
  const cards = createCards()
  const inOrder = createKeyedQueue()
  /** Of each person the channel of the private chat. */
  const channels = new Map<string, string>()
  /** Messages that may have arrived though sending them has failed. */
  const doubtful = new BoundedMap<string, { readonly nonce: string; readonly failedAt: number }>(MAX_DOUBTFUL)
  let ask: DiscordRest = () => Promise.reject(new Error('the bot is not connected'))
  let name: string | undefined
  const bot = createBot(host, events, {
    parse({ token = '' }) {
      if (!/^[\w-]{20,40}\.[\w-]{4,10}\.[\w-]{20,60}$/.test(token))
        throwIpcError('INVALID_PARAMS', t('im.failure.tokenForm'))
      return { token }
    },
    // The first part of a token is the id of its application.
    botIdOf: ({ token = '' }) => Buffer.from(token.split('.')[0] ?? '', 'base64').toString(),
    async verify({ token = '' }) {
      await createDiscordRest(host, token, AbortSignal.timeout(20_000))('GET', '/users/@me')
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })

  async function run({ token = '' }: Credentials, link: Link): Promise<void> {
    ask = createDiscordRest(host, token, link.signal)
    const connect = createGateway(host, token, ask, {
      ready(user) {
        name = user.username
      },
      dispatch(type, data) {
        if (type === 'MESSAGE_CREATE') take(data as unknown as DiscordMessage)
        if (type === 'INTERACTION_CREATE') press(data as unknown as Interaction)
      },
    })
    await keepUp({
      ...{ host, signal: link.signal, onPause: link.connecting },
      connect: (noteConnected) =>
        connect(link.signal, () => {
          noteConnected()
          link.connected()
        }),
    })
  }

  function take(message: DiscordMessage): void {
    if (message.guild_id || message.author.bot) return
    const cameAt = Date.now()
    inOrder(message.channel_id, () => handle(message, cameAt)).catch((error) =>
      log.warn('a message from Discord was lost', { error: errorText(error) }),
    )
  }

  async function handle(message: DiscordMessage, cameAt: number): Promise<void> {
    const { id, channel_id, author, referenced_message: reply, message_snapshots: [forwarded] = [] } = message
    channels.set(author.id, channel_id)
    const text = message.content || (forwarded?.message?.content ?? '')
    if (!(await bot.admit(author.id, text))) return
    const attached = [message, forwarded?.message].flatMap((one) => one?.attachments ?? [])
    const { attachments, missing } = await stageFiles(
      attached.map(({ url, filename, size, content_type }) => ({
        name: filename,
        async stage() {
          if (size > MAX_INBOUND_BYTES) throw new Error('it is too large')
          const buffer = await fetchSentFile(host, url, MAX_INBOUND_BYTES)
          const mimeType = content_type?.split(';')[0]
          return host.files.stage({ fileName: filename, buffer, ...(mimeType && { mimeType }) })
        },
      })),
    )
    await bot.handOver({
      ...{ messageId: `${channel_id}:${id}`, chatId: channel_id, userId: author.id, text, attachments },
      cameAt,
      ...(missing.length && { unavailable: missing }),
      ...(forwarded && { isForwarded: true }),
      ...(reply && {
        replyTo: {
          ...{ author: reply.author.username, isBot: reply.author.bot ?? false, text: reply.content },
          attachmentCount: 0,
        },
      }),
      interactionSource: { senderName: author.username },
    })
  }

  /** Discord wants an answer within three seconds, whatever the press brings about. */
  function press(interaction: Interaction): void {
    const { id, token, type, data, message } = interaction
    const userId = interaction.user?.id ?? interaction.member?.user?.id ?? ''
    if (type !== 3 || !message || interaction.guild_id) return
    const answer = (body: object) => ask('POST', `/interactions/${id}/${token}/callback`, body)
    const act = async () => {
      const pressed = cards.decode(data?.custom_id ?? '')
      if (!bot.owner.isOwner(userId)) return answer({ type: 6 })
      const messageId = `${message.channel_id}:${message.id}`
      const paged = pressed && cards.pageOf(messageId, pressed)
      if (!pressed || (paged && !paged.card)) {
        return answer({ type: 4, data: { content: t('im.question.expired'), flags: 64 } })
      }
      if (paged?.card) return answer({ type: 7, data: cards.message(paged.card, paged.page) })
      await answer({ type: 6 })
      await events.onCardAction({
        ...{ channelName: 'discord', senderId: userId, chatId: message.channel_id, messageId, pressId: id, ...pressed },
      })
    }
    act().catch((error) => log.warn('a press in Discord came to nothing', { error: errorText(error) }))
  }

  async function channelOf(userId: string): Promise<string> {
    const known = channels.get(userId)
    if (known) return known
    const { id } = await ask<{ readonly id: string }>('POST', '/users/@me/channels', { recipient_id: userId })
    channels.set(userId, id)
    return id
  }

  async function post(userId: string, message: object, { replyTo }: SendPlace = {}) {
    const channel = await channelOf(userId)
    const reference = replyTo && { message_id: replyTo.split(':')[1], fail_if_not_exists: false }
    const place = `/channels/${channel}/messages`
    const body = { ...message, allowed_mentions: { parse: [] }, ...(reference && { message_reference: reference }) }
    const key = JSON.stringify([place, body])
    const { nonce: known, failedAt = 0 } = doubtful.get(key) ?? {}
    doubtful.delete(key)
    // By the same one Discord answers with the first message, if that has arrived.
    const nonce = known && Date.now() - failedAt < SAME_MESSAGE_MS ? known : crypto.randomUUID().slice(0, 25)
    try {
      const sent = await ask<DiscordMessage>('POST', place, { ...body, nonce, enforce_nonce: true })
      return { messageId: `${channel}:${sent.id}` }
    } catch (error) {
      doubtful.set(key, { nonce, failedAt: Date.now() })
      throw error
    }
  }

  const edit = (messageId: string, message: object) =>
    ask('PATCH', `/channels/${messageId.replace(':', '/messages/')}`, message)
  const asText = (text: string) => ({ content: text.slice(0, 2000) || '…' })

  const output: RichOutput = {
    kind: 'rich-card',
    maxTextChars: MAX_TEXT_CHARS,
    maxCardChars: MAX_DESCRIPTION_CHARS,
    sendText: (userId, text, place) => post(userId, asText(text), place),
    sendMarkdownText: (userId, markdown, place) => post(userId, asText(markdown), place),
    async startStreamingText(userId, text, place) {
      const short = (next: string) => asText(next.length > 2000 ? `…${next.slice(-1990)}` : next)
      const { messageId } = await post(userId, short(text), place)
      return growingMessage({ messageId, text, log, edit: (next) => edit(messageId, short(next)) })
    },
    async sendInteractiveCard(userId, card, place) {
      const sent = await post(userId, cards.message(card), place)
      cards.remember(sent.messageId, card)
      return sent
    },
    async updateInteractiveCard(messageId, card) {
      cards.remember(messageId, card)
      await edit(messageId, cards.message(card))
    },
    patchMarkdownCard: async (messageId, markdown) => void (await edit(messageId, asText(markdown))),
    async sendFile(userId, absPath, { name: fileName = path.basename(absPath) } = {}) {
      const file = await readOutgoing(absPath, MAX_OUTBOUND_BYTES)
      if (!file.ok) return file
      try {
        const form = new FormData()
        form.set('payload_json', JSON.stringify({ attachments: [{ id: 0, filename: fileName }] }))
        form.set('files[0]', new Blob([file.bytes]), fileName)
        const channel = await channelOf(userId)
        const sent = await ask<DiscordMessage>('POST', `/channels/${channel}/messages`, form)
        return { ok: true, messageId: `${channel}:${sent.id}` }
      } catch (error) {
        log.warn('a file was not sent', { error: errorText(error) })
        const isTooLarge =
          error instanceof DiscordError && (error.status === 413 || [40005, 50045].includes(error.code))
        return { ok: false, reason: isTooLarge ? 'TOO_LARGE' : 'UPLOAD_FAIL' }
      }
    },
  }

  const placeOf = (messageId: string, emoji: string) =>
    `/channels/${messageId.replace(':', '/messages/')}/reactions/${encodeURIComponent(emoji)}/@me`
  return {
    ...bot.common,
    get botContextId() {
      return bot.common.botContextId
    },
    channel: 'discord',
    output,
    describe: () => ({ ...(name && { name }), ...bot.describeOwner() }),
    async reactToMessage(messageId, emoji) {
      await ask('PUT', placeOf(messageId, emoji))
      return emoji
    },
    removeMessageReaction: async (messageId, emoji) => void (await ask('DELETE', placeOf(messageId, emoji))),
  }
}
