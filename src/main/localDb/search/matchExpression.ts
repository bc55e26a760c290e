import { cjkSeg, isHanCodePoint } from './cjkSeg'

/** Longer input is a pasted text; its beginning finds the message as well. */
const MAX_QUERY_CHARS = 256
/** Each token of a phrase is looked up in every message that holds it, so a thousand of them would take a minute. */
const MAX_TOKENS = 32
/** Shorter beginnings of a word match too much to be of use. */
const MIN_PREFIX_CHARS = 3

const QUOTED_OR_BARE = /["“„]([^"“”„]*)["”]|[^"“”„]+/g
const WORD = /[\p{L}\p{N}\p{Co}][\p{L}\p{N}\p{M}\p{Co}]*/gu
const HAN_OR_OTHER_RUN = /(?:\p{Script=Han}\p{M}*)+|[^\p{Script=Han}]+/gu

/**
 * What the user typed as a match expression of the message index; null when it holds nothing to search for. All terms
 * must occur, text in double quotes as it stands, and the last word may be unfinished unless `isFinished`. Only letters and
 * digits get through, each term in quotes of our own, so nothing typed can act as an operator.
 */
export function buildMatchExpression(input: string, isFinished = false): string | null {
  const text = shorten(input)
  const phrases = new Set<string>()
  let tokensLeft = MAX_TOKENS
  for (const term of termsOf(text)) {
    const tokens = String(cjkSeg(term)).split(' ').slice(0, tokensLeft)
    tokensLeft -= tokens.length
    if (tokens.length) phrases.add(`"${tokens.join(' ')}"`)
  }
  const unfinished = isFinished ? null : unfinishedWord(text)
  const expression = [...phrases].map((phrase) => (phrase === `"${unfinished}"` ? `${phrase} *` : phrase)).join(' ')
  return expression || null
}

function termsOf(text: string): string[] {
  return [...text.matchAll(QUOTED_OR_BARE)].flatMap(([part, quoted]) => {
    if (quoted !== undefined) return wordsOf(quoted).join(' ') || []
    return wordsOf(part).flatMap((word) => word.match(HAN_OR_OTHER_RUN) ?? [])
  })
}

function wordsOf(text: string): readonly string[] {
  return text.match(WORD) ?? []
}

/** A word that the limit cuts in two would match nothing, so it goes; unless there is no other. */
function shorten(input: string): string {
  if (input.length <= MAX_QUERY_CHARS) return input
  const text = input.slice(0, MAX_QUERY_CHARS)
  return text.replace(/[^\p{Script=Han}\s]+$/u, '') || text
}

function unfinishedWord(text: string): string | null {
  const word = /[\p{L}\p{N}]+$/u.exec(text)?.[0] ?? ''
  return word.length >= MIN_PREFIX_CHARS && ![...word].some(isHanCodePoint) ? word : null
}
