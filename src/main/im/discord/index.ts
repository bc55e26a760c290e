/*
 * Joins the parts of the Discord connector and decides which of them gets each gateway event.
 * `run` serves one set of credentials: it builds the memory, the answers, the incoming side and
 * the gateway, and lends its REST client to `request`, through which the longer-lived output and
 * the button presses reach Discord. Cards and the queue outlive a run. What a run learns about the
 * bot's name, its rights and other computers is kept outside it for `describe`.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { type Credentials, createBot, type Link } from '../bot'
import { groupUserId } from '../groups'
import { keepUp } from '../socket'
import type { ImConnector, ImEvents, ImHost } from '../types'
import { type Answers, createAnswers } from './answers'
import { createCards } from './cards'
import { createGateway } from './gateway'
import { createIncoming } from './incoming'
import { openMemory } from './memory'
import { type DiscordMessage, idOf } from './messages'
import { createOutgoing } from './outgoing'
import { createDiscordRest, DiscordError, type DiscordRest } from './rest'

/** Somebody else has answered the press. */
const ALREADY_ANSWERED = 40060
/** The computer that has sent a card answers its presses first. */
const FOREIGN_CARD_MS = 700
const END_MARKS: readonly string[] = ['👍', '👎', '🤷']
/** Then the last words of an answer are there, if there are such. */
const LAST_WORDS_MS = 10_000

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

