import type { Database } from 'better-sqlite3'

// The tokenizer of the message index takes a run of Han characters for one word. Spaces between them make each
// character a token of its own; a search text goes through the same rule.

const HAN = /\p{Script=Han}/u
const MARK = /\p{M}/u
const LETTER_OR_NUMBER = /[\p{L}\p{N}]/u

export const isHanCodePoint = (char: string): boolean => HAN.test(char)

/** A space between two Han characters, and between one and an adjacent letter or digit. Other values become text first. */
export function cjkSeg(value: unknown): string | null {
  if (value === null || value === undefined) return null
  const text = String(value)
  // Most messages hold no Han character at all, and this runs inside every insert.
  if (!HAN.test(text)) return text
  let segmented = ''
  walk(text, (char, spaceBefore) => {
    segmented += spaceBefore ? ` ${char}` : char
  })
  return segmented
}

function walk(text: string, visit: (char: string, spaceBefore: boolean) => void): void {
  let previousIsHan = false
  let previousIsWord = false
  for (const char of text) {
    // A combining mark belongs to the character before it.
    if (MARK.test(char)) {
      visit(char, false)
      continue
    }
    const han = HAN.test(char)
    const word = han || LETTER_OR_NUMBER.test(char)
    visit(char, (han && previousIsWord) || (word && previousIsHan))
    previousIsHan = han
    previousIsWord = word
  }
}

export function registerCjkSeg(connection: Database): void {
  connection.function('cjk_seg', { deterministic: true }, cjkSeg)
}

export function assertCjkSegRegistered(connection: Database): void {
  const answer = connection.prepare("SELECT cjk_seg('中文')").pluck().get()
  if (answer !== '中 文') throw new Error('cjk_seg is not callable on this connection')
}
