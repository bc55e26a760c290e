import type { HostText } from '../../../foundation/types'

/** What the user can order in a chat, in the order of its menu. */
const CHAT_COMMANDS = [
  ...(['new', 'stop', 'sessions', 'projects', 'leave'] as const),
  ...(['agent', 'model', 'permission', 'help'] as const),
] as const

export type ChatCommand = (typeof CHAT_COMMANDS)[number]

/** In a group others read along: none of these shows anything of the user's. */
const IN_GROUPS: readonly ChatCommand[] = ['new', 'stop']

/** For the menu that platforms show beside the text. */
export const chatCommands = (t: HostText): readonly { readonly name: string; readonly description: string }[] =>
  CHAT_COMMANDS.map((name) => ({ name, description: t(`im.commands.${name}`) }))

/** Any other word behind a slash is plain text. Some platforms add the name of the bot. */
export function readCommand(
  text: string,
  isGroup: boolean,
): { readonly name: ChatCommand; readonly words: string } | undefined {
  const [, word, words = ''] = /^\/([a-z]{1,20})(?:@\w{1,64})?(?:\s(.*))?$/is.exec(text.trim()) ?? []
  const name = (isGroup ? IN_GROUPS : CHAT_COMMANDS).find((known) => known === word?.toLowerCase())
  return name && { name, words: words.trim() }
}
