import type { JsonObject } from '../types'
import { isObject } from './json'

/** The code is one after which Codex doesn't send the same request again. */
export const BLOCKED = { code: 'invalid_prompt', message: 'The provider has blocked this answer' } as const

/** Codex asks again after every answer that is incomplete, and what a provider has blocked it would block again. */
export function failWhenBlocked(event: JsonObject): JsonObject {
  if (event.type !== 'response.incomplete' || !isObject(event.response)) return event
  const { incomplete_details: details, ...response } = event.response
  if (!isObject(details) || details.reason !== 'content_filter') return event
  return { ...event, type: 'response.failed', response: { ...response, status: 'failed', error: BLOCKED } }
}
