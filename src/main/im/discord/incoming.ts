/*
 * Takes in what people write, live or read back from a channel's history, and hands the owner's
 * orders on to the bot. Both ways meet in `take`, which drops repeats, and the work of one channel
 * runs in order. `begin` has to run before `noteServer`, since it sets the bot's own id and the
 * mark from which missed messages are read. Holds on the memory keep that mark back while an order
 * or a catch-up is under way.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { KeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import type { Bot } from '../bot'
import { fetchSentFile } from '../files'
import { groupUserId } from '../groups'
import { receiveParts } from '../messageParts'
import { createRecentIds } from '../recentIds'
import type { ImEvents, ImHost, ImInboundMessage, SentFile } from '../types'
import type { Answers } from './answers'
import { before, idAt, isLater, timeOf } from './ids'
import type { Memory } from './memory'
import {
  type DiscordFile,
  type DiscordMessage,
  groupMessageOf,
  idOf,
  isSaid,
  nameOf,
  type OwnNames,
  textForBot,
  wordsOf,
} from './messages'
import { DiscordError, type DiscordRest } from './rest'

const MAX_INBOUND_BYTES = 50 * 1024 * 1024
/** Later nobody waits for it any more. */
const MAX_AGE_MS = 24 * 60 * 60_000
const PAGE = 100
/**
 * With `PAGE` this makes at most 500 messages of a channel. Pages run from the newest backwards,
 * so in a longer gap the oldest messages are the ones left out.
 */
const MAX_PAGES = 5
/** So many channels of a server are looked through for what was said while nobody listened. */
const MAX_MISSED_CHANNELS = 30
const MAX_NAMED = 8
const MAX_NAMED_CHARS = 200
const MAX_CHANNEL_NAMES = 5000

interface IncomingDeps {
  readonly host: ImHost
  readonly events: Pick<ImEvents, 'onGroupMessage'>
  readonly bot: Pick<Bot, 'owner' | 'admit' | 'handOver'>
  readonly ask: DiscordRest
  readonly memory: Memory
  readonly answers: Answers
  readonly inOrder: KeyedQueue
  readonly channelOf: (userId: string) => Promise<string>
  readonly noteChannel: (userId: string, channel: string) => void
  readonly tell: (userId: string, text: string) => Promise<unknown>
}

