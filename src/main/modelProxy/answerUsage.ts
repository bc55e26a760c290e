/*
 * Wraps an answer's body so that token counts are read while the bytes pass through. JSON answers
 * are collected whole, others are cut into event blocks; both hand their text to one function,
 * which finds the usage, merges it with what came before and reports it in a common form. Counts
 * are reported before the bytes that hold them are passed on.
 */
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { mergeUsage } from '@marnu/model-bridges/responsesToAnthropic/usage'
import { mapChatUsage } from '@marnu/model-bridges/responsesToChat/usage'
import { isObject, numberOr, parseJson } from '@marnu/model-bridges/shared/json'
import { createBlockStream } from '@marnu/model-bridges/sse/blockStream'
import { blockData } from '@marnu/model-bridges/sse/blocks'
import type { JsonObject } from '@marnu/model-bridges/types'
import type { UpstreamAnswer } from './upstream'

/** Tells what the provider counts for an answer, in whichever protocol it speaks, before the agent can read the end of it. */
export function withUsage<Answer extends Pick<UpstreamAnswer, 'headers' | 'body'>>(
  answer: Answer,
  note: (tokens: TokenCounts) => void,
): Answer {
  // Compressed bytes cannot be searched as text, so such an answer passes unchanged and nothing is
  // noted.
  if (answer.headers['content-encoding']) return answer
  let seen: JsonObject | undefined
  const look = (text: string) => {
    const found = usageIn(parseJson(text))
    if (!found) return
    seen = mergeUsage(seen, found)
    // May be called several times for one answer, each time with everything merged so far. A
    // caller that added the calls up would count tokens twice.
    if (seen) note(countsOf(seen))
  }
  const isWhole = /json/i.test(answer.headers['content-type'] ?? '')
  return { ...answer, body: isWhole ? readWhole(answer.body, look) : readEvents(answer.body, look) }
}

async function* readWhole(body: UpstreamAnswer['body'], look: (text: string) => void): AsyncGenerator<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of body) chunks.push(chunk)
  const whole = Buffer.concat(chunks)
  look(whole.toString('utf8'))
  yield whole
}

async function* readEvents(body: UpstreamAnswer['body'], look: (text: string) => void): AsyncGenerator<Buffer> {
  const watch = (block: string) => {
    // A cheap test that spares parsing most blocks. The open quote lets it match both usage and
    // usageMetadata.
    const text = block.includes('"usage') ? blockData(block) : undefined
    if (text) look(text)
    return [block]
  }
  const blocks = createBlockStream(Object.assign(watch, { concerns: (bytes: Buffer) => bytes.includes('"usage') }))
  for await (const chunk of body) {
    const whole = blocks.push(chunk)
    if (whole.length) yield Buffer.concat(whole)
  }
  // A body may end without the blank line that closes a block; what is left still has to reach the
  // agent.
  const rest = blocks.end()
  if (rest.length) yield Buffer.concat(rest)
}

/** Events carry it by themselves, or in the message that they are about. */
function usageIn(event: unknown): JsonObject | undefined {
  if (!isObject(event)) return undefined
  const { message, response } = event
  const holders = [event, message, response].filter(isObject)
  // In the Messages API message_start has it inside message, in the Responses API the final event
  // has it inside response. A usage of null is skipped.
  return holders.map(({ usage, usageMetadata }) => usage ?? usageMetadata).find(isObject)
}

/** Input is what came from no cache. Only the Messages API counts it that way itself. */
function countsOf(usage: JsonObject): TokenCounts {
  if ('promptTokenCount' in usage) {
    // Here the prompt count includes cached tokens. A prompt of 1000, 50 for tool use and 800 from
    // the cache leave 250 as input.
    const cacheReadTokens = numberOr(usage.cachedContentTokenCount, 0)
    const prompt = numberOr(usage.promptTokenCount, 0) + numberOr(usage.toolUsePromptTokenCount, 0)
    return {
      inputTokens: Math.max(0, prompt - cacheReadTokens),
      outputTokens: numberOr(usage.candidatesTokenCount, 0) + numberOr(usage.thoughtsTokenCount, 0),
      cacheReadTokens,
      cacheCreateTokens: 0,
    }
  }
  const {
    input_tokens,
    output_tokens,
    input_tokens_details: details,
  } = ('prompt_tokens' in usage ? mapChatUsage(usage) : undefined) ?? usage
  const [input, outputTokens] = [numberOr(input_tokens, 0), numberOr(output_tokens, 0)]
  // Without details the input is taken as it stands, and cache counts come from the fields of the
  // Messages API, or are 0.
  if (!isObject(details)) {
    const cacheReadTokens = numberOr(usage.cache_read_input_tokens, 0)
    const cacheCreateTokens = numberOr(usage.cache_creation_input_tokens, 0)
    return { inputTokens: input, outputTokens, cacheReadTokens, cacheCreateTokens }
  }
  // Here the input includes the cached part: 1000 with 600 read and 100 written leaves 300. The
  // cap keeps cache reads from exceeding the input.
  const cacheReadTokens = Math.min(numberOr(details.cached_tokens, 0), input)
  const cacheCreateTokens = numberOr(details.cache_write_tokens, 0)
  return {
    inputTokens: Math.max(0, input - cacheReadTokens - cacheCreateTokens),
    outputTokens,
    cacheReadTokens,
    cacheCreateTokens,
  }
}
