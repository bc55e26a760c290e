/** At most so many code units; never ends inside a character of two. */
export function clip(text: string, length: number): string {
  if (text.length <= length) return text
  const cut = text.slice(0, Math.max(0, length))
  return /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut
}

/** Keeps a name or a message on its line. */
export const inline = (text: string): string => clip(text.replace(/[\s`]+/g, ' ').trim(), 1000)

/** A text from elsewhere, in which no tag of this name begins or ends. */
export function enclosed(tag: string, text: string): string {
  const safe = text.replace(new RegExp(`<(\\s*/?\\s*${tag}[^>]*)>`, 'gi'), '&lt;$1&gt;')
  return `<${tag}>\n${safe}\n</${tag}>`
}

/** A fence that nothing in the text can close. */
export function fenced(language: string, text: string): string {
  const longest = (text.match(/`{3,}/g) ?? []).reduce((length, run) => Math.max(length, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text.replace(/\n$/, '')}\n${fence}`
}
