/** Chinese, Japanese and Thai write their words without blanks, and a mark follows its word at once. */
const CLOSE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\u3000-\u303f\uff00-\uffef]/u

/** Texts that were said one after the other. */
export function joinWords(texts: readonly string[]): string {
  return texts.reduce((joined, next) => {
    const text = tidy(next)
    if (!joined || !text) return joined || text
    const isClose = CLOSE.test(joined.at(-1) ?? '') || CLOSE.test(text.charAt(0)) || /^[,.;:!?]/.test(text)
    return joined + (isClose ? '' : ' ') + text
  }, '')
}

/** What a service says goes into a message as one line, without signs that steer something. */
const tidy = (text: string): string => text.replace(/[\p{Cc}\s]+/gu, ' ').trim()
