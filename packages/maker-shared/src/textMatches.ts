import type { TextRange } from './userContent'

// How a short text that was typed is found in titles and passages. Places are counted in UTF-16 units.

export interface TextMatch {
  readonly score: number
  /** Where the letters of the query stand in the text, one for each. */
  readonly indices: readonly number[]
}

const Bonus = { CONSECUTIVE: 5, WORD_BOUNDARY: 4, EXACT_CASE: 1, TRUE_PREFIX: 8 } as const

/** Finds the letters of the query in their order, with gaps; null when one is missing. An empty query matches all. */
export function fuzzyTitleMatch(title: string, input: string): TextMatch | null {
  const query = input.trim()
  if (!query) return { score: 0, indices: [] }
  const text = foldCase(title)
  const letters = foldCase(query)
  const indices: number[] = []
  let score = 16 / (title.length + 16)
  for (let place = 0; place < letters.length; place++) {
    const before = indices.at(-1) ?? -1
    const index = text.indexOf(letters.charAt(place), before + 1)
    if (index < 0) return null
    let points = 1
    if (place > 0 && index === before + 1) points += Bonus.CONSECUTIVE
    else if (isWordBoundary(title, index)) points += Bonus.WORD_BOUNDARY
    if (title[index] === query[place]) points += Bonus.EXACT_CASE
    if (place === 0) points = points * 2 + (index === 0 ? Bonus.TRUE_PREFIX : 0)
    score += points
    indices.push(index)
  }
  return { score, indices }
}

/** Whether a word begins here. Han characters stand without blanks, so each may begin one. */
export function isWordBoundary(text: string, index: number): boolean {
  const before = text.charAt(index - 1)
  const here = text.charAt(index)
  if (!/[\p{L}\p{N}]/u.test(before) || /\p{Script=Han}/u.test(before + here)) return true
  return /\p{Ll}/u.test(before) && /\p{Lu}/u.test(here)
}

/** Where the words of the query stand in the text, in the order of the text. Of two that overlap the longer one counts. */
export function keywordRanges(text: string, query: string): readonly TextRange[] {
  const folded = foldCase(text)
  const ranges: TextRange[] = []
  for (const keyword of keywordsOf(query)) {
    for (let start = folded.indexOf(keyword); start >= 0; start = folded.indexOf(keyword, start + keyword.length)) {
      const end = start + keyword.length
      if (ranges.every((other) => end <= other.start || start >= other.end)) ranges.push({ start, end })
    }
  }
  return ranges.sort((a, b) => a.start - b.start)
}

/** The words of a query in small letters, the longest first. */
export function keywordsOf(query: string): readonly string[] {
  const words = new Set(foldCase(query).match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu))
  return [...words].sort((a, b) => b.length - a.length)
}

/** So many characters of the text, with the range in their middle and dots where something is left out. */
export function visibleSnippet(text: string, range: TextRange, maxCodePoints: number): string {
  const chars = [...text]
  if (chars.length <= maxCodePoints) return text
  const place = [...text.slice(0, range.start)].length
  const span = Math.max(1, [...text.slice(range.start, range.end)].length)
  const lead = Math.max(0, Math.floor((maxCodePoints - span) / 2))
  const start = Math.min(Math.max(0, place - lead), chars.length - maxCodePoints)
  const end = start + maxCodePoints
  const shown = chars.slice(start, end).join('').trim()
  return `${start > 0 ? '...' : ''}${shown}${end < chars.length ? '...' : ''}`
}

/** In small letters, every one in its old place: only this letter would become two. */
export function foldCase(text: string): string {
  return text.replaceAll('İ', 'I').toLowerCase()
}
