/** Where the picture of an image line lies, or null when the line is none. */
export const imageSourceOf = (line: string): string | null => {
  const [, bracketed, plain] = /^\s*!\[[^\]]*\]\((?:<([^>]+)>|([^\s]+?))(?:\s+"[^"]*")?\)\s*$/.exec(line) ?? []
  return (bracketed?.trim() ?? plain) || null
}
