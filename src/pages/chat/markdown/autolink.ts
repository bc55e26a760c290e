const URL_START = /https?:\/\/[^\s<>"'`，。、；：！？（）【】《》「」『』“”‘’…]+/gi
const TRAILING = /[.,;:!?*_~]$/

export type TextPart = { readonly kind: 'text' | 'link'; readonly text: string }

/** Finds the web addresses in plain text. */
export function autolinkText(text: string): readonly TextPart[] {
  const parts: TextPart[] = []
  let from = 0
  for (const match of text.matchAll(URL_START)) {
    const address = match[0].slice(0, trimUrlEnd(match[0]))
    if (match.index > from) parts.push({ kind: 'text', text: text.slice(from, match.index) })
    parts.push({ kind: 'link', text: address })
    from = match.index + address.length
  }
  if (from < text.length || !parts.length) parts.push({ kind: 'text', text: text.slice(from) })
  return parts
}

/** Where an address that stands in running text ends: without the marks of the sentence around it. */
function trimUrlEnd(candidate: string): number {
  let end = unbalancedClose(candidate)
  while (end > 0 && TRAILING.test(candidate.slice(0, end))) end--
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
