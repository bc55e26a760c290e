import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { parseUrl } from '@marnu/model-providers/addresses'

const SENSITIVE_PARAM_NAME =
  /key|token|secret|signature|credential|password|auth|policy|^(?:sig|sign|expires|ossaccesskeyid)$/i
const MAX_ADDRESS_CHARS = 500
const MAX_FRAGMENT_CHARS = 32
const MAX_STACK_FRAMES = 6
const MAX_STACK_CHARS = 1000
const MARKER = '[REDACTED]'

/** An address as it may stand in a log. Whoever has the signed address of a file has the file. */
export function urlForLog(address: string, { dropFragment = false } = {}): string {
  const url = parseUrl(address)
  if (!url) return address.slice(0, MAX_ADDRESS_CHARS)
  if (url.username) url.username = MARKER
  if (url.password) url.password = MARKER
  for (const name of new Set(url.searchParams.keys())) {
    if (SENSITIVE_PARAM_NAME.test(name)) url.searchParams.set(name, MARKER)
  }
  url.hash = dropFragment ? '' : url.hash.slice(0, MAX_FRAGMENT_CHARS)
  return url.href.slice(0, MAX_ADDRESS_CHARS).replaceAll(encodeURIComponent(MARKER), MARKER)
}

/** Where an error comes from, without what its message may repeat. */
export function mediaErrorStackForLog(error: unknown): string | null {
  if (!(error instanceof Error)) return null
  const frames = (error.stack ?? '')
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.startsWith('at '))
    .slice(0, MAX_STACK_FRAMES)
    .map((line) => redactSensitiveText(line.replace(/https?:\/\/[^\s)]+/g, '[REDACTED_URL]')))
  return frames.length ? `${error.name}: ${frames.join(' | ')}`.slice(0, MAX_STACK_CHARS) : null
}
