import { CONTEXT_OVERFLOW } from '@marnu/maker-shared/contextOverflow'
import { isObject, isText, jsonText, numberOr } from '../shared/json'

export const MAX_ERROR_BODY_CHARS = 64 * 1024

/** What an upstream said instead of an answer. */
export interface UpstreamFailure {
  readonly status: number
  readonly body: string
}

/** The model has written a call that its service can't read. The next time it may do better. */
export const isSpoiltCall = (error: unknown): boolean => isObject(error) && error.code === 'tool_use_failed'

/** The agent looks at the code to know whether to make room, to wait or to try again. */
export function failureCode(error: Readonly<Record<string, unknown>>): string {
  const { status, code, type, message } = error
  if (isSpoiltCall(error)) return 'server_error'
  const text = [code, type, message].filter(isText).join(' ')
  if (CONTEXT_OVERFLOW.test(text)) return 'context_length_exceeded'
  if (/insufficient_quota/.test(text)) return 'insufficient_quota'
  if (code === 429 || /rate_limit/.test(text)) return 'rate_limit_exceeded'
  const isFinal = [status, code].some((one) => [400, 401, 402, 403, 404, 422].includes(Number(one)))
  return isFinal || type === 'invalid_request_error' ? 'invalid_prompt' : 'server_error'
}

/** The error that a frame, or a whole answer, carries; nothing when it carries none. */
export function failureOf(value: unknown): { message: string; code: string; failure: UpstreamFailure } | undefined {
  const error = isObject(value) ? value.error : undefined
  if (!isObject(error) && !isText(error)) return undefined
  const fields = isObject(error) ? error : { message: error }
  const status = [fields.status, fields.code].find((one) => typeof one === 'number' && one >= 400 && one < 600)
  return {
    message: isText(fields.message) ? fields.message : 'provider returned an error event',
    code: failureCode(fields),
    failure: { status: numberOr(status, 502), body: jsonText(error).slice(0, MAX_ERROR_BODY_CHARS) },
  }
}
