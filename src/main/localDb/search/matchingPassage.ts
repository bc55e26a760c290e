import { foldCase, keywordsOf, visibleSnippet } from '@marnu/maker-shared/textMatches'
import type { Database } from 'better-sqlite3'
import { messageSearchText } from './messageSearchText'
import { plainMarkdown } from './plainMarkdown'

/** Two lines of a narrow list. */
const PASSAGE_CHARS = 60
/** Letters that take twice the room. */
const WIDE = /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uff00-\uff60]/g
/** Beginnings of a word that say too little. */
const MIN_BEGINNING = 3

/** The part of a message that a search has found, so that the whole text never leaves the database. */
export function registerMatchingPassage(connection: Database): void {
  connection.function('matching_passage', { deterministic: true }, (role: unknown, content: unknown, query: unknown) =>
    matchingPassage(messageSearchText(role, content), String(query)),
  )
}

function matchingPassage(text: string, query: string): string {
  const plain = plainMarkdown(text)
  const { start, end } = findPlace(foldCase(plain), query)
  // More than can be shown on either side; a message may be very long.
  const from = Math.max(0, start - 2 * PASSAGE_CHARS)
  const around = plain.slice(from, end + 2 * PASSAGE_CHARS)
  const cut = (length: number) => visibleSnippet(around, { start: start - from, end: end - from }, length)
  const passage = cut(PASSAGE_CHARS)
  const isWide = (passage.match(WIDE)?.length ?? 0) > passage.length / 2
  return isWide ? cut(PASSAGE_CHARS / 2) : passage
}

/** The index finds other forms of a word as well. They begin alike. */
function findPlace(text: string, query: string): { readonly start: number; readonly end: number } {
  for (const keyword of keywordsOf(query)) {
    for (let length = keyword.length; length >= Math.min(MIN_BEGINNING, keyword.length); length--) {
      const start = text.indexOf(keyword.slice(0, length))
      if (start >= 0) return { start, end: start + length }
    }
  }
  return { start: 0, end: 0 }
}
