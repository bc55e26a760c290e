import { isSpoiltCall } from '@marnu/model-bridges/responsesToChat/failures'
import { isObject, isText, parseJson } from '@marnu/model-bridges/shared/json'
import type { ErrorFacts } from './protocols'

// What an upstream says when it doesn't answer as a model. Its own words go on as they are when they are an error in the
// agents' protocols; anything else, such as the page of a web server, becomes a text that says what to look at.

const TYPES: Readonly<Record<number, string>> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
}

/** Agents try again after every 5xx, for minutes, and only then tell what is wrong. */
const FINAL = { status: 400, type: 'invalid_request_error' } as const
const PASSING = /overload|capacity|busy|rate.?limit|too many|time.?out|temporar|again|unavailable/i

export interface Refusal {
  readonly status: number
  readonly contentType: string
  readonly text: string
  /** Where the request went. */
  readonly address: string
}

/** Nothing when the upstream's own error says what is wrong. */
export function explainRefusal(refusal: Refusal): ErrorFacts | undefined {
  const { status, text } = refusal
  const body = parseJson(text)
  const own = isObject(body) && isObject(body.error) ? body.error.message : undefined
  const isNowhere = (status === 404 || status === 405) && !/model/i.test(String(own ?? ''))
  // A refusal of the request is final for every agent, but the next call may be right.
  if (isText(own) && isObject(body) && isSpoiltCall(body.error)) return { status: 502, type: 'api_error', message: own }
  if (isText(own) && !isNowhere) {
    // Agents would try again after what calls itself a fault of the server, and no login gets better by that.
    const isMisnamed = (status === 401 || status === 403) && isObject(body) && saysServerFault(body.error)
    return isMisnamed ? { status, type: TYPES[status] ?? 'api_error', message: own } : undefined
  }
  const message = `${reason(refusal)}${ownWords(refusal, body)}`
  // Agents take every 404 for a model that doesn't exist and say so instead of this text.
  return isNowhere
    ? { ...FINAL, code: 'upstream_not_found', message }
    : { status, type: TYPES[status] ?? 'api_error', message }
}

/** A provider also answers 403 when its login is good and only this model, or this place, is not for it. */
export const refusesLogin = (status: number, text: string): boolean =>
  status === 401 || (status === 403 && ABOUT_LOGIN.test(text) && !/\bmodels?\b/i.test(text))

const ABOUT_LOGIN = /(?<![a-z])(?:(?:api)?key|token|session|credential)s?(?![a-z])/i

const saysServerFault = (error: unknown) =>
  isObject(error) &&
  [error.type, error.code, error.status].some((name) => /api_error|server|internal/i.test(String(name)))

function reason({ status, address }: Refusal): string {
  const { host, origin, pathname } = new URL(address)
  if (status === 401) return `${host} refused the API key or login (HTTP 401)`
  if (status === 403) return `${host} denied access (HTTP 403)`
  if (status === 404 || status === 405) {
    return `there is no model API at ${origin}${pathname} (HTTP ${status}); check the address of the provider`
  }
  if (status === 429) return `${host} takes no more requests for the moment (HTTP 429)`
  return `${host} answered with HTTP ${status}`
}

const MAX_WORDS = 500

function ownWords({ contentType, text }: Refusal, body: unknown): string {
  const holder = isObject(body) ? body : {}
  const nested = isObject(holder.error) ? holder.error : {}
  const told = [nested.message, holder.error, holder.message, holder.detail, nested.detail].find(isText)
  const words = told ?? (/html/i.test(contentType) || /^\s*</.test(text) ? '' : text.trim())
  return words ? `: ${words.slice(0, MAX_WORDS)}` : ''
}

/** An agent that followed a redirect would leave the proxy and carry the conversation to an unknown place. */
export function explainRedirect(address: string, location: string | undefined): ErrorFacts {
  const { origin, pathname } = new URL(address)
  const target = location && URL.canParse(location, address) ? new URL(location, address) : undefined
  const to = target ? ` to ${target.origin}${target.pathname}` : ''
  return {
    ...FINAL,
    code: 'upstream_redirect',
    message: `${origin}${pathname} redirects${to}; set the address of the provider to where its model API really is`,
  }
}

/** Some providers refuse with a success. */
export function isErrorBody(text: string): boolean {
  const body = parseJson(text)
  return isObject(body) && (isObject(body.error) || isText(body.error))
}

/** A web page, or a whole object, in place of the stream that the agent asked for. */
export function explainMissingStream({ status, contentType, text, address }: Refusal): ErrorFacts {
  const body = parseJson(text)
  const [code, what] = body === undefined ? ['not_an_event_stream', contentType || 'no content type'] : ['json', 'JSON']
  const error = isObject(body) && isObject(body.error) ? body.error : { message: isObject(body) ? body.error : '' }
  const { origin, pathname } = new URL(address)
  const words = isText(error.message) ? error.message : `check the address of the provider, ${origin}${pathname}`
  const facts = PASSING.test(JSON.stringify(error)) ? ({ status: 502, type: 'api_error' } as const) : FINAL
  const message = `upstream returned an invalid success response to a streaming request (${code})`
  return { ...facts, code, message: `${message}: HTTP ${status} with ${what}: ${words}` }
}
