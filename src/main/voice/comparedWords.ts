const WORD =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])[\p{L}\p{N}\p{M}])+/gu

/** The words of a text without the marks between them. Where writing has no blanks, each sign is one. */
export const spelledWords = (text: string): readonly string[] => text.normalize('NFKC').match(WORD) ?? []

/** The same for who doesn't mind capital letters. */
export const comparedWords = (text: string): readonly string[] => spelledWords(text.toLowerCase())
