// Replaces everything that looks like a credential. Running it twice gives the same text as running it once, so every
// place that stores, shows or sends a text may call it.

const MARKER = '[REDACTED]'
const KEY_MARKER = '[REDACTED_KEY]'

const notRedactedYet = String.raw`(?!(?:Bearer\s+)?\[REDACTED(?:_KEY)?\])`
const bearerToken = String.raw`[\w.~+/=-]+`
/** The keys that API vendors give out: secret, publishable and restricted ones. */
const keyShaped = String.raw`(?:sk|pk|rk)-[A-Za-z0-9][\w.-]{6,}\b`
/** What may stand between a field's name and its value. A quote inside a JSON text comes with backslashes. */
const separator = String.raw`\\*["']?(?:\s*\([^)\r\n]{0,256}\))?\s*[=:]\s*`
const secretName = [
  'x-api-key',
  '(?:api[-_ ]?key|access[-_ ]?token|refresh[-_ ]?token|id[-_ ]?token|proxy[-_ ]?token|client[-_ ]?secret)',
  String.raw`received\s+api\s+key|key\s+hash`,
  'key|secret|password|passwd|token',
].join('|')
const secretValue = [
  // In a JSON text within another one, where each quote and backslash has a backslash of its own.
  String.raw`\\"(?:[^"\\]|\\\\(?:\\"|[\s\S]))*\\"`,
  String.raw`"(?:[^"\\]|\\[\s\S])*"`,
  String.raw`'(?:[^'\\]|\\[\s\S])*'`,
  '<[^<>]*>',
  String.raw`Bearer\s+${bearerToken}`,
  String.raw`[^\s,;}\]]+`,
].join('|')

