/*
 * Finds the reasoning effort that a request asks for and brings it to a level that Responses
 * services know. The request is searched first, and its raw answer is then normalized against the
 * levels that the model supports.
 */
import { isObject, isText, objectsOf } from '../shared/json'
import type { JsonObject } from '../types'

export function normalizeReasoningEffort(effort: unknown, supported: readonly string[] = []): string | undefined {
  const asked = typeof effort === 'string' ? effort.trim().toLowerCase() : ''
  switch (asked) {
    case 'none':
      // Passed on only where the model lists it; otherwise no effort is sent.
      return supported.includes(asked) ? asked : undefined
    case 'minimal':
      return 'low'
    case 'low':
    case 'medium':
    case 'high':
    case 'xhigh':
      return asked
    case 'max':
    case 'ultra':
      // Tries the asked level, then 'max', and ends at 'xhigh' even if the list lacks it.
      return [asked, 'max'].find((known) => supported.includes(known)) ?? 'xhigh'
  }
  return undefined
}

/** The agent may change the effort in mid-conversation; older versions of it give a budget of tokens instead. */
export function requestedEffort(body: JsonObject): unknown {
  // The body comes first and system messages follow in order, so the last effort given wins.
  const holders = [body, ...objectsOf(body.messages).filter((message) => message.role === 'system')]
  const efforts = holders.map(({ output_config: config }) => (isObject(config) ? config.effort : undefined))
  const effort = efforts.findLast(isText)
  if (effort) return effort
  const { thinking } = body
  if (!isObject(thinking) || typeof thinking.budget_tokens !== 'number') return undefined
  // Both bounds are inclusive: 8000 is 'medium', 7999 is 'low'.
  return thinking.budget_tokens >= 24_000 ? 'high' : thinking.budget_tokens >= 8000 ? 'medium' : 'low'
}
