import { readCommand } from '../core/commands'
import { groupOf, textForBot as textForNames } from '../groups'
import type { AnsweredMessage } from '../messageParts'
import type { GroupMessage, SendPlace } from '../types'
import type { TelegramMessage, TelegramUser } from './api'

export const isGroupChat = ({ chat }: TelegramMessage): boolean => chat.type === 'group' || chat.type === 'supergroup'

export const idOf = ({ chat, message_id }: Pick<TelegramMessage, 'chat' | 'message_id'>): string =>
  `${chat.id}:${message_id}`

/** As Telegram wants it in requests. */
export function placeOf(messageId: string): object {
  const [chat_id, id] = messageId.split(':')
  return { chat_id, message_id: Number(id) }
}

/** Where something new is to stand, as Telegram wants it. */
export const targetOf = (userId: string, { threadTs, replyTo }: SendPlace = {}) => ({
  chat_id: groupOf(userId) ?? userId,
  ...(threadTs && { message_thread_id: Number(threadTs) }),
  ...(replyTo && {
    reply_parameters: { message_id: Number(replyTo.split(':')[1]), allow_sending_without_reply: true },
  }),
})

/** Its topic; empty for the chat. */
export const threadOf = ({ is_topic_message, message_thread_id }: TelegramMessage): string =>
  is_topic_message ? String(message_thread_id ?? '') : ''

/** Of a text that is too long for one message, apps send at least half a message full at once. */
const MIN_CUT_CHARS = 2048
/** Between two parts of it. */
const MAX_CUT_PAUSE_S = 3

const isCutOff = ({ text = '', forward_origin }: TelegramMessage) => text.length >= MIN_CUT_CHARS && !forward_origin

/** More of the same may come with the next messages: of an album, or of a long text. */
export const mayGoOn = (message: TelegramMessage): boolean => message.media_group_id !== undefined || isCutOff(message)

/** Whether two messages of one person, one right after the other, were one when they were sent. */
export function belongTogether(first: TelegramMessage, next: TelegramMessage): boolean {
  if (first.media_group_id !== undefined) return first.media_group_id === next.media_group_id
  const isOrder = readCommand(next.text ?? '', false) !== undefined
  const { text, forward_origin, reply_to_message: answered } = next
  const isText = text !== undefined && !forward_origin
  const isAnswer = answered !== undefined && answered.message_id !== first.reply_to_message?.message_id
  return isCutOff(first) && isText && !isAnswer && !isOrder && next.date - first.date <= MAX_CUT_PAUSE_S
}

export const wordsOf = (parts: readonly TelegramMessage[]): string =>
  parts
    .map((part) => part.text ?? part.caption ?? '')
    .filter(Boolean)
    .join('\n')

export const displayNameOf = ({ first_name, last_name }: Pick<TelegramUser, 'first_name' | 'last_name'>): string =>
  [first_name, last_name].filter(Boolean).join(' ')

export function groupMessageOf(message: TelegramMessage): GroupMessage {
  const { chat, from, date, document, photo, video, video_note, audio, voice } = message
  const fileNames = [
    ...(document?.file_name ? [document.file_name] : []),
    ...(photo ? ['photo'] : []),
    ...(video ? [video.file_name ?? 'video'] : []),
    ...(video_note ? ['video note'] : []),
    ...(audio ? [audio.file_name ?? 'audio'] : []),
    ...(voice ? ['voice message'] : []),
  ]
  return {
    ...{ chatId: String(chat.id), threadId: threadOf(message), messageId: idOf(message), fileNames },
    ...(chat.title && { chatName: chat.title }),
    ...(from && { authorId: String(from.id) }),
    ...{ author: from ? displayNameOf(from) : '', isBot: from?.is_bot ?? false },
    ...{ text: wordsOf([message]), sentAt: date * 1000 },
  }
}

/** The message that this one answers, unless the platform forbids to keep it. */
export function answeredOf(message: TelegramMessage): AnsweredMessage | undefined {
  const { reply_to_message: reply, has_protected_content: isProtected } = message
  if (!reply || isProtected || reply.has_protected_content) return undefined
  const { from, chat, photo, document, audio, voice, video, video_note, sticker } = reply
  const file = document ?? audio
  const wordless =
    (photo && '[图片]') ||
    (file && `[文件: ${file.file_name ?? 'document'}]`) ||
    (voice && '[语音消息]') ||
    ((video ?? video_note) && '[视频]') ||
    (sticker && `[贴纸${sticker.emoji ? ` ${sticker.emoji}` : ''}]`)
  const text = wordsOf([reply]) || wordless
  const author = from ? displayNameOf(from) : (chat.title ?? '')
  return text ? { messageId: idOf(reply), author, isBot: from?.is_bot ?? false, text } : undefined
}

export interface BotNames {
  readonly username: string | undefined
  readonly firstName: string
  readonly botId: string
}

/** What a message in a group says to the bot. Undefined where the bot isn't meant. */
export const textForBot = (
  parts: readonly TelegramMessage[],
  { username = '', firstName, botId }: BotNames,
): string | undefined =>
  textForNames(wordsOf(parts), [username, firstName], String(parts[0]?.reply_to_message?.from?.id) === botId)
