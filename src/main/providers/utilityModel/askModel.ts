import { REASONING_EFFORTS } from '@marnu/maker-shared/modelCatalog'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { isObject, isText, numberOr, objectsOf, parseJson } from '@marnu/model-bridges/shared/json'
import { MAX_ANSWER_BYTES, THINKING_TOKENS } from './limits'
import type { OfferedModel } from './offeredModels'
import type { TextFailure, TextRequest, UsedTokens } from './types'

type Question = Pick<TextRequest, 'system' | 'prompt' | 'maxTokens'>
type Tokens = Pick<UsedTokens, 'inputTokens' | 'outputTokens' | 'cacheReadTokens' | 'cacheCreateTokens'>

export interface ModelAnswer {
  /** Empty when the model said nothing. */
  readonly text: string
  readonly used: Tokens
}

export class ModelRefusal extends Error {
  readonly status: number
  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
  get reason(): TextFailure {
    if (this.status === 429) return 'rate_limited'
    if (this.status === 502 || this.status === 504) return 'unreachable'
    return this.status < 500 ? 'refused' : 'failed'
  }
}

/** Puts one question to a model, at the address that the model proxy gave for it. */
export async function askModel(
  fetch: typeof globalThis.fetch,
  address: string,
  { model, entry }: OfferedModel,
  question: Question,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'anthropic-version': '2023-06-01' },
    body: JSON.stringify(requestBody(model, entry, question)),
    signal,
  })
  const text = await readBodyWithLimit(response.body, MAX_ANSWER_BYTES, 'the answer is too long')
  const body = parseJson(text)
  const answer = isObject(body) ? body : {}
  if (!response.ok || isObject(answer.error)) {
    const message = isObject(answer.error) && isText(answer.error.message) ? answer.error.message : 'no reason given'
    throw new ModelRefusal(response.ok ? 500 : response.status, message)
  }
  return { text: textOf(answer), used: usedBy(answer) }
}

function requestBody(model: string, { efforts, effortsUnknown }: OfferedModel['entry'], question: Question) {
  const { system, prompt, maxTokens } = question
  const leastEffort = REASONING_EFFORTS.find((effort) => effort !== 'none' && efforts.includes(effort))
  const mayThink = leastEffort !== undefined || effortsUnknown === true
  return {
    model,
    max_tokens: maxTokens + (mayThink ? THINKING_TOKENS : 0),
    system,
    messages: [{ role: 'user', content: prompt }],
    ...(leastEffort ? { output_config: { effort: leastEffort } } : {}),
  }
}

const textOf = (answer: Readonly<Record<string, unknown>>) =>
  objectsOf(answer.content)
    .flatMap(({ type, text }) => (type === 'text' && isText(text) ? [text] : []))
    .join('')
    .trim()

function usedBy({ usage }: Readonly<Record<string, unknown>>): Tokens {
  const told = isObject(usage) ? usage : {}
  return {
    inputTokens: numberOr(told.input_tokens, 0),
    outputTokens: numberOr(told.output_tokens, 0),
    cacheReadTokens: numberOr(told.cache_read_input_tokens, 0),
    cacheCreateTokens: numberOr(told.cache_creation_input_tokens, 0),
  }
}
