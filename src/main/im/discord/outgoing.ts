/*
 * Sends and edits what the bot writes in Discord. New texts and cards go through `post`, which
 * finds the channel, offers the message to the present connection's answers, and only then posts
 * it with a nonce; files go their own way past both. `channels` and `doubtful` are shared by these
 * calls, bounded and kept in memory only. Message ids made here have the form `channel:id`, which
 * replies and edits take apart again.
 */
import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { Logger } from '../../foundation/types'
import { sendWholeFile } from '../files'
import { groupOf } from '../groups'
import { growingMessage } from '../streaming'
import type { RichOutput, SendPlace } from '../types'
import type { Answers } from './answers'
import { type createCards, MAX_DESCRIPTION_CHARS } from './cards'
import { type DiscordMessage, idOf } from './messages'
import { DiscordError, type DiscordRest } from './rest'

const MAX_TEXT_CHARS = 1900
const MAX_OUTBOUND_BYTES = 10 * 1024 * 1024
const MAX_DOUBTFUL = 100
const MAX_CHANNELS = 1000
/** Later the same words are another message. */
const SAME_MESSAGE_MS = 60_000

interface OutgoingDeps {
  readonly ask: DiscordRest
  readonly cards: ReturnType<typeof createCards>
  /** Those of the present connection. */
  readonly answers: () => Answers | undefined
  readonly log: Logger
}

/**
 * Tells `sendWholeFile` which failures are about size. The HTTP status 413 or one of the two codes
 * is enough; an error that isn't a `DiscordError`, such as a lost line, doesn't count.
 */
const isTooLarge = (error: unknown) =>
  error instanceof DiscordError && (error.status === 413 || [40005, 50045].includes(error.code))

/** All that the bot writes. */
export function createOutgoing({ ask, cards, answers, log }: OutgoingDeps) {
  /** Of each person the channel of the private chat. */
  const channels = new BoundedMap<string, string>(MAX_CHANNELS)
  /** Messages that may have arrived though sending them has failed. */
  const doubtful = new BoundedMap<string, { readonly nonce: string; readonly failedAt: number }>(MAX_DOUBTFUL)

  /** In a server each channel and each thread is a group of its own. */
  async function channelOf(userId: string): Promise<string> {
    // A group's id already names its channel, so only a person costs a request, and only until the
    // channel is in the map.
    const known = groupOf(userId) ?? channels.get(userId)
    if (known) return known
    const { id } = await ask<{ readonly id: string }>('POST', '/users/@me/channels', { recipient_id: userId })
    channels.set(userId, id)
    return id
  }

  async function post(userId: string, message: object, { replyTo }: SendPlace = {}) {
    const channel = await channelOf(userId)
    // If an answer has begun for `replyTo`, the message goes into it and nothing new is posted.
    // Without a connection `answers()` is undefined and the message is posted as usual.
    const begun = await answers()?.fill(channel, replyTo, message)
    if (begun) return { messageId: begun }
    // `replyTo` is `channel:id`, so "12:34" refers to message 34. If that message has been
    // deleted, Discord still sends this one, without the reference.
    const reference = replyTo && { message_id: replyTo.split(':')[1], fail_if_not_exists: false }
    const place = `/channels/${channel}/messages`
    const body = { ...message, allowed_mentions: { parse: [] }, ...(reference && { message_reference: reference }) }
    // The nonce stays out of the key: otherwise a repeat of the same words in the same channel
    // would never find its earlier failure.
    const key = JSON.stringify([place, body])
    // A post that failed 20 seconds ago is repeated with its old nonce; after 60 seconds or more
    // it gets a new one and may appear twice.
    const { nonce: known, failedAt = 0 } = doubtful.get(key) ?? {}
    doubtful.delete(key)
    // By the same one Discord answers with the first message, if that has arrived.
    const nonce = known && Date.now() - failedAt < SAME_MESSAGE_MS ? known : crypto.randomUUID().slice(0, 25)
    try {
      return noteSent(channel, await ask<DiscordMessage>('POST', place, { ...body, nonce, enforce_nonce: true }))
    } catch (error) {
      // Each failure is noted, since one after sending may hide a message that arrived. A repeat
      // that fails too starts the minute again.
      doubtful.set(key, { nonce, failedAt: Date.now() })
      throw error
    }
  }

  function noteSent(channel_id: string, { id }: DiscordMessage) {
    answers()?.noteSent(channel_id, id)
    return { messageId: idOf({ channel_id, id }) }
  }

  // Turns "12:34" into the path `/channels/12/messages/34`.
  const edit = (messageId: string, message: object) =>
    ask('PATCH', `/channels/${messageId.replace(':', '/messages/')}`, message)
  // Discord takes at most 2000 characters and no empty text, hence the cut and the dots.
  const asText = (text: string) => ({ content: text.slice(0, 2000) || '…' })

  const output: RichOutput = {
    kind: 'rich-card',
    maxTextChars: MAX_TEXT_CHARS,
    maxCardChars: MAX_DESCRIPTION_CHARS,
    hasNoTables: true,
    sendText: (userId, text, place) => post(userId, asText(text), place),
    sendMarkdownText: (userId, markdown, place) => post(userId, asText(markdown), place),
    async startStreamingText(userId, text, place) {
      // While an answer grows its end matters: of 3000 characters the last 1990 are shown after
      // the dots.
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
      // The id is known here, so the new card is remembered before the edit goes out, and also if
      // that fails.
      cards.remember(messageId, card)
      await edit(messageId, cards.message(card, messageId))
    },
    patchMarkdownCard: async (messageId, markdown) => void (await edit(messageId, asText(markdown))),
    sendFile: (userId, absPath, { name: fileName = path.basename(absPath) } = {}) =>
      sendWholeFile({ absPath, maxBytes: MAX_OUTBOUND_BYTES, log, isTooLarge }, async (bytes) => {
        // Id 0 in the JSON and `files[0]` belong together: Discord pairs them by that number.
        const form = new FormData()
        form.set('payload_json', JSON.stringify({ attachments: [{ id: 0, filename: fileName }] }))
        form.set('files[0]', new Blob([bytes]), fileName)
        const channel = await channelOf(userId)
        return noteSent(channel, await ask<DiscordMessage>('POST', `/channels/${channel}/messages`, form))
      }),
  }
  return { output, channelOf, noteChannel: (userId: string, channel: string) => void channels.set(userId, channel) }
}
