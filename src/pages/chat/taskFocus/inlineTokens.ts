/**
 * Splits a short text into plain, code and strong parts in one pass from left to right. At each
 * position the tokenizer tries a code span first and a stressed one second. A find closes the
 * plain text gathered so far and moves on behind its end; whatever else stands there joins the
 * plain text.
 */
export interface TextPart {
  readonly kind: 'text' | 'code' | 'strong'
  readonly value: string
}

/** A short text of an agent with its code and its stressed words apart. Signs without a partner are text. */
export function tokenizeThinkingText(text: string): readonly TextPart[] {
  const parts: TextPart[] = []
  let plain = ''
  const close = () => {
    if (plain) parts.push({ kind: 'text', value: plain })
    plain = ''
  }
  let at = 0
  while (at < text.length) {
    // A character right behind a backslash opens nothing, and the backslash itself stays in the
    // text.
    const found = text[at - 1] === '\\' ? undefined : (codeAt(text, at) ?? strongAt(text, at))
    if (found) {
      close()
      parts.push(found.part)
      at = found.end
      continue
    }
    // A run of backticks that nothing closes stays together.
    const run = /^`+/.exec(text.slice(at))?.[0] ?? text.charAt(at)
    plain += run
    at += run.length
  }
  close()
  return parts
}

interface Found {
  readonly part: TextPart
  readonly end: number
}

function codeAt(text: string, at: number): Found | undefined {
  const [run] = /^`+/.exec(text.slice(at)) ?? []
  if (!run) return undefined
  const start = at + run.length
  for (const match of text.slice(start).matchAll(/`+/g)) {
    if (match[0].length !== run.length) continue
    const value = text.slice(start, start + match.index).replace(/\n/g, ' ')
    // One space goes from each end, unless there are only spaces.
    const isPadded = value.startsWith(' ') && value.endsWith(' ') && /[^ ]/.test(value)
    return {
      part: { kind: 'code', value: isPadded ? value.slice(1, -1) : value },
      end: start + match.index + run.length,
    }
  }
  return undefined
}

function strongAt(text: string, at: number): Found | undefined {
  // Without this, the second star of ***all** would open a match and leave a lone star before it.
  if (text[at - 1] === '*') return undefined
  const [whole, value] = /^\*\*([^\s*](?:[^\n]*?[^\s*\\])?)\*\*(?!\*)/.exec(text.slice(at)) ?? []
  return whole && value ? { part: { kind: 'strong', value }, end: at + whole.length } : undefined
}
