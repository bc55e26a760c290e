import type { SlashCommand } from '@marnu/maker-shared/channels'
import { isSameCommand, readSlashCommand } from '@marnu/maker-shared/slashCommands'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'

/** Where in the message a command stands that is known there, so that the conversation can show it. */
export function calledCommand(
  text: string,
  commands: readonly SlashCommand[],
): Pick<PersistedUserContent, 'slashCommandRanges'> {
  const called = readSlashCommand(text)
  if (!called || !commands.some(({ name }) => isSameCommand(name, called.name))) return {}
  return { slashCommandRanges: [{ start: 0, end: called.name.length + 1 }] }
}
