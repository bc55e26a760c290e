import { comparedWords } from '../comparedWords'

interface Expected {
  readonly heard: string
  /** Words that may stand for what was heard in another spelling. */
  readonly terms: readonly string[]
  /** The user has said how the text is to be: it can be in another language, or in other words. */
  readonly isFree: boolean
}

/** Marks and line breaks make a text longer, and so do numbers that are written out. */
const LONGEST = { times: 1.5, more: 40 }
/** A short language becomes a long one. */
const LONGEST_FREE = { times: 5, more: 200 }
/** Of the words that were heard. The others were fillers, or the speaker has taken them back. */
const LEAST_KEPT = 0.4
/** Of the words that stand there now. */
const LEAST_HEARD = 0.6

/** How models begin that speak for themselves. Nobody's dictation begins so unless it was heard. */
const REMARK =
  /^(?:(?:sure|certainly|of course|okay|here(?:'s| is| are| you)|i(?:'m| am) (?:sorry|unable|an? )|i can(?:'t|not)|sorry|as an ai|(?:the )?(?:tidied|cleaned|rewritten)[ -]?(?:up )?(?:text|version))\b|好的|当然|當然|抱歉|对不起|以下是|申し訳|もちろん|承知|죄송|물론|다음은)/i

export const mostCharacters = ({ heard, isFree }: Pick<Expected, 'heard' | 'isFree'>): number => {
  const { times, more } = isFree ? LONGEST_FREE : LONGEST
  return heard.length * times + more
}

/** Whether this is what was heard, tidied, and no answer to it, no remark about it and no half of it. */
export function isTidied(text: string, expected: Expected): boolean {
  const { heard, terms, isFree } = expected
  if (!text.trim() || text.length > mostCharacters(expected)) return false
  const [remark] = REMARK.exec(text.trimStart().replaceAll('’', "'")) ?? []
  if (remark && !heard.replaceAll('’', "'").toLowerCase().includes(remark.toLowerCase())) return false
  if (isFree) return true
  const said = comparedWords(heard)
  const written = comparedWords(text)
  const known = new Set([...said, ...terms.flatMap(comparedWords)])
  const kept = new Set(written)
  // "Twenty five" is written as 25.
  const numbers = written.filter((word) => IS_NUMBER.test(word) && !known.has(word)).length
  const others = written.length - numbers
  if (!others) return said.length <= numbers * MOST_WORDS_OF_NUMBER
  const isHeard = written.filter((word) => known.has(word)).length >= others * LEAST_HEARD
  return isHeard && said.filter((word) => kept.has(word)).length + 2 * numbers >= said.length * LEAST_KEPT
}

const IS_NUMBER = /^\p{N}+$/u
const MOST_WORDS_OF_NUMBER = 3
