/*
 * Builds what the bot uses to write to Telegram: texts, streamed answers, cards and files.
 * Requests pass through `send`, which takes the connection of the moment, limits the time and
 * repeats after a rate limit. Markdown with a table is first tried as a rich message, other
 * Markdown goes as HTML, and as plain text if Telegram rejects the marks. Streamed answers and
 * card updates share `edit`, which changes a message by its id.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { hasTable } from '../core/plainTables'
import { groupOf } from '../groups'
import { growingMessage } from '../streaming'
import type { ImHost, RichOutput, SendPlace, StreamingTextHandle } from '../types'
import { type TelegramApi, TelegramApiError, type TelegramMessage } from './api'
import type { Buttons } from './buttons'
import { createFileSending } from './fileSending'
import { idOf, targetOf as placeFor, placeOf } from './messages'

const MAX_TEXT_CHARS = 3500
const SEND_MS = 60_000
const TYPING_MS = 4500
const MAX_RETRY_AFTER_S = 60

/** Does one request of Telegram's. */
export type Send = <T>(request: (api: TelegramApi, signal: AbortSignal) => Promise<T>) => Promise<T>

/** From the order to connect to its end. */
export interface Connection {
  readonly api: TelegramApi
  readonly signal: AbortSignal
}

interface OutgoingDeps {
  /** Throws while the bot has none. */
  readonly connection: () => Connection
  readonly buttons: Buttons
  readonly behavior: ImHost['behavior']
  readonly log: Logger
}

