/** A text of a plug-in as it may stand in the app's own windows: one line, with nothing that hides or turns a part of it. */
export const wordsOf = (value: unknown, maxChars: number): string =>
  typeof value === 'string'
    ? value
        .slice(0, maxChars * 4)
        .replace(/[\p{C}\p{Zl}\p{Zp}\s]+/gu, ' ')
        .trim()
        .slice(0, maxChars)
    : ''

/** The same for a text of several lines. */
export const paragraphsOf = (value: unknown, maxChars: number): string =>
  typeof value === 'string'
    ? value
        .slice(0, maxChars * 4)
        .split('\n')
        .map((line) => wordsOf(line, maxChars))
        .join('\n')
        .trim()
        .slice(0, maxChars)
    : ''