/** What people write to the bot, and around it, during one connection and before it. */
export function createIncoming(deps: IncomingDeps) {
  const { host, events, bot, ask, memory, answers, inOrder, channelOf, noteChannel, tell } = deps
  const { t, log } = host
  const seen = createRecentIds()
  const channelNames = new BoundedMap<string, string>(MAX_CHANNEL_NAMES)
  // One set for all connections: `own` refers to it, so roles that `noteServer` adds later count
  // at once in `textForBot`.
  const roles = new Set<string>()
  let own: OwnNames = { id: '', username: '', roles }
  let since = memory.heard()

  // History read over REST carries no `guild_id`, which is why `catchUp` passes `isGroup` itself.
  // Bots are ignored in private chats but heard in servers. `seen.add` stands last, so that only
  // messages that pass the other checks are noted as seen.
  function take(message: DiscordMessage, isMissed = false, isGroup = message.guild_id !== undefined): Promise<void> {
    const { id, channel_id, author } = message
    if (!isSaid(message) || author.id === own.id || (author.bot && !isGroup) || !seen.add(id)) return Promise.resolve()
    const cameAt = isMissed ? timeOf(id) : Date.now()
    const text = isGroup ? textForBot(message, own) : ''
    // An empty text is still an order, such as a bare mention of the bot; only `undefined` means
    // that it was not called. In private chats the text is a mere placeholder here, and
    // `hearPerson` reads the words.
    const isOrder = text !== undefined && bot.owner.isOwner(author.id)
    // The hold lies one below the message's own id because `isLater` is strict: for id 80 it is
    // 79, and a later catch-up from 79 finds 80 again. It is let go when the work ends, even by an
    // error, so a failed order is logged and not repeated.
    const release = isOrder ? memory.hold(before(id)) : undefined
    memory.note(id)
    const work = () => (isGroup ? hearGroup(message, cameAt, isOrder ? text : undefined) : hearPerson(message, cameAt))
    // What was missed is looked at within the work of its channel.
    return (isMissed ? work() : inOrder(channel_id, work))
      .catch((error) => log.warn('a message from Discord was lost', { error: errorText(error) }))
      .finally(release)
  }

  // The channel is noted before `admit`, so it is known even for a sender who is turned away. A
  // forwarded message often has no words of its own; then those of the forwarded one count.
  async function hearPerson(message: DiscordMessage, cameAt: number): Promise<void> {
    const { author, channel_id, message_snapshots: [forwarded] = [] } = message
    noteChannel(author.id, channel_id)
    const text = wordsOf(message, own) || (forwarded?.message?.content ?? '')
    if (await bot.admit(author.id, text, nameOf(message))) await order(message, { userId: author.id, text, cameAt })
  }

  /** Others are kept in mind where the owner has called the bot, and get no answer. `text` is an order of the owner. */
  async function hearGroup(message: DiscordMessage, cameAt: number, text: string | undefined): Promise<void> {
    const { channel_id: chatId, author } = message
    // The earlier talk is read before the channel is followed, and thus once, at the first call.
    // After that each message is kept as it comes, including the order itself.
    if (text !== undefined && !memory.isFollowed(chatId)) {
      await readBefore(message)
      memory.follow(chatId)
    }
    if (memory.isFollowed(chatId)) await keep(message)
    if (text === undefined) return
    const speaker = { id: author.id, name: nameOf(message) }
    await order(message, { userId: groupUserId(chatId), text, cameAt, speaker })
  }

  // A failure here is only logged, so that an order does not fail because the talk around it could
  // not be kept.
  async function keep(message: DiscordMessage): Promise<void> {
    const chatName = channelNames.get(message.channel_id)
    await events
      .onGroupMessage({ ...groupMessageOf(message, own, filesOf(message)), ...(chatName && { chatName }) })
      .catch((error) => log.warn('what was said in a server is not kept', { error: errorText(error) }))
  }

  /** Here the bot is called for the first time: this is what it is about. */
  async function readBefore({ channel_id, id }: DiscordMessage): Promise<void> {
    const said = await ask<readonly DiscordMessage[]>('GET', `/channels/${channel_id}/messages?before=${id}&limit=50`)
      // It may not be allowed.
      .catch(() => [])
    // Discord lists the newest first; sorting lets the talk be kept in the order in which it was
    // said.
    for (const message of inTime(said)) if (isSaid(message) && message.author.id !== own.id) await keep(message)
  }

  async function order(
    message: DiscordMessage,
    about: Pick<ImInboundMessage, 'userId' | 'text' | 'cameAt' | 'speaker'>,
  ): Promise<void> {
    const { channel_id: chatId, author, referenced_message: answered, message_snapshots: [forwarded] = [] } = message
    const chatName = channelNames.get(chatId)
    try {
      // `false` leaves the order alone without a word. It is asked before any file is received, so
      // an order that is not taken costs no download.
      if (!(await answers.begin(message))) return
    } catch (error) {
      // Only a refusal by Discord in a server is turned into a notice, and that goes to the owner
      // privately, as the channel takes no words. In a private chat there is no `speaker`, and the
      // error goes on to the log in `take`.
      if (!(error instanceof DiscordError) || !about.speaker) throw error
      log.info('the bot may not write where it was called', { error: errorText(error) })
      return void (await tell(author.id, t('im.turn.mayNotWrite', { name: chatName ?? chatId })))
    }
    const received = await receiveParts({
      files: [...filesOf(message), ...filesOf(forwarded?.message)],
      isGroup: about.speaker !== undefined,
      answered: answered
        ? {
            ...{ messageId: idOf(answered), author: nameOf(answered), isBot: answered.author.bot ?? false },
            ...{ text: wordsOf(answered, own), files: filesOf(answered) },
            isOwn: answered.author.id === own.id || bot.owner.isOwner(answered.author.id),
          }
        : undefined,
    })
    // `end` follows only once the order is handed over. If receiving or handing over fails, it is
    // not reached.
    await bot.handOver({
      ...{ ...about, ...received, messageId: idOf(message), chatId },
      ...(forwarded && { isForwarded: true }),
      interactionSource: { senderName: nameOf(message), ...(about.speaker && chatName && { chatName }) },
    })
    await answers.end(message)
  }

  const filesOf = (message: Partial<DiscordMessage> | undefined): readonly SentFile[] =>
    (message?.attachments ?? []).map((file) => ({
      ...{ name: file.filename, isPicture: file.content_type?.startsWith('image/') ?? false },
      // Nothing is fetched until somebody calls `stage`, so files that are merely listed cost
      // nothing.
      stage: () => stage(file),
    }))

  async function stage({ url, filename: fileName, size, content_type }: DiscordFile) {
    // The stated size spares a useless download; the same limit goes to the fetch, since the size
    // is only what the message says.
    if (size > MAX_INBOUND_BYTES) throw new Error('it is too large')
    const buffer = await fetchSentFile(host, url, MAX_INBOUND_BYTES)
    // `text/plain; charset=utf-8` becomes `text/plain`.
    const mimeType = content_type?.split(';')[0]
    return host.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
  }

  // What was written while nobody listened

  async function readMissed(channel: string, from: string): Promise<readonly DiscordMessage[]> {
    const missed: DiscordMessage[] = []
    for (let page = 0, next = ''; page < MAX_PAGES; page++) {
      const said = await ask<readonly DiscordMessage[]>('GET', `/channels/${channel}/messages?limit=${PAGE}${next}`)
      const later = said.filter(({ id }) => isLater(id, from))
      missed.push(...later)
      const [oldest] = inTime(later)
      // With 230 missed messages the pages bring 100, 100 and 30, and the third ends the loop.
      // With exactly 100, a second request brings none and `oldest` is undefined.
      if (!oldest || later.length < PAGE) break
      next = `&before=${oldest.id}`
    }
    return inTime(missed)
  }

  function catchUp(channel: string, from: string, isGroup: boolean): void {
    // Held before the work is queued, so that live messages coming meanwhile cannot move the mark
    // past what is still unread.
    const release = memory.hold(from)
    inOrder(channel, async () => {
      const missed = await readMissed(channel, from)
      const day = idAt(Date.now() - MAX_AGE_MS)
      const ownerId = bot.owner.id()
      // Only the owner's messages can be too old to be done. Those of others are taken at any age,
      // as they ask for nothing.
      const old = missed.filter(({ id, author }) => !isLater(id, day) && author.id === ownerId)
      // This already runs in the channel's queue. `take` therefore works directly when told
      // `isMissed`; queueing under the same key and waiting here would wait for itself.
      for (const message of missed) if (!old.includes(message)) await take(message, true, isGroup)
      // Another computer may have been there.
      const answered = new Set(
        missed.map(({ author, message_reference: to }) => author.id === own.id && to?.message_id),
      )
      // Of twelve such orders the latest eight are named.
      const left = old.filter(({ id }) => !answered.has(id)).slice(-MAX_NAMED)
      const messages = left.map((message) => `• ${wordsOf(message, own).slice(0, MAX_NAMED_CHARS) || '…'}`).join('\n')
      if (ownerId && left.length) await tell(ownerId, t('im.turn.tooOld', { messages }))
    })
      .then(release)
      .catch((error) => {
        log.info('what was said before is not known', { error: errorText(error) })
        // It may not be read at all; else the next connection tries it again.
        if (error instanceof DiscordError) release()
      })
  }

  return {
    take,
    /** A connection has begun that brings nothing of what was missed. */
    async begin({ id, username }: Pick<OwnNames, 'id' | 'username'>): Promise<void> {
      own = { id, username, roles }
      since = memory.heard()
      // The mark is read and held before `channelOf` is awaited. `catchUp` takes a hold of its own
      // before this one is released, so there is no gap between them.
      const from = since
      const ownerId = bot.owner.id()
      if (!ownerId) return
      const release = memory.hold(from)
      catchUp(await channelOf(ownerId), from, false)
      release()
    },
    /** A server with its channels, as it is at the beginning, or one that the bot has come to. */
    noteServer(server: Readonly<Record<string, unknown>>): void {
      // A role tagged with the bot's id is the bot's own, and a mention of it calls the bot like
      // its name does.
      for (const { id, tags } of recordsIn(server.roles)) if (recordOf(tags).bot_id === own.id) roles.add(String(id))
      const channels = [...recordsIn(server.channels), ...recordsIn(server.threads)]
      for (const channel of channels) noteChannelName(channel)
      // What was said before the bot came was not meant for it.
      const earliest = idAt(Math.max(Date.now() - MAX_AGE_MS, Date.parse(String(server.joined_at)) || 0))
      // The latest of three times wins: the mark, a day ago, and the joining. With a mark five
      // hours old and a bot that joined two hours ago, reading starts two hours back. A missing
      // joining date counts as 0 and never wins.
      const from = isLater(since, earliest) ? since : earliest
      // `last_message_id` tells without a request whether anything was said since, so quiet
      // channels are not asked about.
      const spoken = channels.flatMap(({ id, last_message_id }) => {
        const last = textOf(last_message_id)
        return last && isLater(last, from) ? [{ channel: String(id), last }] : []
      })
      // Newest first, so that the limit drops the channels that have been quiet longest.
      spoken.sort((one, other) => (isLater(one.last, other.last) ? -1 : 1))
      for (const { channel } of spoken.slice(0, MAX_MISSED_CHANNELS)) catchUp(channel, from, true)
    },
    noteChannelName,
  }

  function noteChannelName({ id, name }: Readonly<Record<string, unknown>>): void {
    if (textOf(name)) channelNames.set(String(id), `#${name}`)
  }
}

const inTime = (messages: readonly DiscordMessage[]): readonly DiscordMessage[] =>
  messages.toSorted((one, other) => (isLater(one.id, other.id) ? 1 : -1))
