import path from 'node:path'

/** Whether the switch is there, with whatever follows it. */
export const hasFlag = (args: readonly string[], flag: string): boolean =>
  args.some((arg) => arg === flag || arg.startsWith(`${flag}=`))

/** The path given to a switch. The system may have put other switches between the two. Only the first one counts. */
export function findAbsolutePathAfterFlag(
  args: readonly string[],
  flag: string,
  { isAbsolute }: Pick<typeof path, 'isAbsolute'> = path,
): string | null {
  const at = args.findIndex((arg) => arg === flag || arg.startsWith(`${flag}=`))
  const found = args[at]
  if (found === undefined) return null
  const candidates = found === flag ? args.slice(at + 1) : [found.slice(flag.length + 1)]
  return candidates.map(unquote).find(isAbsolute) ?? null
}

function unquote(value: string): string {
  const text = value.trim()
  // Windows hands over "C:\" as C:" since the backslash escapes the quote.
  if (/^[a-z]:"$/i.test(text)) return `${text.slice(0, 2)}\\`
  return text.replace(/^"/, '').replace(/"$/, '')
}
