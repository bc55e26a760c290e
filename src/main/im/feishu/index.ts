/*
 * Joins the platform's connection, the stored bot and the host into one connector. `run` opens the
 * connection and resets what is known of the bot; events then go through `onEvent`, which leads
 * presses to `press` and messages through `take` and `handle` to the host. `api`, `region`, `name`
 * and `openId` are shared by all of this and belong to the bot that was started last. Messages of
 * one chat are handled one after the other, and a repeated delivery joins the work of the first.
 * An event is answered only when its message is done, so a failure makes the platform send it
 * again.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { ImLogin } from '@marnu/maker-shared/im'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { type Credentials, createBot, type Link } from '../bot'
import { orDiscard } from '../files'
import { groupUserId } from '../groups'
import { type AnsweredMessage, receiveParts } from '../messageParts'
import { keepUp } from '../socket'
import type { ImConnector, ImEvents, ImHost, ImInboundMessage } from '../types'
import { createFeishuApi, type FeishuApi, type FeishuCredentials, FeishuError, isRegion, type Region } from './api'
import { readPress } from './cards'
import { connectFeishu } from './connection'
import { asText, type FeishuContent, type FeishuMessage, isCalled, readContent } from './content'
import { createGroups } from './history'
import { createHistoryNotice } from './historyNotice'
import { createLogin } from './login'
import { createMessages } from './messages'
import { createOtherComputers } from './otherComputers'
import { createOutgoing, idOf, messageOf } from './outgoing'

/** The platform repeats for some hours what it thinks nobody has received. */
const MAX_KNOWN_MESSAGES = 2000

