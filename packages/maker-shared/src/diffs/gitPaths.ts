import { bytesOfText, textOfBytes } from './byteText'

const ESCAPES: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
}
const LETTERS = new Map(Object.entries(ESCAPES).map(([letter, character]) => [character, letter]))

/** The path that a name in git's output stands for. Git puts unusual ones in quotes. */
export function unquoteGitPathToken(token: string): string {
  if (!token.startsWith('"')) return token
  const quoted = token.slice(1, token.length > 1 && endsQuoted(token) ? -1 : undefined)
  // Bytes of one character stand beside each other as octal numbers.
  return quoted.replace(/(?:\\[0-7]{1,3})+|\\(.)|\\$/gs, (sequence, letter?: string) => {
    if (letter !== undefined) return ESCAPES[letter] ?? letter
    const numbers = sequence.split('\\').filter(Boolean)
    return textOfBytes(Uint8Array.from(numbers, (octal) => Number.parseInt(octal, 8)))
  })
}

/** Writes a path as git reads it in a patch. */
export function quoteGitPath(path: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must be written in another way
  if (!/[\x00-\x1f"\\\x7f\udc80-\udcff]/u.test(path)) return path
  const escaped = Array.from(path, (character) => {
    const letter = LETTERS.get(character)
    if (letter) return `\\${letter}`
    if (character === '"' || character === '\\') return `\\${character}`
    const bytes = bytesOfText(character)
    const isPlain = bytes.length > 1 || ((bytes[0] ?? 0) >= 0x20 && (bytes[0] ?? 0) < 0x7f)
    return isPlain ? character : `\\${(bytes[0] ?? 0).toString(8).padStart(3, '0')}`
  })
  return `"${escaped.join('')}"`
}

export interface DiffPaths {
  readonly oldPath: string | null
  readonly path: string | null
}

const NO_PATHS: DiffPaths = { oldPath: null, path: null }

/** Both names in the line "diff --git a/old b/new". */
export function parseDiffGit(line: string): DiffPaths {
  const names = line.slice('diff --git '.length)
  if (names.startsWith('"')) {
    const first = /^"(?:[^"\\]|\\.)*"/s.exec(names)?.[0]
    const second = first && names.slice(first.length).trimStart()
    return second ? pathsOf(first, second) : NO_PATHS
  }
  // The names are the same unless the file was renamed, so the blank in the middle is the one between them.
  const middle = (names.length - 1) / 2
  const isSame = names[middle] === ' ' && names.slice(2, middle) === names.slice(middle + 3)
  const blank = isSame ? middle : names.includes(' "b/') ? names.indexOf(' "b/') : names.indexOf(' b/')
  return blank < 0 ? NO_PATHS : pathsOf(names.slice(0, blank), names.slice(blank + 1))
}

function pathsOf(oldToken: string, newToken: string): DiffPaths {
  return {
    oldPath: unquoteGitPathToken(oldToken).replace(/^a\//, ''),
    path: unquoteGitPathToken(newToken).replace(/^b\//, ''),
  }
}

/** Whether the last quote has no backslash of its own. */
const endsQuoted = (token: string) => /(?<!\\)(?:\\\\)*"$/.test(token)
