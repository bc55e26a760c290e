/** Chinese, Japanese and Thai write their words without blanks, and a mark follows its word at once. */
const CLOSE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\u3000-\u303f\uff00-\uffef]/u

/** Whether a sign stands beside another word without a blank. */
export const isWrittenClose = (sign: string): boolean => CLOSE.test(sign)