/** The user's own bot in Feishu or Lark. */
export function createFeishuConnector(host: ImHost, events: ImEvents): ImConnector {
  const { network, t, log } = host
  const inOrder = createKeyedQueue()
  // Holds the work on each message by its id: still running or done. Failed work is taken out
  // again.
  const taken = new BoundedMap<string, Promise<void>>(MAX_KNOWN_MESSAGES)
  /** Threads whose first message has told the agent what they hang from. */
  const knownThreads = new BoundedMap<string, true>(MAX_KNOWN_MESSAGES)
  // Aborted once, in `dispose`. It ends a login and a check of credentials, which do not depend on
  // a running connection.
  const closing = new AbortController()
  let api: FeishuApi | undefined
  let region: Region = 'feishu'
  let name: string | undefined
  /** By this id people call it in groups. */
  let openId: string | undefined
  /** Whose name was asked for. */
  let askedNameOf: string | undefined
  const others = createOtherComputers(events.onChange)
  const outgoing = createOutgoing({ requireApi, onSent: others.noteOwn, log })
  const { output } = outgoing
  const messages = createMessages(requireApi, host.files)
  // `bot` is declared further down. That works because these functions read it only when they are
  // called, so none of them may be called while the connector is being built.
  const groups = createGroups({
    ...{ requireApi, messages, log, bot: () => ({ appId: bot.common.botContextId(), name }) },
    onRefused: createHistoryNotice({ t, log, tellOwner, region: () => region, appId: () => bot.common.botContextId() }),
  })

  const bot = createBot(host, events, {
    parse({ appId = '', appSecret = '', region = 'feishu' }) {
      // The id needs 4 to 64 letters, digits or underscores after 'cli_': 'cli_new1' just passes.
      if (!/^cli_\w{4,64}$/.test(appId) || !appSecret || !isRegion(region)) {
        throwIpcError('INVALID_PARAMS', t('im.failure.credentials'))
      }
      return { appId, appSecret, region }
    },
    botIdOf: ({ appId = '' }) => appId,
    async verify(credentials) {
      // Whichever comes first ends the check: closing the connector or 20 seconds.
      const signal = AbortSignal.any([closing.signal, timeLimit(20_000)])
      try {
        await createFeishuApi(readCredentials(credentials), network.fetch, signal).login()
      } catch (error) {
        // A `FeishuError` means that the service answered and said no, so the credentials are at
        // fault. Anything else counts as not reachable.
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
      // Not awaited: the login is complete without the name, which only the settings show.
      void learnOwnerName()
    },
  })

  async function run(given: Credentials, link: Link): Promise<void> {
    const { signal } = link
    const credentials = readCredentials(given)
    const own = createFeishuApi(credentials, network.fetch, signal)
    // Set before anything is awaited, together with the resets below, so that nothing learned
    // about an earlier bot is used with the new one.
    api = own
    region = credentials.region
    name = undefined
    openId = undefined
    askedNameOf = undefined
    others.forget()
    await keepUp({
      ...{ host, signal, onPause: link.connecting },
      async connect(noteConnected) {
        // Asked only while the id is unknown: a new attempt to connect tries again after a failure
        // and skips the question after a success.
        if (!openId) await readOwnNames(own)
        await connectFeishu({
          ...{ host, credentials, signal, onEvent },
          // Two sides wait for this: `keepUp`, which looks after the connection, and `link`, which
          // reports the state of the bot.
          noteConnected() {
            noteConnected()
            link.connected()
          },
        })
      },
    })
  }

  async function readOwnNames(own: FeishuApi): Promise<void> {
    const answer = await own.call('GET', '/bot/v3/info').catch((): JsonRecord => ({})) // the connection tells what is wrong
    const { app_name, open_id } = recordOf(answer.bot)
    name = textOf(app_name)
    openId = textOf(open_id)
    if (!openId) log.warn('the bot does not know its own id, and hears nothing in groups')
  }

  async function tellOwner(markdown: string): Promise<void> {
    const ownerId = bot.owner.id()
    if (ownerId) await output.sendMarkdownText(ownerId, markdown)
  }

  // What comes in

  async function onEvent({ header, event }: JsonRecord): Promise<object | undefined> {
    const { event_type, event_id } = recordOf(header)
    const about = recordOf(event)
    // The object that `press` returns is the answer the platform shows. Messages return undefined,
    // as there is nothing to show.
    if (event_type === 'card.action.trigger') return press(about, textOf(event_id))
    if (event_type !== 'im.message.receive_v1') return undefined
    const { sender, message } = about as { sender?: JsonRecord; message?: FeishuMessage }
    const userId = textOf(recordOf(sender?.sender_id).open_id)
    // What apps send is dropped here, so bots can not draw each other into endless talk.
    if (!message || !userId || sender?.sender_type !== 'user') return undefined
    // In a group nobody but the owner gets an answer: others would only make the bot talk.
    if (isGroupChat(message) && !(bot.owner.isOwner(userId) && (await isMeant(message)))) return undefined
    // Awaited so that a failure reaches the connection, which then does not confirm the message.
    await take(userId, message)
    return undefined
  }

  async function isMeant({ mentions = [] }: FeishuMessage): Promise<boolean> {
    // The service may not have said it when the bot connected.
    if (mentions.length && !openId) await readOwnNames(requireApi())
    return isCalled({ mentions }, openId)
  }

  /** The platform sends it again after 15 seconds, while the first may still be in work. */
  function take(userId: string, message: FeishuMessage): Promise<void> {
    const { message_id: id, chat_id } = message
    const known = taken.get(id)
    // A repeat gets the same promise and so the same outcome, without a second run.
    if (known) return known
    // Taken before the queue, so the time a message waits behind others does not make it look
    // newer.
    const cameAt = Date.now()
    const work = inOrder(chat_id, () => handle(userId, message, cameAt))
    taken.set(id, work)
    // After a failure the id must go, or each repeat would get the old error. This `catch` is a
    // branch of its own: `work` still rejects for the caller.
    work.catch(() => taken.delete(id))
    return work
  }

  async function handle(senderId: string, message: FeishuMessage, cameAt: number): Promise<void> {
    const { message_id: messageId, chat_id: chatId } = message
    const isGroup = isGroupChat(message)
    const isForwarded = message.message_type === 'merge_forward' && bot.owner.isOwner(senderId)
    // Forwarded messages are fetched for the owner alone; from others they are read like any
    // message. The bot's id is passed only in groups, where messages mention it.
    const content = isForwarded ? await readForwarded(messageId) : readContent(message, isGroup ? openId : undefined)
    const { text, unknown } = content
    // The bot may have another owner by now.
    const isMeant = isGroup ? bot.owner.isOwner(senderId) : await bot.admit(senderId, text)
    void learnOwnerName()
    if (!isMeant) return
    const scopeKey = threadOf(message)
    const received = await receiveParts({
      ...{ files: messages.filesOf(messageId, content), answered: await readAnswered(message), isGroup },
      unavailable: unknown ? [{ name: unknown, reason: 'Marnu can not read this kind of message' }] : [],
    })
    const inbound: ImInboundMessage = {
      ...{ ...received, messageId, cameAt, chatId, userId: isGroup ? groupUserId(chatId) : senderId, text },
      ...(scopeKey && { scopeKey }),
      ...(isForwarded && { isForwarded }),
      ...(isGroup && (await aboutGroup(chatId, senderId))),
    }
    await orDiscard(received.attachments, () => events.onMessage(inbound))
    // Only after the host has kept the message, and not awaited, so the platform gets its
    // confirmation without waiting for this look.
    if (!isGroup) void others.look(requireApi(), bot.common.botContextId(), message)
  }

  /** For the settings. Not every app may know it. */
  async function learnOwnerName(): Promise<void> {
    const openId = bot.owner.id()
    // One question per owner and connection: `askedNameOf` is set before the call, so messages
    // that come meanwhile do not ask again, and neither do later ones after a refusal.
    if (!openId || bot.owner.name() || askedNameOf === openId) return
    askedNameOf = openId
    const place = `/contact/v3/users/${encodeURIComponent(openId)}?user_id_type=open_id`
    const { data } = await requireApi()
      .call('GET', place)
      .catch((): JsonRecord => ({})) // then they have an id alone
    // The owner may have changed during the call, and the new one must not get the old one's name.
    if (bot.owner.id() === openId) bot.noteOwnerName(textOf(recordOf(recordOf(data).user).name))
  }

  async function aboutGroup(
    chatId: string,
    senderId: string,
  ): Promise<Pick<ImInboundMessage, 'speaker' | 'interactionSource'>> {
    const { name: chatName, members } = await groups.groupOf(chatId)
    const speaker = { id: senderId, name: members.get(senderId) ?? '' }
    // `handle` has let only the owner through in a group, so the speaker's name is the owner's.
    bot.noteOwnerName(speaker.name)
    return { speaker, interactionSource: { senderName: speaker.name, ...(chatName && { chatName }) } }
  }

  /** Several messages of others, which the owner passes on. */
  async function readForwarded(messageId: string): Promise<FeishuContent> {
    // The first entry is the forwarding message itself; the messages it contains follow.
    const [, ...parts] = await messages.read(messageId)
    return { text: parts.map(({ content }) => asText(content)).join('\n'), files: [] }
  }

  /** In a thread only the first one needs it: the others answer the same message. */
  async function readAnswered(message: FeishuMessage): Promise<AnsweredMessage | undefined> {
    const { chat_id, parent_id, root_id, thread_id } = message
    // In a thread that hangs from X, the first message with parent X brings X along and later ones
    // do not. An answer to another message in the thread has a parent that is not the root and is
    // read each time.
    if (!parent_id || (thread_id && parent_id === root_id && knownThreads.has(parent_id))) return undefined
    if (thread_id) knownThreads.set(parent_id, true)
    try {
      const [answered] = await messages.read(parent_id)
      if (!answered) return undefined
      const { isBot, authorId, content } = answered
      // Names are looked up only for people in groups. Elsewhere the author stays empty and
      // `isBot` and `isOwn` tell whose message it is.
      const members = isGroupChat(message) && !isBot ? (await groups.groupOf(chat_id)).members : undefined
      return {
        ...{ messageId: parent_id, author: members?.get(authorId) ?? '', isBot, text: asText(content) },
        files: messages.filesOf(parent_id, content),
        isOwn: authorId === bot.common.botContextId() || bot.owner.isOwner(authorId),
      }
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
    // An empty object answers the platform without showing anything. It covers values that are no
    // button of ours, a missing card and people who do not own the bot.
    if (!pressed || !card || !bot.owner.isOwner(userId)) return {}
    // The place was written into the button with the card, so a press can be sorted into its group
    // and thread without asking the platform.
    const { place, ...meaning } = pressed
    const chatId = String(open_chat_id)
    // Not awaited, so the answer below goes out in time. A failure of the host can therefore only
    // be logged, and the person still sees the receipt.
    events
      .onCardAction({
        ...{ channelName: 'feishu', senderId: place.isInGroup ? groupUserId(chatId) : userId, chatId, ...meaning },
        ...(pressId && { pressId }),
        ...{ messageId: idOf(card, place), ...(place.thread && { scopeKey: place.thread }) },
      })
      .catch((error) => log.warn('a press in Feishu came to nothing', { error: errorText(error) }))
    return { toast: { type: 'success', content: t('im.question.received') } }
  }

  function requireApi(): FeishuApi {
    // Until `run` has started for the first time there is nothing to call with.
    if (!api) throw new Error('the bot is not connected')
    return api
  }

  // `bot.common` is spread first, so what follows here takes precedence. `dispose` below replaces
  // the common one and must call it itself.
  return {
    ...bot.common,
    channel: 'feishu',
    output,
    groupArchive: groups.archive,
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
      // Comes first, as it makes a waiting login give up; otherwise `ended` could wait for as long
      // as the person takes in the browser.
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

/**
 * All but private chats count as groups, 'topic_group' too, so an unfamiliar type falls under the
 * stricter rule that only the owner is heard.
 */
const isGroupChat = ({ chat_type }: Pick<FeishuMessage, 'chat_type'>) => chat_type !== 'p2p'

/** The thread of a message, by the one from which it hangs. In a group of topics each message begins one. */
function threadOf(message: FeishuMessage): string | undefined {
  const { message_id, root_id, thread_id, chat_type } = message
  if (!thread_id && chat_type !== 'topic_group') return undefined
  // The root wins if there is one. Without it a message in a group begins the thread and gives its
  // own id, while in a private chat the thread has no key.
  return root_id || (isGroupChat(message) ? message_id : undefined)
}
