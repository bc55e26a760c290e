import type { ProviderProbeCode } from '@marnu/maker-shared/channels/providers'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorCode, errorText } from '../../foundation/errorCode'
import { PROXY_SCRIPT_ADVICE, ProxyScriptError } from '../../foundation/network'
import { MAX_DETAIL_LENGTH, MAX_ERROR_BODY_BYTES } from '../limits'

/** Why a provider could not be asked. Its message says what the other side said. */
export class ProviderFailure extends Error {
  readonly code: ProviderProbeCode
  readonly status: number | undefined
  constructor(code: ProviderProbeCode, message: string, status?: number) {
    super(message)
    this.name = 'ProviderFailure'
    this.code = code
    this.status = status
  }
}

const MODEL_MISSING =
  /model_not_found|model[_ ]not[_ ](?:exist|found)|(?:invalid|unknown|unsupported) model|not a valid model|no such model|^model: |model\b.{0,200}?\b(?:not found|does not exist|doesn't exist|not supported|not available)/is
const KEY_REFUSED =
  /invalid[_ ]?(?:x-)?api[-_ ]?key|incorrect api key|api[-_ ]key (?:not valid|is invalid|expired)|authentication_error/i

/** Some providers refuse a key or a model with a plain 400, so their words count as well. */
export function classifyAnswer(status: number, body: string): ProviderFailure {
  const message = upstreamMessage(body)
  return new ProviderFailure(codeOf(status, `${message}\n${body}`), `${status} ${message}`.trim(), status)
}

function codeOf(status: number, text: string): ProviderProbeCode {
  if (status === 401 || status === 403) return 'AUTH_INVALID'
  // Without credit the provider refuses until the user has paid, just as with a used-up limit.
  if (status === 402 || status === 429) return 'RATE_LIMITED'
  if (status === 408 || status === 504) return 'TIMEOUT'
  if (status >= 500) return 'SERVER_ERROR'
  if (status === 400 && KEY_REFUSED.test(text)) return 'AUTH_INVALID'
  if (MODEL_MISSING.test(text)) return 'MODEL_NOT_FOUND'
  return status === 404 || status === 405 ? 'NOT_FOUND' : 'UNKNOWN'
}

/** An error that came in the middle of an answer that had begun well. */
export function classifyStreamedError(error: Readonly<Record<string, unknown>>): ProviderFailure {
  const { status, status_code: statusCode, code, type } = error
  const given = [status, statusCode, code].find((value): value is number => typeof value === 'number')
  const overloaded = typeof type === 'string' && /server|overload/.test(type)
  return classifyAnswer(given ?? (overloaded ? 503 : 400), JSON.stringify({ error }).slice(0, MAX_ERROR_BODY_BYTES))
}

/** The sentence for people, in whichever place the provider keeps it. */
function upstreamMessage(body: string): string {
  let value: unknown
  try {
    value = JSON.parse(body)
  } catch {
    return /<html|<!doctype/i.test(body) ? '(a web page)' : body.trim()
  }
  const [first = value] = Array.isArray(value) ? value : []
  const { error, message, detail } = (first ?? {}) as Readonly<Record<string, unknown>>
  const nested = typeof error === 'object' && error !== null ? (error as { message?: unknown }).message : error
  const found = [nested, message, detail].find((text): text is string => typeof text === 'string' && text !== '')
  return found ?? body.trim()
}

/** A request that got no answer at all. */
export function classifyNetworkError(error: unknown): ProviderFailure {
  if (error instanceof ProviderFailure) return error
  const causes = causesOf(error)
  const codes = causes.map(errorCode)
  const [deepest = error] = causes.slice(-1)
  const said = errorText(deepest) || codes.find(Boolean) || errorText(error)
  const text = error instanceof ProxyScriptError ? `${said}. ${PROXY_SCRIPT_ADVICE}` : said
  const late = causes.some((cause) => (cause as Error).name === 'TimeoutError')
  if (late || codes.some((code) => /^ETIMEDOUT$|^UND_ERR_\w+_TIMEOUT$/.test(code ?? ''))) {
    return new ProviderFailure('TIMEOUT', late ? 'no answer in time' : text)
  }
  if (codes.includes('ENOTFOUND')) return new ProviderFailure('ADDRESS_INVALID', `no server has this name (${text})`)
  return new ProviderFailure('UNREACHABLE', text)
}

/** The error and what lies behind it. Where several addresses were tried, the first one speaks for all. */
function causesOf(error: unknown): object[] {
  const causes: object[] = []
  let next: unknown = error
  while (typeof next === 'object' && next !== null && !causes.includes(next)) {
    causes.push(next)
    const { cause, errors } = next as { cause?: unknown; errors?: unknown }
    next = cause ?? (Array.isArray(errors) ? errors[0] : undefined)
  }
  return causes
}

/** Providers like to repeat the key that they refuse. */
export function cleanDetail(text: string, headers: Readonly<Record<string, string>>): string {
  const secrets = Object.values(headers).flatMap((value) => [value, value.replace(/^Bearer\s+/i, '')])
  const cleaned = secrets
    .filter((secret) => secret.length >= 6)
    .reduce((result, secret) => result.replaceAll(secret, '[REDACTED]'), text)
  const short = redactSensitiveText(cleaned).replace(/\s+/g, ' ').trim()
  return short.length > MAX_DETAIL_LENGTH ? `${short.slice(0, MAX_DETAIL_LENGTH)}…` : short
}
