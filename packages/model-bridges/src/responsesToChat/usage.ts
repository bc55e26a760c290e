import { isObject, numberOr } from '../shared/json'
import type { JsonObject } from '../types'

/** Services name the tokens read from their cache in different ways. */
export function mapChatUsage(usage: unknown): JsonObject | undefined {
  if (!isObject(usage)) return undefined
  const prompt = isObject(usage.prompt_tokens_details) ? usage.prompt_tokens_details : {}
  const completion = isObject(usage.completion_tokens_details) ? usage.completion_tokens_details : {}
  const input = numberOr(usage.prompt_tokens, 0)
  const reasoning = numberOr(completion.reasoning_tokens, 0)
  const visible = numberOr(usage.completion_tokens, 0)
  // Grok counts its thinking in the sum only.
  const output = usage.total_tokens === input + visible + reasoning ? visible + reasoning : visible
  const cached = [prompt.cached_tokens, usage.prompt_cache_hit_tokens, usage.cached_tokens]
  return {
    input_tokens: input,
    output_tokens: output,
    total_tokens: numberOr(usage.total_tokens, input + output),
    input_tokens_details: {
      // Grok on Azure reads more from its cache than there was.
      cached_tokens: Math.min(
        input,
        numberOr(
          cached.find((count) => typeof count === 'number'),
          0,
        ),
      ),
      ...(typeof prompt.cache_write_tokens === 'number' ? { cache_write_tokens: prompt.cache_write_tokens } : {}),
    },
    output_tokens_details: { reasoning_tokens: reasoning },
  }
}
