import type { Direction } from './types'

const WORD_CHAR = /[\p{L}\p{N}_]/u

/** Replaces whole words, the longest first. One with a capital letter gets a capital letter. */
export function replaceTermsCaseInsensitive(text: string, terms: readonly string[], replacement: string): string {
  const longestFirst = [...terms].sort((a, b) => b.length - a.length)
  const isWordChar = (at: number) => WORD_CHAR.test(text.charAt(at))
  const termAt = (at: number) =>
    longestFirst.find((term) => {
      const isSame = text.slice(at, at + term.length).toLowerCase() === term.toLowerCase()
      return isSame && !isWordChar(at - 1) && !isWordChar(at + term.length)
    })
  let result = ''
  for (let at = 0; at < text.length; ) {
    const term = termAt(at)
    const first = text.charAt(at)
    const isCapital = first >= 'A' && first <= 'Z'
    result += !term ? first : isCapital ? replacement.charAt(0).toUpperCase() + replacement.slice(1) : replacement
    at += term?.length ?? 1
  }
  return result
}

const TERMS = {
  'to-claude': [
    [['AGENTS.md'], 'CLAUDE.md'],
    [['OpenAI Codex', 'Codex CLI', 'Codex'], 'claude'],
  ],
  'to-codex': [
    [['CLAUDE.md'], 'AGENTS.md'],
    [['Claude Code', 'Claude'], 'codex'],
  ],
} as const

/** The instructions for one agent as those for the other. Addresses of pages stay as they are. */
export const rewriteTerms = (text: string, direction: Direction) =>
  text
    .split(/(https?:\/\/\S+)/)
    .map((part, index) =>
      index % 2
        ? part
        : TERMS[direction].reduce((words, [terms, name]) => replaceTermsCaseInsensitive(words, terms, name), part),
    )
    .join('')
