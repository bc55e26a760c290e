/** Where a credential is sent, as the name of a header or of a parameter in the address. */
const HOLDS_CREDENTIAL = /auth|cookie|key|token|secret|password/i
/** What is shorter only stands for a key, as local servers have it, and may be any word of a message. */
const MIN_CHARS = 8
const MARKER = '[hidden]'
/** "\\\u002f" in a JSON text that is itself a text of JSON. */
const MAX_CHARS_OF_ONE = 8

interface Sent {
  readonly address: string
  readonly headers: Readonly<Record<string, string | string[]>>
}

export interface SentCredentials {
  readonly hideIn: (text: string) => string
  /** The same for a body as it comes in. */
  readonly hideInBody: (body: AsyncIterable<Buffer>) => AsyncIterable<Buffer>
}

/** The credentials of one request. Some providers repeat them when they refuse it, and agents keep what they are told. */
export function sentCredentials({ address, headers }: Sent): SentCredentials {
  const fields = [...Object.entries(headers), ...new URL(address).searchParams]
  const values = fields.flatMap(([name, value]) => (HOLDS_CREDENTIAL.test(name) ? value : []))
  const secrets = [...new Set(values.map((value) => value.replace(/^(bearer|basic|token)\s+/i, '').trim()))]
    .filter(({ length }) => length >= MIN_CHARS)
    .sort((one, other) => other.length - one.length)
  if (!secrets.length) return { hideIn: (text) => text, hideInBody: (body) => body }
  const pattern = new RegExp(secrets.map(asWritten).join('|'), 'g')
  const hideIn = (text: string) => text.replace(pattern, MARKER)
  const reach = (secrets[0]?.length ?? 0) * MAX_CHARS_OF_ONE
  return { hideIn, hideInBody: (body) => hideAsItComes(body, hideIn, reach) }
}

/** The secret as it stands in plain text and in JSON, where any character may be escaped. */
function asWritten(secret: string): string {
  return Array.from(secret, (char) => {
    const code = char.charCodeAt(0).toString(16).padStart(4, '0')
    const digits = code.replace(/[a-f]/g, (digit) => `[${digit}${digit.toUpperCase()}]`)
    return String.raw`(?:\\{0,3}${char.replace(/[^\w]/, String.raw`\$&`)}|\\{1,3}u${digits})`
  }).join('')
}

async function* hideAsItComes(body: AsyncIterable<Buffer>, hideIn: (text: string) => string, reach: number) {
  let held = ''
  for await (const chunk of body) {
    // One character for each byte, so that nothing else changes.
    held = hideIn(held + chunk.toString('latin1'))
    const sure = held.length - reach
    if (sure <= 0) continue
    yield Buffer.from(held.slice(0, sure), 'latin1')
    held = held.slice(sure)
  }
  if (held) yield Buffer.from(held, 'latin1')
}
