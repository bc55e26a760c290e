/** Blanks, quotes and the marks of Chinese sentences never belong to an address in running text. */
const STOP = '\\s<>"\'`，。、；：！？（）【】《》「」『』“”‘’…'
const ADDRESS = new RegExp(`https?://[^${STOP}]+`, 'gi')
const END = new RegExp(`[${STOP}]`)
const TRAILING = '.,;:!?*_~'

export type TextPart = { readonly kind: 'text' | 'link'; readonly text: string }

/** Finds the web addresses in plain text. */
export function autolinkText(text: string): readonly TextPart[] {
  const parts: TextPart[] = []
  let from = 0
  for (const match of text.matchAll(ADDRESS)) {
    const address = match[0].slice(0, addressLength(match[0]))
    if (match.index > from) parts.push({ kind: 'text', text: text.slice(from, match.index) })
    parts.push({ kind: 'link', text: address })
    from = match.index + address.length
  }
  if (from < text.length || !parts.length) parts.push({ kind: 'text', text: text.slice(from) })
  return parts
}

/** Where the address ends that a text begins with: without the marks of the sentence around it. */
export function addressLength(text: string): number {
  const stop = text.search(END)
  const candidate = stop < 0 ? text : text.slice(0, stop)
  let end = unbalancedClose(candidate)
  while (end > 0 && TRAILING.includes(candidate.charAt(end - 1))) end--
  return end
}

function unbalancedClose(text: string): number {
  let depth = 0
  for (let i = 0; i < text.length; i++) {
    if (text[i] === '(') depth++
    else if (text[i] === ')' && --depth < 0) return i
  }
  return text.length
}
