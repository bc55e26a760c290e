/** The arguments that are no options, without the values of the options that take one. */
export function positionals(args: readonly string[], valueFlags: ReadonlySet<string> = new Set()): readonly string[] {
  const found: string[] = []
  for (let i = 0; i < args.length; i++) {
    const argument = args[i] ?? ''
    if (argument === '--') return [...found, ...args.slice(i + 1)]
    if (valueFlags.has(argument)) i++
    else if (!argument.startsWith('-') || argument === '-') found.push(argument)
  }
  return found
}

/** The first positional and what follows it. */
export function cliSubcommand(
  args: readonly string[],
  valueFlags: ReadonlySet<string> = new Set(),
): { readonly name: string; readonly args: readonly string[] } | undefined {
  for (let i = 0; i < args.length; i++) {
    const argument = args[i] ?? ''
    if (valueFlags.has(argument)) i++
    else if (!argument.startsWith('-')) return { name: argument, args: args.slice(i + 1) }
  }
  return undefined
}

/** The value of an option, from the next argument or after "=". */
export function readCliOptionValue(args: readonly string[], short: string, long: string): string | undefined {
  for (const [i, argument] of args.entries()) {
    if (argument === short || argument === long) return args[i + 1]
    if (argument.startsWith(`${long}=`)) return argument.slice(long.length + 1)
  }
  return undefined
}

export function isVersionRequest(args: readonly string[]): boolean {
  return args.length === 1 && ['-v', '-V', '--version', '-version', 'version'].includes(args[0] ?? '')
}

export function hasOption(args: readonly string[], ...names: readonly string[]): boolean {
  return args.some((argument) => names.some((name) => argument === name || argument.startsWith(`${name}=`)))
}
