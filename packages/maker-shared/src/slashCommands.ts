export interface CalledCommand {
  readonly name: string
  /** What stands behind the name. */
  readonly args: string
}

/** A message that begins with the name of a command. The slashes of a path make it none. */
export function readSlashCommand(text: string): CalledCommand | null {
  const [, name, args = ''] = /^\/([^\s/]+)(?:\s+([\s\S]*))?$/.exec(text.trim()) ?? []
  return name === undefined ? null : { name, args }
}

/** "pi install npm:x" is meant like "/pi install npm:x". More words behind it could be a sentence. */
const TERMINAL_COMMAND =
  /^(pi)[ \t]+((?:install|add|update|remove|uninstall)[ \t]+(?:[^\s"']+|"[^"\n]+"|'[^'\n]+')|list|update)$/

/** A command, also as one would type it in a terminal. */
export function readTypedCommand(text: string): CalledCommand | null {
  const [, name, args = ''] = TERMINAL_COMMAND.exec(text.trim()) ?? []
  return name === undefined ? readSlashCommand(text) : { name, args }
}

/** Names of commands don't care for upper and lower case. */
export const isSameCommand = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()
