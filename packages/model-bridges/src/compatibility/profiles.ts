import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import type { JsonObject } from '../types'
import { normalizeByteDanceSeedInput, sanitizeByteDanceSeedTools } from './byteDanceSeed'
import { copilotHeaders } from './copilot'
import { listsModel } from './modelLists'
import { normalizeOpenCodeGoAdditionalTools } from './openCodeGo'
import { sanitizeXaiTools } from './xai/tools'
import { normalizeXaiResponsesWebSearch } from './xai/webSearch'

/**
 * What one provider's endpoint needs: all that the app knows of it stands in its entry below. Model lists hold ids, or the
 * beginning of ids with a "*" behind.
 */
export interface CompatibilityProfile {
  readonly id: string
  /** Everything below this address. A host of "*" is any, one that begins with "*." has all its subdomains with it. */
  readonly baseUrl: string
  readonly authKind: string

  // The effort, by the agent's word for it.
  readonly reasoningEffortMap?: EffortMap
  readonly modelReasoningEffortMap?: Readonly<Record<string, EffortMap>>
  readonly reasoningEfforts?: readonly string[]
  readonly modelReasoningEfforts?: Readonly<Record<string, readonly string[]>>
  readonly noReasoningModels?: readonly string[]
  /** Thinking is switched on and off there. */
  readonly thinkingToggleModels?: readonly string[]
  /** Of these, the ones that refuse to have it switched off. */
  readonly alwaysThinkingModels?: readonly string[]
  readonly thinkingBudgetModels?: readonly string[]
  readonly reasoningWireFormat?: 'gateway-object'

  // Chat Completions.
  readonly parallelToolCalls?: boolean
  readonly preserveReasoningContentModels?: readonly string[]
  readonly requiresReasoningPlaceholderModels?: readonly string[]
  readonly autoToolChoiceOnlyModels?: readonly string[]
  /** Missing means "max_tokens". */
  readonly maxTokensField?: 'max_completion_tokens'
  /** It tells the usage unasked. */
  readonly refusesStreamOptions?: boolean
  /** Schemas that are put together by "allOf" are refused. */
  readonly refusesAllOf?: boolean
  /** Tool call ids must be exactly this many letters and digits. */
  readonly toolCallIdLength?: number
  /** Calls without a thought signature are refused. */
  readonly wantsThoughtSignatures?: boolean
  readonly takesFiles?: boolean
  /** The header by which the service keeps a conversation on one machine, and so its prompt cache warm. */
  readonly sessionHeader?: string
  /** Its Chat Completions refuse what its Responses take: agents that speak either are led there. */
  readonly prefersResponses?: boolean

  // Responses.
  /** It knows all that Codex says, so nothing is repaired. */
  readonly isCodexNative?: boolean
  /** Free-text tools have to be offered to these as functions. */
  readonly onlyFunctionsModels?: readonly string[]
  readonly refusesOutputLimit?: boolean
  /** It knows no "instructions": they go into the input as the first message. */
  readonly refusesInstructions?: boolean
  /** Tools are sent as strict ones wherever their schema allows it. */
  readonly takesStrictTools?: boolean
  /** Tools that the service runs itself. They go along with the agent's own. */
  readonly serverSideTools?: readonly JsonObject[]
  readonly fastServiceTier?: string
  /** Takes out what the service refuses. `address` is where the request goes. The very body when there is nothing. */
  readonly adaptResponses?: (body: JsonObject, address: string) => JsonObject

  /** Models that it serves in another protocol than the rest, or at another path. */
  readonly modelRoutes?: readonly ModelServiceRoute[]
  /** Headers that depend on what a request says. */
  readonly requestHeaders?: (body: JsonObject) => Readonly<Record<string, string>>

  /** The API of its own that says more than its Chat Completions do, by its name in the catalog. */
  readonly nativeApi?: 'google-generative-ai'
  /** It has no Chat Completions. */
  readonly isNativeOnly?: boolean
  /** What pi calls the API, where it isn't the protocol's usual one. */
  readonly piApi?: string

  /** Messages: all instructions have to be in the system text. */
  readonly refusesSystemMessages?: boolean
}

