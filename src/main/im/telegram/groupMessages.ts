/*
 * Describes a group message in the app's own terms and finds out whether a text is meant for the
 * bot. A text is meant for it when it mentions the username or the first name, begins with either,
 * or replies to one of the bot's messages. The name is cut out of what is passed on.
 */
import type { GroupMessage } from '../types'
import type { TelegramMessage, TelegramUser } from './api'

export const displayNameOf = ({ first_name, last_name }: Pick<TelegramUser, 'first_name' | 'last_name'>): string =>
  [first_name, last_name].filter(Boolean).join(' ')

/**
 * The chat id is part of the message id because Telegram numbers messages per chat. Its dates are
 * in seconds, hence the factor 1000.
 */
export function groupMessageOf(message: TelegramMessage, threadId: string): GroupMessage {
  const { chat, from, text, caption, date, message_id, document, photo, video, video_note, audio, voice } = message
  const fileNames = [
    ...(document?.file_name ? [document.file_name] : []),
    ...(photo ? ['photo'] : []),
    ...(video ? [video.file_name ?? 'video'] : []),
    ...(video_note ? ['video note'] : []),
    ...(audio ? [audio.file_name ?? 'audio'] : []),
    ...(voice ? ['voice message'] : []),
  ]
  return {
    ...{ chatId: String(chat.id), threadId, messageId: `${chat.id}:${message_id}`, fileNames, sentAt: date * 1000 },
    ...(chat.title && { chatName: chat.title }),
    ...{ author: from ? displayNameOf(from) : '', isBot: from?.is_bot ?? false, text: text ?? caption ?? '' },
  }
}

interface BotNames {
  readonly username: string | undefined
  readonly firstName: string
  readonly botId: string
}

/** What a message in a group says to the bot, without its name. Undefined where the bot isn't meant. */
export function textForBot(
  { reply_to_message }: TelegramMessage,
  text: string,
  { username, firstName, botId }: BotNames,
): string | undefined {
  const byName = (username && matchNameSummon(text, username)) ?? matchNameSummon(text, firstName)
  return byName ?? (String(reply_to_message?.from?.id) === botId ? text : undefined)
}

const SEPARATOR = '[\\s,，。:：、!！?？~〜]'

/** "@name" anywhere, or the name at the beginning. Letters count alike in both cases. */
export function matchNameSummon(text: string, name: string): string | undefined {
  const literal = name.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  // An empty name would otherwise match a lone "@".
  if (name.trim().length < 2) return undefined
  const tidy = (rest: string) => rest.replace(/[ \t]{2,}/g, ' ').trim()
  const mentioned = text.replace(new RegExp(`@${literal}(?!\\w)`, 'gi'), ' ')
  if (mentioned !== text) return tidy(mentioned)
  const trimmed = text.trimStart()
  // "Ada, help" gives "help", while "Adam, help" doesn't match.
  const [whole] = new RegExp(`^${literal}(?=$|${SEPARATOR})`, 'i').exec(trimmed) ?? []
  return whole === undefined ? undefined : tidy(trimmed.slice(whole.length).replace(new RegExp(`^${SEPARATOR}+`), ''))
}
