import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { lastComplaint } from '../../../foundation/lastComplaint'

/** Keys and tokens that the common redaction does not know by their shape. */
const OTHER_KEYS = /(?<![A-Za-z0-9])sk-[\w-]{20,}|(?<![\w-])[\w-]{20,}\.[\w-]{20,}\.[\w-]{20,}/g

/** What pi prints may repeat the key that a provider has refused. */
export const redactCredentialText = (text: string): string =>
  redactSensitiveText(text.replace(OTHER_KEYS, '[REDACTED]'))

const DISCOVERY_FAILURES = [
  ['timeout', /^pi rpc timeout after /i, 'Pi runtime command discovery timed out'],
  [
    'process_unavailable',
    /^pi (?:process already exited|process exited \(|process error:|rpc write failed:)/i,
    'Pi process was unavailable for runtime command discovery',
  ],
  ['rpc_failed', /^/, 'Pi runtime command discovery was rejected'],
] as const

/** Why pi could not be asked for its commands. */
export function classifyTransportFailure(message: string) {
  const [code, , text] = DISCOVERY_FAILURES.find(([, beginning]) => beginning.test(message)) ?? DISCOVERY_FAILURES[2]
  return { code, text }
}

const ABSOLUTE = String.raw`(?:file:\/\/\/|[A-Za-z]:[\\/]|\/|\\\\)`
const QUOTED_PATH = new RegExp(String.raw`(["'])(${ABSOLUTE}(?:(?!\1).)*)\1`, 'g')
const LOOSE_PATH = new RegExp(String.raw`(?<![\w:\\/])${ABSOLUTE}(?:(?!:\s)[^"'<>\r\n])*`, 'g')

const nameOf = (path: string) => `<path:${path.split(/[\\/]/).filter(Boolean).at(-1) ?? ''}>`

/** A line of what pi says about a failed start, without the folders of this computer. */
export function sanitizeStartupDiagnostic(line: string): string {
  if (/^\s*at(?:\s|$)/.test(line)) return ''
  return line
    .replace(QUOTED_PATH, (_, quote: string, path: string) => `${quote}${nameOf(path)}${quote}`)
    .replace(LOOSE_PATH, nameOf)
}

/** The last that a process said before it ended, for the user. */
export function explainErrorOutput(output: string): string {
  return lastComplaint(redactCredentialText(output).split('\n').map(sanitizeStartupDiagnostic))
}