interface ModelServiceRoute {
  readonly models: readonly string[]
  readonly wireProtocol: WireProtocol
  readonly requestPath: string
}

type EffortMap = Readonly<Record<string, string>>

/** In an effort map: this effort is said by saying none. */
export const REASONING_EFFORT_OMIT_SENTINEL = '(omit)'

const ONLY_ON_OR_OFF: EffortMap = Object.fromEntries(
  ['minimal', 'low', 'medium', 'high', 'xhigh', 'max'].map((effort) => [effort, REASONING_EFFORT_OMIT_SENTINEL]),
)

const KIMI_THINKING = ['kimi-k2-thinking*', 'kimi-k2.5*', 'kimi-k2.6*', 'kimi-k2.7*', 'kimi-k3*']
const MOONSHOT = {
  authKind: 'key',
  modelReasoningEfforts: { 'kimi-k3*': ['low', 'high', 'max'] },
  thinkingToggleModels: ['kimi-k2.5*', 'kimi-k2.6*', 'kimi-k2.7*'],
  alwaysThinkingModels: ['kimi-k2.7*'],
  preserveReasoningContentModels: KIMI_THINKING,
  autoToolChoiceOnlyModels: KIMI_THINKING,
  refusesAllOf: true,
} as const
const GLM = {
  authKind: 'key',
  modelReasoningEfforts: { 'glm-5.3*': ['low', 'high', 'max'], 'glm-5.4*': ['low', 'high', 'max'] },
  thinkingToggleModels: ['glm-4.5*', 'glm-4.6*', 'glm-4.7*', 'glm-5*'],
  alwaysThinkingModels: ['glm-5.3*', 'glm-5.4*'],
  autoToolChoiceOnlyModels: ['glm-*'],
} as const
const QWEN = { authKind: 'key', thinkingBudgetModels: ['qwen3*', 'qwen-plus*', 'qwen-turbo*', 'qwen-flash*'] } as const
const GEMINI = {
  authKind: 'key',
  reasoningEfforts: ['minimal', 'low', 'medium', 'high'],
  noReasoningModels: ['gemini-2.0*', 'gemma*'],
  wantsThoughtSignatures: true,
  nativeApi: 'google-generative-ai',
} as const
const GPT_OSS = { 'gpt-oss*': ['low', 'medium', 'high'] } as const
const SEED_MODELS = ['*seed*']
const SEED = {
  authKind: 'key',
  onlyFunctionsModels: SEED_MODELS,
  adaptResponses: (body: JsonObject) => {
    if (!listsModel(SEED_MODELS, String(body.model))) return body
    const withTools = sanitizeByteDanceSeedTools(body) ?? body
    return normalizeByteDanceSeedInput(withTools) ?? withTools
  },
} as const

const XAI: Omit<CompatibilityProfile, 'id' | 'authKind'> = {
  baseUrl: 'https://*.api.x.ai',
  modelReasoningEfforts: { 'grok-3-mini*': ['low', 'high'] },
  noReasoningModels: ['grok-2*', 'grok-3', 'grok-3-fast*', 'grok-3-latest', 'grok-4', 'grok-4-0709', 'grok-code-*'],
  onlyFunctionsModels: ['*'],
  refusesInstructions: true,
  takesStrictTools: true,
  adaptResponses: (body) => sanitizeXaiTools(normalizeXaiResponsesWebSearch(body)),
}

