import { textForBot as textForNames } from '../groups'
import type { GroupMessage, SentFile } from '../types'
import { timeOf } from './ids'

export interface DiscordFile {
  readonly url: string
  readonly filename: string
  readonly size: number
  readonly content_type?: string
}

interface DiscordUser {
  readonly id: string
  readonly username: string
  readonly global_name?: string | null
  readonly bot?: boolean
}

export interface DiscordMessage {
  readonly id: string
  readonly channel_id: string
  readonly guild_id?: string
  readonly type?: number
  readonly content: string
  readonly author: DiscordUser
  readonly member?: { readonly nick?: string | null }
  readonly mentions?: readonly DiscordUser[]
  readonly attachments?: readonly DiscordFile[]
  readonly components?: readonly { readonly components?: readonly { readonly custom_id?: string }[] }[]
  readonly message_reference?: { readonly message_id?: string }
  readonly referenced_message?: DiscordMessage | null
  readonly message_snapshots?: readonly { readonly message?: Partial<DiscordMessage> }[]
}

/** The bot, as messages name it. */
export interface OwnNames {
  readonly id: string
  readonly username: string
  /** In each server it also has a role of its own, and people choose that by mistake. */
  readonly roles: ReadonlySet<string>
}

/** Somebody has said something. All else tells of pins, new members and the like. */
export const isSaid = ({ id, type = 0 }: DiscordMessage): boolean =>
  /^\d{1,20}$/.test(id) && (type === 0 || type === 19)

export const idOf = ({ channel_id, id }: Pick<DiscordMessage, 'channel_id' | 'id'>): string => `${channel_id}:${id}`

export const nameOf = ({ author, member }: Pick<DiscordMessage, 'author' | 'member'>): string =>
  member?.nick || author.global_name || author.username

/** With names in place of their ids. */
export function wordsOf({ content, mentions = [] }: DiscordMessage, own: OwnNames): string {
  return content.replace(/<@[!&]?(\d{1,20})>/g, (mark, id: string) => {
    const isOwn = id === own.id || own.roles.has(id)
    const name = isOwn ? own.username : mentions.find((one) => one.id === id)?.username
    return name ? `@${name}` : mark
  })
}

/** What a message in a server says to the bot. Undefined where the bot isn't meant. */
export const textForBot = (message: DiscordMessage, own: OwnNames): string | undefined =>
  textForNames(wordsOf(message, own), [own.username], message.referenced_message?.author.id === own.id)

export function groupMessageOf(message: DiscordMessage, own: OwnNames, files: readonly SentFile[]): GroupMessage {
  const { id, channel_id: chatId, author } = message
  return {
    ...{ chatId, threadId: '', messageId: idOf(message), author: nameOf(message), authorId: author.id },
    ...{ isBot: author.bot ?? false, text: wordsOf(message, own), sentAt: timeOf(id) },
    ...{ files, fileNames: files.map(({ name }) => name) },
  }
}