/** The user's own Discord bot, reached in private chats and called in servers. */
export function createDiscordConnector(host: ImHost, events: ImEvents): ImConnector {
  const { t, log } = host
  const cards = createCards()
  const inOrder = createKeyedQueue()
  // Before the first run each request fails with this error. `ask` looks `request` up at every
  // call, so the output made once below uses the client of the latest run.
  let request: DiscordRest = () => Promise.reject(new Error('the bot is not connected'))
  const ask: DiscordRest = (...given) => request(...given)
  let answers: Answers | undefined
  let name: string | undefined
  let isUsedElsewhere = false
  let canRead = true
  const { output, channelOf, noteChannel } = createOutgoing({ ask, cards, answers: () => answers, log })
  const bot = createBot(host, events, {
    parse({ token = '' }) {
      // Checked by form alone, before any request: three parts joined by dots. Whether Discord
      // accepts the token is found out in `verify`.
      if (!/^[\w-]{20,40}\.[\w-]{4,10}\.[\w-]{20,60}$/.test(token))
        throwIpcError('INVALID_PARAMS', t('im.failure.tokenForm'))
      return { token }
    },
    // The first part of a token is the id of its application.
    botIdOf: ({ token = '' }) => Buffer.from(token.split('.')[0] ?? '', 'base64').toString(),
    // Uses a client of its own with a limit of 20 seconds, so trying a token does not touch the
    // `request` of a bot that is running.
    async verify({ token = '' }) {
      await createDiscordRest(host, token, timeLimit(20_000))('GET', '/users/@me')
    },
    run,
    tell: (userId, text) => output.sendText(userId, text),
  })

  async function run({ token = '' }: Credentials, { signal, ...link }: Link): Promise<void> {
    const own = createDiscordRest(host, token, signal)
    request = own
    // Both findings belong to the last run; other credentials or a changed setting may prove them
    // wrong.
    isUsedElsewhere = false
    canRead = true
    // Known only when the gateway is ready. The answers are built earlier and so get a function
    // that reads it at the time of use.
    let ownId = ''
    const memory = openMemory(host, signal)
    const started = createAnswers({ ask: own, memory, signal, ownId: () => ownId, onOthers: noteOthers, t })
    answers = started
    const incoming = createIncoming({
      ...{ host, events, bot, ask: own, memory, answers: started, inOrder, channelOf, noteChannel },
      tell: (userId, text) => output.sendText(userId, text),
    })
    // Made once for the run, while `keepUp` may call `connect` again and again. The session lives
    // inside it, and making it anew each time would lose what could be resumed.
    const connect = createGateway(host, token, own, {
      ready(user) {
        ownId = user.id
        name = user.username
        // Not awaited, yet `begin` sets the bot's id and the mark before its first pause, so the
        // events that follow already find them.
        incoming
          .begin(user)
          .catch((error) => log.info('what was written before is not known', { error: errorText(error) }))
      },
      mayNotRead() {
        canRead = false
        events.onChange()
      },
      dispatch(type, data) {
        if (type === 'MESSAGE_CREATE') void incoming.take(data as unknown as DiscordMessage)
        else if (type === 'INTERACTION_CREATE') press(data as unknown as Interaction)
        else if (type === 'GUILD_CREATE') incoming.noteServer(data)
        else if (/^(?:CHANNEL|THREAD)_(?:CREATE|UPDATE)$/.test(type)) incoming.noteChannelName(data)
      },
    })
    await keepUp({
      ...{ host, signal, onPause: link.connecting },
      connect: (noteConnected) =>
        connect(signal, () => {
          noteConnected()
          link.connected()
        }),
    })
  }

  function noteOthers(): void {
    // A change is announced the first time only, however many orders or presses show another
    // computer.
    if (isUsedElsewhere) return
    isUsedElsewhere = true
    events.onChange()
  }

  /** Discord wants an answer within three seconds, whatever the press brings about. */
  function press(interaction: Interaction): void {
    const { id, token, type, data, message, guild_id } = interaction
    // In private chats Discord names the presser in `user`, in servers inside `member`.
    const userId = interaction.user?.id ?? interaction.member?.user?.id ?? ''
    if (type !== 3 || !message) return
    const answer = (body: object) => ask('POST', `/interactions/${id}/${token}/callback`, body)
    const act = async () => {
      const messageId = idOf(message)
      // A card this app has not shown may belong to another computer, which gets a head start. If
      // it answers in that time, the answer below fails as already given and `noteOthers` is told.
      // If nobody does, for instance after a restart, this one goes on, and small meanings can
      // still be decoded.
      if (!cards.isKnown(messageId)) await wait(FOREIGN_CARD_MS)
      const pressed = cards.decode(data?.custom_id ?? '')
      // The press of somebody else is acknowledged too, or Discord would show it as failed, but it
      // leads to nothing.
      if (!bot.owner.isOwner(userId)) return answer({ type: 6 })
      const turned = pressed && cards.turn(messageId, pressed)
      // Two cases have expired: a reference that is no longer stored, and a page button whose card
      // is forgotten. An ordinary button leaves `turned` undefined and goes on.
      if (!pressed || (turned && !turned.card)) {
        return answer({ type: 4, data: { content: t('im.question.expired'), flags: 64 } })
      }
      if (turned?.card) return answer({ type: 7, data: cards.message(turned.card, messageId) })
      // The acknowledgement comes first for two reasons: the action may take longer than Discord
      // waits, and if another computer was quicker this throws, so the action is not done twice.
      await answer({ type: 6 })
      // In a server the press counts for the whole channel, under the same id as the orders given
      // there, such as `group:72`.
      const senderId = guild_id ? groupUserId(message.channel_id) : userId
      await events.onCardAction({
        ...{ channelName: 'discord', senderId, chatId: message.channel_id, messageId, pressId: id, ...pressed },
      })
    }
    act().catch((error) => {
      if (error instanceof DiscordError && error.code === ALREADY_ANSWERED) noteOthers()
      else log.warn('a press in Discord came to nothing', { error: errorText(error) })
    })
  }

  const placeOf = (messageId: string, emoji: string) =>
    `/channels/${messageId.replace(':', '/messages/')}/reactions/${encodeURIComponent(emoji)}/@me`
  return {
    ...bot.common,
    channel: 'discord',
    output,
    describe: () => ({
      ...(name && { name }),
      ...bot.describeOwner(),
      ...(!canRead && { hint: 'message-content' as const }),
      ...(isUsedElsewhere && { hint: 'used-elsewhere' as const }),
    }),
    async remove() {
      await bot.common.remove()
      host.notes.write('')
    },
    // Without a run so far there are no answers, and the call does nothing.
    expectAnswer: (messageId) => answers?.expect(messageId),
    async reactToMessage(messageId, emoji) {
      // `close` is taken now, so that after the delay it still belongs to the answers of this run,
      // even if another has begun. The timer does not keep the app from ending.
      const { close } = answers ?? {}
      // An order that was taken back has no last words.
      if (END_MARKS.includes(emoji)) setTimeout(() => void close?.(messageId, emoji), LAST_WORDS_MS).unref()
      await ask('PUT', placeOf(messageId, emoji))
      return emoji
    },
    removeMessageReaction: async (messageId, emoji) => void (await ask('DELETE', placeOf(messageId, emoji))),
  }
}