export const profiles: readonly CompatibilityProfile[] = [
  { id: 'xai', authKind: 'key', ...XAI },
  // With a key every search would be charged.
  { id: 'xai-login', authKind: 'oauth', ...XAI, serverSideTools: [{ type: 'web_search' }, { type: 'x_search' }] },
  {
    id: 'openai',
    baseUrl: 'https://*.api.openai.com',
    authKind: 'key',
    reasoningEffortMap: { max: 'xhigh' },
    noReasoningModels: ['gpt-3.5*', 'gpt-4*', 'chatgpt-4o*'],
    maxTokensField: 'max_completion_tokens',
    prefersResponses: true,
    isCodexNative: true,
  },
  {
    id: 'chatgpt',
    baseUrl: 'https://chatgpt.com',
    authKind: 'oauth',
    isCodexNative: true,
    refusesOutputLimit: true,
    fastServiceTier: 'priority',
    piApi: 'openai-codex-responses',
  },
  { id: 'google', baseUrl: 'https://generativelanguage.googleapis.com', ...GEMINI },
  { id: 'vertex', baseUrl: 'https://aiplatform.googleapis.com/v1/publishers/google', isNativeOnly: true, ...GEMINI },
  {
    id: 'deepseek',
    baseUrl: 'https://api.deepseek.com',
    authKind: 'key',
    reasoningEffortMap: { minimal: 'low', low: 'low', medium: 'high', high: 'high', xhigh: 'high', max: 'max' },
    noReasoningModels: ['deepseek-chat', 'deepseek-reasoner'],
    thinkingToggleModels: ['deepseek-v4*', 'deepseek-flash*'],
    preserveReasoningContentModels: ['deepseek-v4*', 'deepseek-flash*'],
  },
  {
    id: 'mistral',
    baseUrl: 'https://api.mistral.ai',
    authKind: 'key',
    reasoningEffortMap: { none: 'none' },
    reasoningEfforts: ['high'],
    noReasoningModels: ['codestral*', 'devstral*', 'ministral*', 'magistral*', 'open-*', 'pixtral*'],
    refusesStreamOptions: true,
    toolCallIdLength: 9,
  },
  {
    id: 'groq',
    baseUrl: 'https://api.groq.com/openai/v1',
    authKind: 'key',
    modelReasoningEfforts: { ...GPT_OSS, 'qwen3.8*': ['none', 'low', 'medium', 'high'] },
    modelReasoningEffortMap: { 'qwen3-*': { none: 'none', ...ONLY_ON_OR_OFF } },
  },
  { id: 'cerebras', baseUrl: 'https://api.cerebras.ai/v1', authKind: 'key', modelReasoningEfforts: GPT_OSS },
  {
    id: 'openrouter',
    baseUrl: 'https://openrouter.ai/api/v1',
    authKind: 'key',
    reasoningWireFormat: 'gateway-object',
    takesFiles: true,
  },
  {
    id: 'opencode-go',
    baseUrl: 'https://opencode.ai/zen/go',
    authKind: 'key',
    sessionHeader: 'x-opencode-session',
    adaptResponses: normalizeOpenCodeGoAdditionalTools,
  },
  {
    id: 'github-copilot',
    baseUrl: 'https://*.githubcopilot.com',
    authKind: 'oauth',
    modelRoutes: [
      { models: ['claude-*'], wireProtocol: 'anthropic-messages', requestPath: '/v1/messages' },
      { models: ['gpt-*', 'grok-*', 'mai-*'], wireProtocol: 'openai-responses', requestPath: '/responses' },
    ],
    requestHeaders: copilotHeaders,
  },
  { id: 'moonshot', baseUrl: 'https://api.moonshot.ai/v1', ...MOONSHOT },
  { id: 'moonshot-cn', baseUrl: 'https://api.moonshot.cn/v1', ...MOONSHOT },
  { id: 'zai', baseUrl: 'https://api.z.ai/api/paas/v4', ...GLM },
  { id: 'zai-coding', baseUrl: 'https://api.z.ai/api/coding/paas/v4', ...GLM },
  { id: 'bigmodel', baseUrl: 'https://open.bigmodel.cn/api/paas/v4', ...GLM },
  { id: 'bigmodel-coding', baseUrl: 'https://open.bigmodel.cn/api/coding/paas/v4', ...GLM },
  { id: 'dashscope', baseUrl: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1', ...QWEN },
  { id: 'dashscope-cn', baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1', ...QWEN },
  { id: 'volcengine', baseUrl: 'https://*.volces.com', ...SEED },
  { id: 'byteplus', baseUrl: 'https://*.bytepluses.com', ...SEED },
  { id: 'ollama', baseUrl: 'http://*:11434', authKind: 'key', refusesSystemMessages: true },
  { id: 'ollama-cloud', baseUrl: 'https://*.ollama.com', authKind: 'key', refusesSystemMessages: true },
]
