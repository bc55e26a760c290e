import type { AgentInputReference, PersistedUserContent } from './userContent'

/** A stretch of what the user sent. */
export type UserTextPart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'quote'; readonly text: string }
  | { readonly type: 'pasted'; readonly text: string; readonly display: string }
  | { readonly type: 'reference'; readonly reference: AgentInputReference }

// A quote is stored as Markdown, so that everything that knows nothing of quotes still shows one. The sign behind the mark
// has neither looks nor width, and nobody types it: what the user quotes by hand stays text.
export const QUOTE_MARK = '> \u2063'
const encodedQuotes = /(?:^|\n\n)((?:> \u2063[^\n]*(?:\n|$))+)(?:\n|$)/g

/** The quote as it stands in a stored text; only the first thing in a text needs no lines between. */
export function encodeQuote(quote: string, isFirst: boolean): string {
  const lines = quote.split('\n').map((line) => `${QUOTE_MARK}${line}`)
  return `${isFirst ? '' : '\n\n'}${lines.join('\n')}\n\n`
}

type UserText = Pick<PersistedUserContent, 'text' | 'quotesEncoded' | 'pastedTextRanges' | 'agentReferences'>

/** What the agent reads. */
export const agentTextOf = ({ text, quotesEncoded }: UserText): string =>
  quotesEncoded ? text.replaceAll(QUOTE_MARK, '> ') : text

/** What the user typed, without what was quoted, pasted or referred to. */
export function typedTextOf(content: UserText): string {
  const typed = userTextParts(content).flatMap((part) => (part.type === 'text' ? part.text : []))
  return typed.join('\n').trim()
}

/** The text cut into what the composer wrote it from. */
export function userTextParts(content: UserText): UserTextPart[] {
  const { text, quotesEncoded = false, pastedTextRanges = [], agentReferences = [] } = content
  const parts: UserTextPart[] = []
  const addText = (typed: string) => {
    if (typed) parts.push({ type: 'text', text: typed })
  }
  const addTyped = (typed: string) => {
    let place = 0
    for (const { 0: match, 1: lines = '', index } of quotesEncoded ? typed.matchAll(encodedQuotes) : []) {
      addText(typed.slice(place, index))
      parts.push({ type: 'quote', text: lines.trimEnd().replaceAll(QUOTE_MARK, '') })
      place = index + match.length
    }
    addText(typed.slice(place))
  }
  let place = 0
  for (const range of [...pastedTextRanges, ...agentReferences].sort((a, b) => a.start - b.start)) {
    const { start, end } = range
    if (start < place) continue
    addTyped(text.slice(place, start))
    if ('kind' in range) parts.push({ type: 'reference', reference: range })
    else parts.push({ type: 'pasted', text: text.slice(start, end), display: range.display })
    place = end
  }
  addTyped(text.slice(place))
  return parts
}
