import type { ServerResponse } from 'node:http'
import { CONTEXT_OVERFLOW } from '@marnu/maker-shared/contextOverflow'
import { anthropicError, errorText, sendJson } from '../shared/answers'
import { isObject, isText, parseJson, textOr } from '../shared/json'
import type { JsonObject } from '../types'

const OWNER_BOUNDARY_PENDING_MESSAGE = 'The account is changing. Try again in a moment.'

export function writeOwnerBoundaryPending(res: ServerResponse, error: unknown): void {
  const type = 'owner_boundary_pending'
  const message = (error instanceof Error && error.message) || OWNER_BOUNDARY_PENDING_MESSAGE
  sendJson(res, 503, { type: 'error', error: { type, code: type, message } }, { 'retry-after': '1' })
}

const TYPES_BY_STATUS: Readonly<Record<number, string>> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  503: 'overloaded_error',
  529: 'overloaded_error',
}

const TYPES_BY_CODE: Readonly<Record<string, string>> = {
  context_length_exceeded: 'invalid_request_error',
  invalid_prompt: 'invalid_request_error',
  invalid_request_error: 'invalid_request_error',
  rate_limit_exceeded: 'rate_limit_error',
  // Who waits has no more credit than before, and the agent tries again after every other error.
  insufficient_quota: 'invalid_request_error',
  usage_limit_reached: 'rate_limit_error',
  server_is_overloaded: 'overloaded_error',
  slow_down: 'overloaded_error',
}

/** An upstream's refusal in the agent's own form. */
export function refusal(status: number, body: string): JsonObject {
  const { code, message } = errorFields(parseJson(body))
  const text = explain(code, message || body.trim() || `upstream answered ${status}`)
  return anthropicError(TYPES_BY_STATUS[status] ?? (status < 500 ? 'invalid_request_error' : 'api_error'), text)
}

/** Error events carry their facts at the top, in "error" or in the response, depending on the service. */
export function streamFailure(event: JsonObject): [type: string, message: string] {
  const holder = isObject(event.response) ? event.response : event
  const { code, message } = errorFields(isObject(holder.error) ? holder : { error: event })
  return [
    TYPES_BY_CODE[code] ?? 'api_error',
    explain(code, message || 'the upstream reported an error without a message'),
  ]
}

function errorFields(body: unknown): { code: string; message: string } {
  const holder = isObject(body) ? body : {}
  const error = isObject(holder.error) ? holder.error : {}
  const message = [error.message, holder.error, holder.message, holder.detail].find(isText) ?? ''
  return { code: textOr(error.code, textOr(error.type, '')), message }
}

/** The agent makes room in the conversation when it reads of a long prompt; the app knows the other words. */
function explain(code: string, message: string): string {
  // The same words can stand for a limit that ends by itself.
  if (code === 'insufficient_quota' && !message.includes(code)) return `${message} (${code})`
  const isOverflow = code === 'context_length_exceeded' || CONTEXT_OVERFLOW.test(message)
  return isOverflow && !/prompt is too long/i.test(message) ? `prompt is too long: ${message}` : message
}

export const connectionFailure = (error: unknown): JsonObject => anthropicError('api_error', errorText(error))