const KEY_FIELD = new RegExp(`(key${separator})${keyShaped}`, 'gi')
const SECRET_FIELD = new RegExp(`((?:${secretName})${separator})${notRedactedYet}(?:${secretValue})`, 'gi')
const BEARER = new RegExp(String.raw`\b(Bearer\s+)${bearerToken}`, 'gi')
const LOOSE_KEY = new RegExp(String.raw`\b${keyShaped}`, 'g')
const QUERY_SECRET = /([?&](?:api[-_]?key|access[-_]?token|refresh[-_]?token|token)=)[^&#\s]+/gi
/** Keys and tokens as services give them out. Each looks only so far ahead: texts are long. */
export const VENDOR_KEY_SHAPE = `(?<![A-Za-z0-9])(?:${[
  'gh[pousr]_[A-Za-z0-9]{20,}',
  String.raw`github_pat_\w{20,}`,
  String.raw`glpat-[\w-]{20,}`,
  'npm_[A-Za-z0-9]{36}',
  String.raw`AIza[\w-]{20,}`,
  'AKIA[0-9A-Z]{16}',
  'hf_[A-Za-z0-9]{20,}',
  String.raw`xox[a-z]-(?=[\w-]{0,20}\d)[\w-]{20,}`,
  String.raw`eyJ[\w-]{10,400}\.eyJ[\w-]{10,}(?:\.[\w-]+)?`,
].join('|')})`
const VENDOR_KEY = new RegExp(VENDOR_KEY_SHAPE, 'g')
const GATEWAY_KEY = /\bpelim:(?!\[REDACTED\])[^\s"'`,;)\]}]+/gi

export function redactSensitiveText(text: string): string {
  if (!text) return text
  return redactCredentialHeaderFields(text)
    .replace(KEY_FIELD, `$1${KEY_MARKER}`)
    .replace(SECRET_FIELD, `$1${MARKER}`)
    .replace(BEARER, `$1${MARKER}`)
    .replace(LOOSE_KEY, KEY_MARKER)
    .replace(VENDOR_KEY, MARKER)
    .replace(QUERY_SECRET, `$1${MARKER}`)
    .replace(GATEWAY_KEY, `pelim:${MARKER}`)
}

/** Longer names stand before their beginnings. */
const CREDENTIAL_HEADERS = [
  'proxy-authorization',
  'authorization',
  'set-cookie',
  'cookie',
  'x-goog-api-key',
  'x-auth-token',
  'x-access-token',
  'x-amz-security-token',
  'private-token',
]
const CREDENTIAL_HEADER_NAME = new RegExp(CREDENTIAL_HEADERS.join('|'), 'gi')

function redactCredentialHeaderFields(text: string): string {
  let result = ''
  let done = 0
  for (const { index } of text.matchAll(CREDENTIAL_HEADER_NAME)) {
    if (index < done) continue
    const before = text[index - 1]
    const quote = before === '"' || before === "'" ? before : undefined
    const quoted = quote ? matchHeaderField(text, index - 1, CREDENTIAL_HEADERS) : null
    const value = quoted ?? matchHeaderField(text, index, CREDENTIAL_HEADERS)
    if (value === null || text.startsWith('[REDACTED', value)) continue
    const end = headerValueEnd(text, value, quote)
    if (end === value) continue
    result += text.slice(done, value) + MARKER
    done = end
  }
  return result + text.slice(done)
}

/** So far a closing quote or bracket is looked for. */
const MAX_CLOSED_VALUE = 8192

/**
 * A quoted value or a list ends where it is closed. Any other value may hold blanks, commas and semicolons and reaches
 * to the end of the line, or to the quote that opened the whole header ("Authorization: …" on a command line).
 */
function headerValueEnd(text: string, start: number, openedBy: string | undefined): number {
  const closing = closingOf(text, start)
  if (!closing) return indexOfOne(openedBy ? `\r\n${openedBy}` : '\r\n', text, start)
  const limit = Math.min(text.length, start + MAX_CLOSED_VALUE)
  for (let at = start + closing.length; at < limit; at++) {
    if (text.startsWith(closing, at)) return at + closing.length
    if (text[at] === '\\') at++
  }
  return indexOfOne('\r\n', text, start)
}

function closingOf(text: string, start: number): string | undefined {
  if (text[start] === '[') return ']'
  // With backslashes the field stands in JSON that is itself a text of JSON.
  const quote = /\\*["'`]/y
  quote.lastIndex = start
  return quote.exec(text)?.[0]
}

function indexOfOne(characters: string, text: string, from: number): number {
  let at = from
  while (at < text.length && !characters.includes(text[at] ?? '')) at++
  return at
}

/**
 * Where the value of a header-like field begins when one of the lower-case names stands at `index`, or null. The first
 * name that fits is taken, so longer names have to come first.
 */
export function matchHeaderField(text: string, index: number, names: readonly string[]): number | null {
  const quote = text[index] === '"' || text[index] === "'" ? text[index] : undefined
  const start = quote ? index + 1 : index
  const name = names.find((one) => text.slice(start, start + one.length).toLowerCase() === one)
  if (name === undefined) return null
  let at = start + name.length
  if (quote) {
    while (text[at] === '\\') at++
    if (text[at++] !== quote) return null
  }
  at = skipBlanks(text, at)
  if (text[at] === '(') {
    const close = text.slice(at, at + 257).indexOf(')')
    if (close < 0) return null
    at = skipBlanks(text, at + close + 1)
  }
  if (text[at] !== '=' && text[at] !== ':') return null
  return skipBlanks(text, at + 1)
}

function skipBlanks(text: string, from: number): number {
  let at = from
  while (at < text.length && /\s/.test(text[at] ?? '')) at++
  return at
}

export interface NonSecretErrorSignals {
  readonly errorStatus?: 401 | 429 | 529
  readonly usageLimit: boolean
}

const start = String.raw`(?:^|[\s,{;])`
const STATUS_FIELD = new RegExp(
  String.raw`${start}["']?(?:status(?:[-_ ]?code)?|http(?:[-_ ]?status(?:[-_ ]?code)?)?|code)["']?(?:\s*[:=]\s*|\s*)["']?(401|429|529)["']?(?=$|[\s,;:}\]])|request rejected\s*\((401|429|529)\)`,
  'i',
)
const LIMIT_CODE = 'rate_limit_exceeded|insufficient_quota|exceeded[-_ ]?budget|budget[-_ ]?exceeded'
const USAGE_LIMIT = new RegExp(
  String.raw`${start}(?:["']?(?:code|type|error|message)["']?\s*[:=]\s*)?["']?(?:(?:rate|usage) limit(?:ed|s|ing)?\b|too many requests\b|quota["']?(?:\s*[:=]\s*|\s*)["']?(?:exhausted|exceeded)\b|(?:${LIMIT_CODE})\b)`,
  'i',
)

/** The few facts of a raw error text that are safe to keep. */
export function extractNonSecretErrorSignals(text: string): NonSecretErrorSignals {
  const match = STATUS_FIELD.exec(text)
  const status = Number(match?.[1] ?? match?.[2])
  const usageLimit = USAGE_LIMIT.test(text)
  return status === 401 || status === 429 || status === 529 ? { errorStatus: status, usageLimit } : { usageLimit }
}
