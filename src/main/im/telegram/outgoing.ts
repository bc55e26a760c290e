import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { readOutgoing } from '../files'
import { groupOf } from '../groups'
import { pictureTypeOf } from '../pictureType'
import { growingMessage } from '../streaming'
import type { FileSendResult, RichOutput, SendPlace, StreamingTextHandle } from '../types'
import { type TelegramApi, TelegramApiError, type TelegramMessage } from './api'
import type { Buttons } from './buttons'
import { escapeHtml, markdownToTelegramHtml } from './markdownHtml'
import { idOf, placeOf } from './messages'

const MAX_TEXT_CHARS = 3500
const MAX_OUTBOUND_BYTES = 50 * 1024 * 1024
const MAX_PHOTO_BYTES = 10 * 1024 * 1024
const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const SEND_MS = 60_000
const TYPING_MS = 4500
const MAX_RETRY_AFTER_S = 60

/** From the order to connect to its end. */
export interface Connection {
  readonly api: TelegramApi
  readonly signal: AbortSignal
}

interface OutgoingDeps {
  /** Throws while the bot has none. */
  readonly connection: () => Connection
  readonly buttons: Buttons
  readonly log: Logger
}

/** All that the bot writes. */
export function createOutgoing({ connection, buttons, log }: OutgoingDeps) {
  /** Waits as long as Telegram asks for, while the connection is the same. */
  async function send<T>(request: (api: TelegramApi, signal: AbortSignal) => Promise<T>): Promise<T> {
    const { api, signal } = connection()
    for (let attempt = 1; ; attempt++) {
      try {
        return await request(api, AbortSignal.any([signal, AbortSignal.timeout(SEND_MS)]))
      } catch (error) {
        const pause = error instanceof TelegramApiError && error.errorCode === 429 ? (error.retryAfter ?? 1) : 0
        if (!pause || pause > MAX_RETRY_AFTER_S || attempt === 5) throw error
        await wait(pause * 1000 + 200, undefined, { signal })
      }
    }
  }

  const call = <T>(method: string, params: object) => send((api, signal) => api.call<T>(method, params, signal))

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
    const typing = setInterval(() => showTyping(userId), TYPING_MS).unref()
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
    const isPhoto = PHOTO_TYPES.includes(pictureTypeOf(file.bytes) ?? '') && file.bytes.length <= MAX_PHOTO_BYTES
    const bytes = new Blob([file.bytes])
    const upload = (kind: 'photo' | 'document') => {
      const form = new FormData()
      for (const [key, value] of Object.entries(targetOf(userId, place))) {
        form.set(key, typeof value === 'object' ? JSON.stringify(value) : String(value))
      }
      form.set(kind, bytes, fileName)
      const method = kind === 'photo' ? 'sendPhoto' : 'sendDocument'
      return send((api, signal) => api.callForm<TelegramMessage>(method, form, signal))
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

  return { output, connection, call, showTyping }
}

export type Outgoing = ReturnType<typeof createOutgoing>

const targetOf = (userId: string, { threadTs, replyTo }: SendPlace = {}) => ({
  chat_id: groupOf(userId) ?? userId,
  ...(threadTs && { message_thread_id: Number(threadTs) }),
  ...(replyTo && {
    reply_parameters: { message_id: Number(replyTo.split(':')[1]), allow_sending_without_reply: true },
  }),
})
