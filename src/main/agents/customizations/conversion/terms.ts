import type { Direction } from './types'

const WORD_CHAR = /[\p{L}\p{N}_]/u

/**
 * Replaces whole words, the longest first. One with a capital letter gets a capital letter. A part of a path, an address, a
 * package or the name of a model is no word: something else goes by it.
 */
export function replaceTermsCaseInsensitive(text: string, terms: readonly string[], replacement: string): string {
  const longestFirst = [...terms].sort((a, b) => b.length - a.length)
  const isWordChar = (at: number) => WORD_CHAR.test(text.charAt(at))
  const goesOn = (at: number) =>
    isWordChar(at) || /[/\\]/.test(text.charAt(at)) || (/[-.@:=]/.test(text.charAt(at)) && isWordChar(at + 1))
  const termAt = (at: number) =>
    longestFirst.find((term) => {
      const isSame = text.slice(at, at + term.length).toLowerCase() === term.toLowerCase()
      return isSame && !isWordChar(at - 1) && !/[-./\\@~$=]/.test(text.charAt(at - 1)) && !goesOn(at + term.length)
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
  'to-claude': { file: ['AGENTS.md', 'CLAUDE.md'], names: ['OpenAI Codex', 'Codex CLI', 'Codex'], name: 'claude' },
  'to-codex': { file: ['CLAUDE.md', 'AGENTS.md'], names: ['Claude Code', 'Claude'], name: 'codex' },
} as const

/** Addresses, and code in one line or several. */
const NOT_PROSE = /(https?:\/\/\S+|```[\s\S]*?```|~~~[\s\S]*?~~~|`[^`\n]+`)/

/** The instructions for one agent as those for the other. Commands still run what they say. */
export function rewriteTerms(text: string, direction: Direction): string {
  const { file, names, name } = TERMS[direction]
  const [from, to] = file
  const parts = text.split(NOT_PROSE).map((part, index) => {
    if (index % 2 && part.startsWith('http')) return part
    const words = replaceTermsCaseInsensitive(part, [from], to)
    return index % 2 ? words : replaceTermsCaseInsensitive(words, names, name)
  })
  return parts.join('')
}
