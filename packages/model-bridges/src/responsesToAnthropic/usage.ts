import { isObject, numberOr } from '../shared/json'
import type { JsonObject } from '../types'

/** The Responses API counts cached tokens among the input, the Messages API beside it. */
export function mapUsage(usage: JsonObject | undefined): JsonObject | undefined {
  if (!usage) return undefined
  const input = numberOr(usage.input_tokens, 0)
  const output = numberOr(usage.output_tokens, 0)
  const read = numberOr(usage.cache_read_input_tokens, 0)
  const written = numberOr(usage.cache_creation_input_tokens, 0)
  const details = isObject(usage.output_tokens_details) ? usage.output_tokens_details : {}
  return {
    input_tokens: input + read + written,
    output_tokens: output,
    total_tokens: input + read + written + output,
    input_tokens_details: { cached_tokens: read, cache_write_tokens: written },
    output_tokens_details: {
      reasoning_tokens: numberOr(details.thinking_tokens, numberOr(details.reasoning_tokens, 0)),
    },
  }
}

/** The counts come twice, at the start and at the end; some services leave zeros in one of the places. */
export function mergeUsage(seen: JsonObject | undefined, next: unknown): JsonObject | undefined {
  if (!isObject(next)) return seen
  const known = Object.entries(next).filter(([name, value]) => value !== null && (value !== 0 || !seen?.[name]))
  return { ...seen, ...Object.fromEntries(known) }
}