/** All that the bot writes. */
export function createOutgoing({ connection, buttons, behavior, log }: OutgoingDeps) {
  // Holds for all chats of this bot. Once a 404 has made it false, nothing here sets it back.
  let takesRichMessages = true

  /** Waits as long as Telegram asks for, while the connection is the same. */
  const send: Send = async (request) => {
    // Taken once for all attempts: when this connection ends, its signal also ends the pause
    // below, and nothing is repeated over a newer one.
    const { api, signal } = connection()
    for (let attempt = 1; ; attempt++) {
      try {
        return await request(api, AbortSignal.any([signal, AbortSignal.timeout(SEND_MS)]))
      } catch (error) {
        // Zero means that the error goes to the caller; only a 429 is repeated, with one second
        // where Telegram names none. With `retryAfter` 3 the pause is 3200 ms, with 61 the error
        // is thrown at once, and the fifth attempt is the last.
        const pause = error instanceof TelegramApiError && error.errorCode === 429 ? (error.retryAfter ?? 1) : 0
        if (!pause || pause > MAX_RETRY_AFTER_S || attempt === 5) throw error
        await wait(pause * 1000 + 200, undefined, { signal })
      }
    }
  }

  const call = <T>(method: string, params: object) => send((api, signal) => api.call<T>(method, params, signal))

  /** With a quotation of the message that is answered, if the user wants that there. */
  function targetOf(userId: string, place: SendPlace = {}) {
    const { replyQuoteDm, replyQuoteGroup } = behavior()
    const isQuoted = groupOf(userId) === undefined ? replyQuoteDm : replyQuoteGroup
    // The topic has to stay even without the quotation, or the message would land outside it:
    // `threadTs` '7' with `replyTo` '42:1' becomes `threadTs` '7' alone.
    return placeFor(userId, isQuoted ? place : { threadTs: place.threadTs })
  }

  function showTyping(userId: string): void {
    void call('sendChatAction', { ...targetOf(userId), action: 'typing' }).catch(() => {}) // it only comforts
  }

  /** Telegram refuses a message whole for one mark that it doesn't like. */
  async function sendHtml(method: string, params: object, html: string, plain: string): Promise<TelegramMessage> {
    const preview = { link_preview_options: { is_disabled: true } }
    try {
      return await call(method, { ...params, ...preview, text: html, parse_mode: 'HTML' })
    } catch (error) {
      if (!(error instanceof TelegramApiError) || error.errorCode !== 400) throw error
      // An edit that changes nothing counts as done. The object is empty, so no id may be read
      // from it.
      if (/not modified/i.test(error.message)) return {} as TelegramMessage
      log.info('a message goes without its marks', { error: error.message })
      return call(method, { ...params, ...preview, text: plain.slice(0, 4096) })
    }
  }

  /** Undefined where Telegram doesn't take it: then the few marks that every version knows have to do. */
  async function sendRich(userId: string, markdown: string, place?: SendPlace): Promise<TelegramMessage | undefined> {
    if (!takesRichMessages || !hasTable(markdown)) return undefined
    try {
      return await call('sendRichMessage', { ...targetOf(userId, place), rich_message: { markdown } })
    } catch (error) {
      if (!(error instanceof TelegramApiError) || error.errorCode >= 500) throw error
      // A 404 says that the method is unknown, so later texts don't try it. Other refusals below
      // 500 concern this text alone, which then goes as HTML.
      takesRichMessages = error.errorCode !== 404
      return undefined
    }
  }

  async function sendMarkdown(userId: string, markdown: string, place?: SendPlace) {
    const rich = await sendRich(userId, markdown, place)
    // A function, so that the Markdown reader is loaded only if no rich message went out.
    const html = async () => sendHtml('sendMessage', targetOf(userId, place), await htmlOf(markdown), markdown)
    return { messageId: idOf(rich ?? (await html())) }
  }

  const edit = async (messageId: string, markdown: string, more: object = {}) =>
    sendHtml('editMessageText', { ...placeOf(messageId), ...more }, await htmlOf(markdown), markdown)

  async function startStreamingText(userId: string, text: string, place?: SendPlace): Promise<StreamingTextHandle> {
    const { messageId } = await sendMarkdown(userId, text, place)
    // Telegram shows the typing for about five seconds, so it is renewed just before that. The
    // timer doesn't keep the process alive.
    const typing = setInterval(() => showTyping(userId), TYPING_MS).unref()
    const growing = growingMessage({
      ...{ messageId, text, log, onEnd: () => clearInterval(typing) },
      edit: (next) => edit(messageId, next),
    })
    const remove = async () => {
      // Closed before the deletion, since a later edit would aim at a message that is gone.
      growing.close()
      await call('deleteMessage', placeOf(messageId))
    }
    return {
      ...growing,
      remove,
      /** With a table the answer takes the place of the message that grew: that can only have the few marks. */
      async finalize(last) {
        const rich = await sendRich(userId, last, place).catch(() => undefined) // the growing one gets it
        if (!rich) return growing.finalize(last)
        // The whole answer already stands in the rich message, so a failed deletion is logged and
        // doesn't fail the answer.
        await remove().catch((error) =>
          log.info('the beginning of an answer stays beside it', { error: errorText(error) }),
        )
      },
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
    ...createFileSending(send, log),
    async sendInteractiveCard(userId, card, place) {
      const params = { ...targetOf(userId, place), reply_markup: buttons.keyboard(card) }
      const { escapeHtml, markdownToTelegramHtml } = await import('./markdownHtml')
      // The title is put into HTML as it is, so it must be escaped here; the body gets its HTML
      // from the converter.
      const html = [card.title && `<b>${escapeHtml(card.title)}</b>`, markdownToTelegramHtml(card.body ?? '')]
      const plain = [card.title, card.body].filter(Boolean).join('\n\n')
      return { messageId: idOf(await sendHtml('sendMessage', params, html.filter(Boolean).join('\n\n'), plain)) }
    },
    async updateInteractiveCard(messageId, card) {
      // Here the title is still Markdown and becomes bold in `edit`, together with the body.
      const title = card.title ? `**${card.title}**\n\n` : ''
      await edit(messageId, title + (card.body ?? ''), { reply_markup: buttons.keyboardAt(messageId, card) })
    },
    patchMarkdownCard: async (messageId, markdown) => void (await edit(messageId, markdown)),
  }

  return { output, connection, call, showTyping }
}

export type Outgoing = ReturnType<typeof createOutgoing>

/** What reads Markdown is large: a bot that only listens does without it. */
const htmlOf = async (markdown: string) => (await import('./markdownHtml')).markdownToTelegramHtml(markdown)
