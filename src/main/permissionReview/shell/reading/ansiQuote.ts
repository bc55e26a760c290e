const NAMED: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
  '\\': '\\',
  "'": "'",
  '"': '"',
  '?': '?',
}

const ESCAPE = /\\(?:([0-7]{1,3})|x([\da-fA-F]{1,2})|u([\da-fA-F]{1,4})|U([\da-fA-F]{1,8})|([\s\S]))/g

/** The text between `$'` and its closing quote as the shell reads it; nothing where shells differ. */
export function decodeAnsiQuote(body: string): string | undefined {
  let isKnown = true
  const text = body.replace(ESCAPE, (whole, octal, byte, short, long, letter) => {
    if (letter !== undefined) {
      const named = NAMED[letter]
      // A control character, or an escape that is kept as it stands.
      if (named === undefined) isKnown = false
      return named ?? whole
    }
    const code = octal ? Number.parseInt(octal, 8) : Number.parseInt(byte ?? short ?? long, 16)
    // Bytes beyond ASCII may join into one character; a zero ends the text in some shells.
    if (code === 0 || code > 0x7f) isKnown = false
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
  return isKnown ? text : undefined
}
