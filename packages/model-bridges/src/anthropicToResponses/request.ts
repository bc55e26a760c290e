/*
 * Builds the body of a streaming Responses request from an Anthropic Messages request, and finds
 * the session that the request belongs to. The provider's configuration decides which optional
 * fields are sent and where the system text goes; the conversion of messages, tools and effort is
 * left to the neighbouring modules. Tools are converted before the tool choice, which is checked
 * against the result. The body passed in is read, not changed.
 */
import { clampEffort } from '../compatibility/reasoningEffort'
import { isObject, isText, parseJson } from '../shared/json'
import type { JsonObject } from '../types'
import { convertMessages, type MessagesContext, systemText } from './messages'
import { normalizeReasoningEffort, requestedEffort } from './requestedEffort'
import { allowsStrict, convertToolChoice, convertTools } from './tools'
import type { ProviderConfiguration } from './types'

/** Some services refuse a request without instructions. */
const DEFAULT_INSTRUCTIONS = 'Answer the conversation.'

export interface ResponsesRequestOptions {
  /** The upstream's name of the model. */
  readonly model: string
  readonly signaturePrefix: string
  readonly sessionId?: string
  /**
   * Can only turn strict tools on; false leaves the provider's own setting in force.
   */
  readonly forceStrict?: boolean
  /** The upstream takes system messages only at the start. */
  readonly systemFirst?: boolean
}

export function buildResponsesRequest(
  body: JsonObject,
  provider: ProviderConfiguration,
  { model, signaturePrefix, sessionId, forceStrict, systemFirst }: ResponsesRequestOptions,
): JsonObject {
  const isFast = body.speed === 'fast'
  const isStrict = forceStrict || provider.strictFunctionTools === true
  const tools = convertTools(body, isStrict, provider.serverSideTools ?? [])
  const system = systemText(body.system)
  // Concerns system messages within the conversation only. systemFirst wins, so that they pass as
  // user messages even where the opening system text goes into the input.
  const systemRole: MessagesContext['systemRole'] = systemFirst
    ? 'user'
    : provider.systemInInput
      ? 'system'
      : 'developer'
  const input = convertMessages(body.messages, { signaturePrefix, systemRole })
  // Done after the conversion so that the system text stands in front of everything. An empty one
  // adds no item, and the default instructions aren't used on this path.
  if (provider.systemInInput && system) {
    input.unshift({ type: 'message', role: 'system', content: [{ type: 'input_text', text: system }] })
  }
  return {
    model,
    ...(provider.systemInInput ? {} : { instructions: system || DEFAULT_INSTRUCTIONS }),
    input,
    ...(tools.length ? { tools } : {}),
    ...convertToolChoice(body.tool_choice, tools),
    ...reasoning(body, provider, model),
    ...outputFormat(body.output_config),
    ...(provider.maxOutputTokensSupported && body.max_tokens ? { max_output_tokens: body.max_tokens } : {}),
    ...(isFast && provider.fastServiceTier ? { service_tier: provider.fastServiceTier } : {}),
    ...(sessionId ? { prompt_cache_key: sessionId } : {}),
    store: false,
    stream: true,
  }
}

function reasoning(body: JsonObject, provider: ProviderConfiguration, model: string): JsonObject {
  // Only an explicit false turns reasoning off; a provider that doesn't answer the question gets
  // it.
  if (provider.supportsReasoning?.(model) === false) return {}
  const offered = provider.supportedReasoningEfforts?.(model)
  const asked = normalizeReasoningEffort(requestedEffort(body), offered)
  // Without a usable effort the field is left out below, while the summary is still asked for.
  const effort = asked && clampEffort(asked, offered)
  return {
    reasoning: { ...(effort ? { effort } : {}), summary: 'auto' },
    // Nothing is stored upstream, so the reasoning must come along to be continued.
    include: ['reasoning.encrypted_content'],
  }
}

function outputFormat(config: unknown): JsonObject {
  const format = isObject(config) && isObject(config.format) ? config.format : {}
  if (format.type !== 'json_schema' || !isObject(format.schema)) return {}
  // Depends on the schema alone, not on the provider's setting for strict tools.
  const strict = allowsStrict(format.schema)
  return { text: { format: { type: 'json_schema', name: 'answer', schema: format.schema, strict } } }
}

/** The agent names its session in a header, and in older versions only within the user id. */
export function sessionIdOf(body: JsonObject, headers: Readonly<Record<string, unknown>>): string | undefined {
  const named = headers['x-claude-code-session-id']
  if (isText(named)) return named
  const userId = isObject(body.metadata) ? body.metadata.user_id : undefined
  if (!isText(userId)) return undefined
  const parsed = parseJson(userId)
  // A user id that is a JSON object settles the matter: without a session in it, the pattern below
  // isn't tried.
  if (isObject(parsed)) return isText(parsed.session_id) ? parsed.session_id : undefined
  // Takes what follows the last '_session_', up to the end: 'user_1_account__session_c-d' gives
  // 'c-d'. Without the marker, slice(-1) leaves one character, which can't match.
  return /^_session_([\w-]+)$/.exec(userId.slice(userId.lastIndexOf('_session_')))?.[1]
}
