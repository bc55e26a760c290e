import { SENSITIVE_CREDENTIAL_GLOB_PATTERNS } from '../../../foundation/sensitivePaths'

// Whether a pattern that a command uses could name a file with credentials: two globs are walked through side by side.

const SHELL_SELECTOR_MAX_PATTERN_LENGTH = 256
const MAX_RANGE = 64
const MAX_CLASS_VALUES = 128
/** In a selector, exactly one character that ends a word. */
const CREDENTIAL_WORD_BOUNDARY = '\u0001'

type Token =
  | { readonly kind: 'literal'; readonly value: string }
  | { readonly kind: 'class'; readonly values: ReadonlySet<string>; readonly isNegated: boolean }
  | { readonly kind: 'one' | 'nonWord' | 'star' | 'globstar' }

/** Each name, and what editors and people put behind it to keep a copy. */
const SENSITIVE_CREDENTIAL_SELECTOR_GLOBS: readonly string[] = SENSITIVE_CREDENTIAL_GLOB_PATTERNS.flatMap((pattern) => {
  if (pattern === '**/.env' || pattern === '**/.env.*') return [pattern]
  const stem = pattern.replace(/\/\*\*$/, '')
  const copies = `${stem}${CREDENTIAL_WORD_BOUNDARY}**`
  return stem === pattern ? [pattern, copies] : [pattern, stem, copies]
})

let credentialTokens: readonly (readonly Token[])[] | undefined

/** Whether some path fits both the glob and the name of a credential; nothing when the glob can't be compared. */
export function globCouldNameCredential(glob: string): boolean | undefined {
  // With a slash before it, a path fits the selectors that begin in any folder.
  const tokens = globTokens(`/${glob.replace(/^\/+/, '')}`)
  credentialTokens ??= SENSITIVE_CREDENTIAL_SELECTOR_GLOBS.map((selector) => globTokens(selector) ?? [])
  return tokens && credentialTokens.some((selector) => globsIntersect(tokens, selector))
}

/** The parts of a glob; nothing for one with choices, or with a class that can't be read. */
function globTokens(glob: string): readonly Token[] | undefined {
  if (glob.length > SHELL_SELECTOR_MAX_PATTERN_LENGTH || /[{}()|+@]/.test(glob)) return undefined
  const text = glob.replaceAll('\\', '/').toLowerCase()
  const tokens: Token[] = []
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at)
    if (character === CREDENTIAL_WORD_BOUNDARY) tokens.push({ kind: 'nonWord' })
    else if (character === '?') tokens.push({ kind: 'one' })
    else if (character === '*') {
      const start = at
      while (text[at + 1] === '*') at++
      tokens.push({ kind: at > start ? 'globstar' : 'star' })
    } else if (character === '[') {
      const end = text.indexOf(']', at + 1)
      const token = end < 0 ? undefined : classToken(text.slice(at + 1, end))
      if (!token) return undefined
      tokens.push(token)
      at = end
    } else if (character === ']') return undefined
    else tokens.push({ kind: 'literal', value: character })
  }
  return tokens
}

function classToken(text: string): Token | undefined {
  const isNegated = /^[!^]/.test(text)
  const body = isNegated ? text.slice(1) : text
  const values = new Set<string>()
  for (let at = 0; at < body.length; at++) {
    const first = body.charCodeAt(at)
    const isRange = body[at + 1] === '-' && at + 2 < body.length
    const last = isRange ? body.charCodeAt(at + 2) : first
    if (last < first || last - first > MAX_RANGE) return undefined
    for (let code = first; code <= last; code++) values.add(String.fromCharCode(code))
    if (isRange) at += 2
  }
  const isReadable = values.size > 0 && values.size <= MAX_CLASS_VALUES && !text.includes('[:')
  return isReadable ? { kind: 'class', values, isNegated } : undefined
}

function globsIntersect(one: readonly Token[], other: readonly Token[]): boolean {
  const width = other.length + 1
  const seen = new Uint8Array((one.length + 1) * width)
  const waiting = [0]
  const visit = (left: number, right: number) => {
    const pair = left * width + right
    if (!seen[pair]) waiting.push(pair)
    seen[pair] = 1
  }
  for (let pair = waiting.pop(); pair !== undefined; pair = waiting.pop()) {
    const left = Math.floor(pair / width)
    const right = pair % width
    if (left === one.length && right === other.length) return true
    const [first, second] = [one[left], other[right]]
    if (isRun(first)) visit(left + 1, right)
    if (isRun(second)) visit(left, right + 1)
    // A run takes the character and stays where it is.
    if (first && second && shareCharacter(first, second)) {
      visit(isRun(first) ? left : left + 1, isRun(second) ? right : right + 1)
    }
  }
  return false
}

const isRun = (token: Token | undefined) => token?.kind === 'star' || token?.kind === 'globstar'

/** Whether one character fits both. */
function shareCharacter(one: Token, other: Token): boolean {
  if (one.kind === 'literal') return admits(other, one.value)
  if (other.kind === 'literal') return admits(one, other.value)
  if (one.kind === 'class' && !one.isNegated) return [...one.values].some((value) => admits(other, value))
  if (other.kind === 'class' && !other.isNegated) return [...other.values].some((value) => admits(one, value))
  // What is left leaves out only a few characters.
  return true
}

function admits(token: Token, character: string): boolean {
  switch (token.kind) {
    case 'literal':
      return token.value === character
    case 'class':
      return token.values.has(character) !== token.isNegated
    case 'nonWord':
      return !/[a-z\d_]/.test(character)
    case 'one':
    case 'star':
      return character !== '/'
    case 'globstar':
      return true
  }
}
