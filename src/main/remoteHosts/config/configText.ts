// The text of an SSH configuration, line by line as OpenSSH reads it. Whoever changes a line leaves all others byte for
// byte as they are.

export interface ConfigLine {
  /** Without its ending. */
  readonly text: string
  /** Empty where the file ends without one. */
  readonly end: string
  /** In lower case. Empty for comments and blank lines. */
  readonly keyword: string
  /** What follows the keyword, as it stands there. */
  readonly args: string
}

/** All lines; their texts and endings one after the other are the text again. */
export function readLines(text: string): readonly ConfigLine[] {
  const lines: ConfigLine[] = []
  for (let at = 0; at < text.length; ) {
    const feed = text.indexOf('\n', at)
    const next = feed < 0 ? text.length : feed + 1
    const whole = text.slice(at, next)
    const end = whole.endsWith('\r\n') ? '\r\n' : whole.endsWith('\n') ? '\n' : ''
    lines.push(lineOf(whole.slice(0, whole.length - end.length), end))
    at = next
  }
  return lines
}

export const printLines = (lines: readonly ConfigLine[]) => lines.map(({ text, end }) => text + end).join('')

export function lineOf(text: string, end: string): ConfigLine {
  const words = text.trimStart()
  const length = words.startsWith('#') ? 0 : words.search(/[\s=]|$/)
  const args = words.slice(length).trimStart()
  return {
    ...{ text, end, keyword: words.slice(0, length).toLowerCase() },
    args: (length && args.startsWith('=') ? args.slice(1) : args).trim(),
  }
}

/** That of the file: CRLF as soon as one line ends so. */
export const lineEndingOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n')

/** The words of a directive's argument, without what quotes them. A word that begins with "#" ends the line. */
export const splitWords = (text: string): readonly string[] => readWords(text).words

/** OpenSSH refuses a file with a quote that nobody closes. */
export const hasOpenQuote = (text: string): boolean => readWords(text).isOpen

function readWords(text: string): { readonly words: readonly string[]; readonly isOpen: boolean } {
  const words: string[] = []
  let word = ''
  let quote = ''
  const endWord = () => {
    if (word) words.push(word)
    word = ''
  }
  for (let at = 0; at < text.length; at++) {
    const sign = text.charAt(at)
    const next = text.charAt(at + 1)
    if (quote) {
      if (sign === quote) quote = ''
      else if (quote === '"' && sign === '\\' && (next === '"' || next === '\\')) word += text.charAt(++at)
      else word += sign
    } else if (sign === '#' && !word) break
    else if (sign === '"' || sign === "'") quote = sign
    else if (/\s/.test(sign)) endWord()
    else if (sign === '\\' && /[\s#"'\\]/.test(next)) word += text.charAt(++at)
    else word += sign
  }
  endWord()
  return { words, isOpen: quote !== '' }
}

/** A value as one word, which `splitWords` and OpenSSH give back unchanged. */
export const serializeValue = (value: string) =>
  /[\s#"'\\]/.test(value) || !value ? `"${value.replace(/\\(?=["'\\]|$)|"/g, '\\$&')}"` : value
