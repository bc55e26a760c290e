import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { ImLogin } from '@marnu/maker-shared/im'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { readBoundedBytes } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { type Credentials, createBot, type Link } from '../bot'
import { pictureTypeOf } from '../pictureType'
import { keepUp } from '../socket'
import type { ImConnector, ImEvents, ImHost, ImInboundMessage, StagedFile } from '../types'
import { createFeishuApi, type FeishuApi, type FeishuCredentials, FeishuError, isRegion } from './api'
import { readPress } from './cards'
import { connectFeishu } from './connection'
import { type FeishuContent, type FeishuFile, type FeishuMessage, readContent } from './content'
import { createLogin } from './login'
import { createOtherComputers } from './otherComputers'
import { createOutgoing, idOf, messageOf } from './outgoing'

const MAX_INBOUND_BYTES = 50 * 1024 * 1024
/** The platform repeats for some hours what it thinks nobody has received. */
const MAX_KNOWN_MESSAGES = 2000

/** The user's own bot in Feishu or Lark. */
export function createFeishuConnector(host: ImHost, events: ImEvents): ImConnector {
  const { network, files, t, log } = host
  const inOrder = createKeyedQueue()
  const taken = new BoundedMap<string, Promise<void>>(MAX_KNOWN_MESSAGES)
  /** Threads whose first message has told the agent what they hang from. */
  const knownThreads = new BoundedMap<string, true>(MAX_KNOWN_MESSAGES)
  const closing = new AbortController()
  let api: FeishuApi | undefined
  let name: string | undefined
  const others = createOtherComputers(events.onChange)
  const outgoing = createOutgoing({ requireApi, onSent: others.noteOwn, log })
  const { output } = outgoing

  const bot = createBot(host, events, {
    parse({ appId = '', appSecret = '', region = 'feishu' }) {
      if (!/^cli_\w{4,64}$/.test(appId) || !appSecret || !isRegion(region)) {
        throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      }
      return { appId, appSecret, region }
    },
    botIdOf: ({ appId = '' }) => appId,
    async verify(credentials) {
      const signal = AbortSignal.any([closing.signal, timeLimit(20_000)])
      try {
        await createFeishuApi(readCredentials(credentials), network.fetch, signal).login()
      } catch (error) {
        const isRefused = error instanceof FeishuError
        throwIpcError('INVALID_PARAMS', t(isRefused ? 'im.failure.credentials' : 'im.failure.unreachable'))
      }
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })
  const login = createLogin({
    ...{ host, signal: closing.signal, onChange: events.onChange },
    async accept({ appId, appSecret, region }, ownerId) {
      await bot.common.setUp({ appId, appSecret, region })
      // The platform itself has named the person who made the bot.
      if (ownerId && bot.owner.set(ownerId)) events.onChange()
    },
  })

  async function run(given: Credentials, link: Link): Promise<void> {
    const { signal } = link
    const credentials = readCredentials(given)
    const own = createFeishuApi(credentials, network.fetch, signal)
    api = own
    name = undefined
    others.forget()
    await keepUp({
      ...{ host, signal, onPause: link.connecting },
      async connect(noteConnected) {
        name ??= await own.call('GET', '/bot/v3/info').then(
          ({ bot: about }) => textOf(recordOf(about).app_name),
          () => undefined, // the connection tells what is wrong
        )
        await connectFeishu({
          ...{ host, credentials, signal, onEvent },
          noteConnected() {
            noteConnected()
            link.connected()
          },
        })
      },
    })
  }

  // What comes in

  async function onEvent({ header, event }: JsonRecord): Promise<object | undefined> {
    const { event_type, event_id } = recordOf(header)
    const about = recordOf(event)
    if (event_type === 'card.action.trigger') return press(about, textOf(event_id))
    if (event_type !== 'im.message.receive_v1') return undefined
    const { sender, message } = about as { sender?: JsonRecord; message?: FeishuMessage }
    const userId = textOf(recordOf(sender?.sender_id).open_id)
    // In groups others read and write: there it is of no use yet.
    if (!message || !userId || sender?.sender_type !== 'user' || message.chat_type !== 'p2p') return undefined
    await take(userId, message)
    return undefined
  }

  /** The platform sends it again after 15 seconds, while the first may still be in work. */
  function take(userId: string, message: FeishuMessage): Promise<void> {
    const { message_id: id, chat_id } = message
    const known = taken.get(id)
    if (known) return known
    const cameAt = Date.now()
    const work = inOrder(chat_id, () => handle(userId, message, cameAt))
    taken.set(id, work)
    work.catch(() => taken.delete(id))
    return work
  }

  async function handle(userId: string, message: FeishuMessage, cameAt: number): Promise<void> {
    const { message_id: messageId, chat_id: chatId, thread_id, root_id } = message
    const isForwarded = message.message_type === 'merge_forward' && bot.owner.isOwner(userId)
    const content = isForwarded ? await readForwarded(messageId) : readContent(message)
    const { text } = content
    if (!(await bot.admit(userId, text))) return
    const scopeKey = thread_id && root_id
    const { attachments, missing } = await download(messageId, content)
    const replyTo = await readAnswered(message)
    const inbound: ImInboundMessage = {
      ...{ messageId, cameAt, chatId, userId, text, attachments },
      ...(scopeKey && { scopeKey }),
      ...(isForwarded && { isForwarded }),
      ...(missing.length && { unavailable: missing }),
      ...(replyTo && { replyTo }),
    }
    try {
      await events.onMessage(inbound)
    } catch (error) {
      await Promise.all(attachments.map((file) => file.discard()))
      throw error
    }
    void others.look(requireApi(), bot.common.botContextId, message)
  }

  async function download(messageId: string, { files: found, unknown }: FeishuContent) {
    const attachments: StagedFile[] = []
    const missing: { name: string; reason: string }[] = unknown
      ? [{ name: unknown, reason: 'Marnu can not read this kind of message' }]
      : []
    const stage = async ({ key, type, name: fileName }: FeishuFile) => {
      const place = `/im/v1/messages/${messageId}/resources/${encodeURIComponent(key)}?type=${type}`
      const response = await requireApi().download(place)
      const buffer = await readBoundedBytes(response, MAX_INBOUND_BYTES, () => new Error('it is too large'))
      const mimeType = pictureTypeOf(buffer)
      const ending = type === 'image' && mimeType ? `.${mimeType.slice(6)}` : ''
      return files.stage({ fileName: fileName + ending, buffer, ...(mimeType && { mimeType }) })
    }
    for (const file of found) {
      try {
        attachments.push(await stage(file))
      } catch (error) {
        missing.push({ name: file.name, reason: errorText(error) })
      }
    }
    return { attachments, missing }
  }

  async function readMessages(messageId: string): Promise<readonly QuotedMessage[]> {
    const { data } = await requireApi().call('GET', `/im/v1/messages/${messageId}`)
    const { items } = recordOf(data)
    return Array.isArray(items) ? items.map(readQuoted) : []
  }

  /** Several messages of others, which the owner passes on. */
  async function readForwarded(messageId: string): Promise<FeishuContent> {
    const [, ...parts] = await readMessages(messageId)
    return { text: parts.map(({ text }) => text).join('\n'), files: [] }
  }

  /** In a thread only the first one needs it: the others answer the same message. */
  async function readAnswered({ parent_id, root_id, thread_id }: FeishuMessage): Promise<ImInboundMessage['replyTo']> {
    if (!parent_id || (thread_id && parent_id === root_id && knownThreads.has(parent_id))) return undefined
    if (thread_id) knownThreads.set(parent_id, true)
    try {
      const [answered] = await readMessages(parent_id)
      return answered && { author: answered.isBot ? 'bot' : 'user', ...answered, attachmentCount: 0 }
    } catch (error) {
      log.info('the message that is answered is not there', { error: errorText(error) })
      return undefined
    }
  }

  /** The platform waits three seconds for the answer, whatever the press brings about. */
  function press({ operator, action, context }: JsonRecord, pressId?: string): object {
    const userId = textOf(recordOf(operator).open_id) ?? ''
    const { open_message_id, open_chat_id } = recordOf(context)
    const pressed = readPress(recordOf(action).value)
    const card = textOf(open_message_id)
    if (!pressed || !card || !bot.owner.isOwner(userId)) return {}
    const { thread, ...meaning } = pressed
    events
      .onCardAction({
        ...{ channelName: 'feishu', senderId: userId, chatId: String(open_chat_id), ...meaning },
        ...(pressId && { pressId }),
        ...{ messageId: idOf(card, thread), ...(thread && { scopeKey: thread }) },
      })
      .catch((error) => log.warn('a press in Feishu came to nothing', { error: errorText(error) }))
    return { toast: { type: 'success', content: t('im.question.received') } }
  }

  function requireApi(): FeishuApi {
    if (!api) throw new Error('the bot is not connected')
    return api
  }

  return {
    ...bot.common,
    get botContextId() {
      return bot.common.botContextId
    },
    channel: 'feishu',
    output,
    login: login.requests,
    describe() {
      const state: ImLogin | undefined = login.state()
      return {
        ...(name && { name }),
        ...bot.describeOwner(),
        ...(state && { login: state }),
        ...(others.areThere() && { hint: 'used-elsewhere' as const }),
      }
    },
    async dispose() {
      closing.abort()
      // It may be about to store what it got.
      await login.ended()
      await bot.common.dispose()
    },
    reactToMessage: outgoing.react,
    removeMessageReaction: outgoing.unreact,
    threadKeyForMessage: messageOf,
  }
}

const readCredentials = ({ appId = '', appSecret = '', region }: Credentials): FeishuCredentials => ({
  ...{ appId, appSecret, region: isRegion(region) ? region : 'feishu' },
})

interface QuotedMessage {
  readonly text: string
  readonly isBot: boolean
}

/** A message as the platform tells of it afterwards, where some fields have other names. */
function readQuoted(item: unknown): QuotedMessage {
  const { body, msg_type, sender, ...rest } = recordOf(item)
  const about = { ...rest, message_type: String(msg_type), content: String(recordOf(body).content ?? '') }
  const { text, files, unknown } = readContent(about as unknown as FeishuMessage)
  const names = [...files.map(({ name }) => name), ...(unknown ? [unknown] : [])]
  return { text: text || names.map((one) => `[${one}]`).join(' '), isBot: recordOf(sender).sender_type === 'app' }
}
