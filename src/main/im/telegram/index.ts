/*
 * Connects the user's own Telegram bot to the app. The bot core checks the credentials and starts
 * a run, which sets the connection, learns the bot's names, reopens the inbox and then polls.
 * Updates go from polling to the inbox and from there to the incoming handler, while replies leave
 * through the outgoing part. All of them share the connection and the names held in this closure,
 * so they are passed as functions that read the current value.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../../foundation/errorCode'
import { type Credentials, createBot, type Link } from '../bot'
import { chatCommands } from '../core/commands'
import type { ImConnector, ImEvents, ImHost } from '../types'
import { createTelegramApiClient, TelegramApiError, type TelegramUser } from './api'
import { createButtons } from './buttons'
import { openInbox } from './inbox'
import { createIncoming } from './incoming'
import { placeOf } from './messages'
import { type Connection, createOutgoing } from './outgoing'
import { pollUpdates } from './polling'
import { isEnd, pickReaction } from './reactions'

/** The user's own Telegram bot. */
export function createTelegramConnector(host: ImHost, events: ImEvents): ImConnector {
  const { network, notes, t, log } = host
  const buttons = createButtons()
  let connection: Connection | undefined
  let username: string | undefined
  let firstName = ''
  // True until Telegram says otherwise, so that no hint appears before the first answer.
  let canFollowGroups = true
  let isUsedElsewhere = false
  const tokenOf = ({ token = '' }: Credentials) => token
  const bot = createBot(host, events, {
    parse({ token = '' }) {
      // Digits, a colon and the secret part. The bot's id is later read from the digits before the
      // colon.
      if (!/^\d{5,20}:[\w-]{20,100}$/.test(token)) throwIpcError('INVALID_PARAMS', t('im.failure.tokenForm'))
      return { token }
    },
    botIdOf: (credentials) => tokenOf(credentials).split(':')[0] ?? '',
    async verify(credentials) {
      // A client of its own, since credentials are checked without needing a running connection.
      const client = createTelegramApiClient(tokenOf(credentials), network.fetch)
      try {
        await client.call('getMe', {}, AbortSignal.timeout(20_000))
      } catch (error) {
        // An API error means that Telegram has answered and refused; anything else means it wasn't
        // reached.
        const isRefused = error instanceof TelegramApiError
        throwIpcError('INVALID_PARAMS', t(isRefused ? 'im.failure.token' : 'im.failure.unreachable'))
      }
    },
    run,
    // output is declared further down, so it may be read only when this is called, not while the
    // bot is being created.
    tell: (userId, text) => output.sendText(userId, text),
  })
  const outgoing = createOutgoing({ connection: requireConnection, buttons, behavior: host.behavior, log })
  const { output, call } = outgoing
  const incoming = createIncoming({
    ...{ host, events, bot, buttons, outgoing, onNewOwner: showCommands },
    names: () => ({ username, firstName, botId: bot.common.botContextId() }),
  })

  function requireConnection(): Connection {
    if (!connection) throw new Error('the bot is not connected')
    return connection
  }

  async function run(credentials: Credentials, link: Link): Promise<void> {
    const { signal } = link
    const client = createTelegramApiClient(tokenOf(credentials), network.fetch)
    // Must come before the inbox opens: that starts leftover messages at once, and handling them
    // needs the connection.
    connection = { api: client, signal }
    // A bot with a webhook answers no questions.
    await client.call('deleteWebhook', {}, signal).catch(() => {}) // the first poll tells what is wrong
    const me = await client.call<TelegramUser>('getMe', {}, signal).catch(() => undefined) // as above
    // If getMe fails, the names of an earlier run stay in use.
    username = me?.username ?? username
    firstName = me?.first_name ?? firstName
    canFollowGroups = me?.can_read_all_group_messages ?? true
    showCommands()
    const botId = bot.common.botContextId()
    const inbox = openInbox({ notes, log, botId, signal, handle: incoming.handle, onGivenUp: incoming.giveUp })
    // Polling starts at the inbox's stored offset and hands new updates to its add method, which
    // writes them down before it starts work on them.
    await pollUpdates({
      ...{ api: client, signal, offset: inbox.offset, host, keep: inbox.add },
      onState(state, error) {
        if (error) log.info('Telegram does not answer as it should', { state, error: errorText(error) })
        // Any other state clears it, so the hint goes away by itself.
        isUsedElsewhere = state === 'used-elsewhere'
        if (state === 'polling') link.connected()
        else if (state === 'token') link.failed(t('im.failure.token'))
        else if (state === 'used-elsewhere') link.failed(t('im.failure.usedElsewhere'))
        else link.connecting()
      },
    })
    // The run ends only when the messages at work have settled.
    await inbox.close()
  }

  /** Beside the text, in the owner's chat alone. */
  function showCommands(): void {
    const ownerId = bot.owner.id()
    // Before there is an owner this does nothing; the incoming handler calls it again once
    // somebody has become one.
    if (!connection || !ownerId) return
    const { api, signal } = connection
    const commands = chatCommands(t).map(({ name: command, description }) => ({ command, description }))
    // In a private chat the chat's id equals the user's id.
    const scope = { type: 'chat', chat_id: Number(ownerId) }
    api.call('setMyCommands', { commands, scope }, signal).catch((error) => {
      log.info('the chat has no menu of commands', { error: errorText(error) })
    })
  }

  return {
    ...bot.common,
    // Spreading would freeze what it was at first.
    channel: 'telegram',
    output,
    // The later spread wins: when both hints apply, 'used-elsewhere' is shown.
    describe: () => ({
      ...(username && { name: `@${username}` }),
      ...bot.describeOwner(),
      ...(!canFollowGroups && { hint: 'group-privacy' as const }),
      ...(isUsedElsewhere && { hint: 'used-elsewhere' as const }),
    }),
    // Resolves to the emoji that was really set, or to null when none was wanted.
    async reactToMessage(messageId, emoji) {
      const { emojiReactions } = host.behavior()
      if (emojiReactions === 'off' || incoming.isUncalled(messageId)) return null
      const react = async (shown: string) => {
        const reaction = [{ type: 'emoji', emoji: shown }]
        // The size depends on the requested emoji, not on the one picked in its place.
        await call('setMessageReaction', { ...placeOf(messageId), reaction, ...(isEnd(emoji) && { is_big: true }) })
        return shown
      }
      const picked = emojiReactions === 'expressive' ? pickReaction(emoji) : emoji
      // A group may allow only some of them.
      return react(picked).catch((error) => {
        // Falls back once to the plain emoji, and only if another one was refused.
        if (picked !== emoji && error instanceof TelegramApiError && error.errorCode === 400) return react(emoji)
        throw error
      })
    },
    // The next one takes its place.
    removeMessageReaction: async () => {},
  }
}
