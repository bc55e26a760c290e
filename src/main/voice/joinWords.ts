/** Chinese, Japanese and Thai write their words without blanks, and a mark follows its word at once. */
const CLOSE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\u3000-\u303f\uff00-\uffef]/u

/** Texts that were said one after the other. */
export function joinWords(texts: readonly string[]): string {
  return texts.reduce((joined, next) => continueText(joined, tidy(next)), '')
}

/** Both as they are, with a blank between them where their writing has one. */
export function continueText(before: string, text: string): string {
  if (!before || !text) return before || text
  const isClose = CLOSE.test(before.at(-1) ?? '') || CLOSE.test(text.charAt(0)) || /^[\s,.;:!?]/.test(text)
  return before + (isClose ? '' : ' ') + text
}

/** What a service says goes into a message as one line, without signs that steer something. */
const tidy = (text: string): string => text.replace(/[\p{Cc}\s]+/gu, ' ').trim()
