/** One word for the shell of the system, whatever stands in it. */
export const quoteForShell = (text: string, isWindows: boolean) =>
  isWindows ? `"${text}"` : `'${text.replaceAll("'", `'\\''`)}'`
